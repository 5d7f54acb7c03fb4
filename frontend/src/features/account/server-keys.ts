// The keys that a server keeps for an account, all sealed: making them, and sealing them anew.
import { callCommand, errorText, type Commands } from '@/bridge'
import { isNoRecoveryKey } from '@/bridge/failure-texts'
import { toast } from '@/ui/notices'

import { register, stepUp } from '../server/auth'
import { withExchange } from '../server/opaque'
import { ask, askIfThere, orUnanswered } from '../server/request'
import { checkSetup, getSession, recoveryData, type EncryptionData } from '../server/session'
import type { User } from '../server/store'
import { expectNewVault } from './loading-store'
import { renewOfflineCopy } from './offline-copy'
import { recoveryWords } from './passwords'

type Wrap = Commands['km_setup_encryption_with_pending_export_key']['answer']

export const base64 = (bytes: Iterable<number>) => btoa(String.fromCharCode(...bytes))
const bytesOf = (text: string) => Array.from(atob(text), letter => letter.charCodeAt(0))
const wrapTexts = (wrap: Wrap) => ({
  encryptedDek: base64(wrap.encryptedDek),
  dekNonce: base64(wrap.dekNonce),
})

export const postKeys = <T>(userId: string, route: string, body?: object) =>
  ask<T>(`/api/encryption/${route}`, { method: 'POST', userId, body })

export const completeSetup = (userId: string, wrap: Wrap) =>
  postKeys(userId, 'complete-setup', {
    ...wrapTexts(wrap),
    argon2Salt: base64(wrap.argon2Salt),
    argon2Params: { memoryKb: 262_144, iterations: 3, parallelism: 2 },
  })

/** Makes the vault's key, unless an earlier try got it to the server. */
export async function setUpEncryption(userId: string, flowId: string): Promise<void> {
  const status = await checkSetup(userId)
  if (!status.needsSetup) return
  const dekVersion = status.dekVersion ?? 1
  await completeSetup(
    userId,
    await callCommand('km_setup_encryption_with_pending_export_key', { flowId, userId, dekVersion }),
  )
  expectNewVault()
}

export async function uploadSigningKey(userId: string): Promise<void> {
  const pair = await callCommand('km_generate_signing_keypair')
  await postKeys(userId, 'save-signing-keys', {
    signingPublicKey: pair.public_key,
    encryptedSigningKey: pair.encrypted_private_key,
    signingKeyNonce: pair.private_key_nonce,
  })
}

export async function uploadAgreementKey(userId: string): Promise<void> {
  const pair = await callCommand('km_generate_x25519_keypair')
  await postKeys(userId, 'save-x25519-keys', {
    x25519PublicKey: pair.public_key,
    encryptedPrivateKey: pair.encrypted_private_key,
    privateKeyNonce: pair.private_key_nonce,
  })
}

const challengeFor = async (userId: string, purpose: string) =>
  (await postKeys<{ challenge: string }>(userId, 'recovery-challenge', { purpose })).challenge

export interface MadeRecoveryKey {
  words: string[]
  /** What the server keeps of it. */
  blob: string
  /** The words of an earlier key no longer work. */
  replacesAnother: boolean
}

/**
 * Makes a recovery key, and gives it once the server has it. Right after the vault was set up, the id of that sign-in
 * (`setupFlowId`) serves in place of the password.
 */
export async function newRecoveryKey(
  user: User,
  by: { password: string } | { setupFlowId: string },
): Promise<MadeRecoveryKey> {
  const userId = user.id
  const key = await callCommand(
    'km_generate_recovery_key',
    'password' in by ? { current: { exportKey: await stepUp(user, by.password, 'vault:recovery-key') } } : by,
  )
  const proofKey = await callCommand('km_bound_recovery_proof_public_key', { userId })
  const blob = base64(key.recovery_blob)
  const replacesAnother = (await recoveryData(userId)) !== undefined
  await postKeys(userId, 'save-recovery-key', {
    recoveryBlob: blob,
    recoveryNonce: base64(key.recovery_nonce),
    recoveryProofPublicKey: proofKey.publicKey,
    recoveryProofKeySignature: proofKey.signature,
    ...(replacesAnother && (await proveReplacement(userId))),
  }).catch(orUnanswered('may have replaced your recovery key. Make a new one again.'))
  return { words: key.recovery_key_mnemonic.split(' '), blob, replacesAnother }
}

async function proveReplacement(userId: string) {
  const purpose = 'replace-recovery-key'
  const challenge = await challengeFor(userId, purpose)
  return { challenge, proof: await callCommand('km_sign_recovery_proof', { userId, purpose, challenge }) }
}

/**
 * Called once the words of a key are saved. Another device may have made a newer key while they were shown. Then they
 * open nothing, the newer key must not count as saved, and this warns and gives false.
 */
export async function confirmRecoveryKey(userId: string, blob: string): Promise<boolean> {
  const isNewest = (await recoveryData(userId))?.recoveryBlob === blob
  if (isNewest) await postKeys(userId, 'confirm-recovery-key')
  else
    toast.warning('The recovery key that you just saved no longer works', {
      id: 'newer-recovery-key',
      description:
        'Another device has made a newer one. Keep the words that it shows, or make a new key in Settings › Security.',
      duration: Infinity,
    })
  return isNewest
}

/**
 * After a reset of the password: the words of the recovery key open the vault's key, which is then sealed under the new
 * password.
 */
export async function recoverVault(userId: string, flowId: string, words: string): Promise<void> {
  const sealed = await recoveryData(userId)
  if (!sealed) throw new Error('This account has no recovery key.')
  await callCommand('km_recover_dek_into_pending', {
    flowId,
    recoveryKeyMnemonic: recoveryWords(words).join(' '),
    recoveryBlob: bytesOf(sealed.recoveryBlob),
    recoveryNonce: bytesOf(sealed.recoveryNonce),
  }).catch(failure => {
    throw new Error(
      isNoRecoveryKey(errorText(failure))
        ? 'A word is misspelt, or not in its place. Compare each of them with your list.'
        : 'This recovery key does not open this vault.',
    )
  })
  const dekVersion = (await checkSetup(userId)).dekVersion ?? 1
  const purpose = 'complete-recovery'
  const challenge = await challengeFor(userId, purpose)
  // Sealing the recovered key uses it up, so the proof comes first.
  const proof = await callCommand('km_sign_recovery_proof_pending', { flowId, userId, purpose, challenge })
  const wrap = await callCommand('km_rewrap_dek_with_pending_export_key', { flowId, userId, dekVersion })
  await postKeys(userId, 'complete-recovery', { challenge, proof, ...wrapTexts(wrap) })
}

/**
 * The password and the vault's key, sealed under it, change in one request: even if the connection breaks off, the
 * password that the server has opens the vault.
 */
export async function changePassword(user: User, current: string, next: string): Promise<void> {
  const post = <T>(step: string, body: object) =>
    ask<T>(`/api/auth/opaque/register/change/${step}`, { userId: user.id, body })
  await withExchange(async () => {
    const exportKey = await stepUp(user, current, 'account:password')
    const { registrationRecord, exportKey: newExportKey } = await register(next, body => post('start', body))
    const wrap = await callCommand('km_rewrap_dek_with_export_key', { newExportKey, current: { exportKey } })
    await post('finish', { registrationRecord, ...wrapTexts(wrap) }).catch(
      orUnanswered('may have taken the new password. If the old one is refused, use the new one.'),
    )
  })
  await getSession(user.id)
    .then(session => (typeof session === 'string' ? undefined : renewOfflineCopy(session)))
    .catch(warnOfOfflineCopy)
}

export function warnOfOfflineCopy(failure: unknown) {
  console.warn('[OfflineSession] Could not store the offline copy:', failure)
  toast.warning('Your vault may not open without the server', {
    description: 'velith could not keep what it needs for that. It tries again at the next start.',
  })
}

/**
 * The server checks a recovery by a public key that is derived from the vault's key. Warns if it holds another one,
 * since it would then refuse the recovery.
 */
export async function checkRecoveryProofKey(userId: string): Promise<void> {
  const theirs = (await askIfThere<EncryptionData>('/api/encryption/data', { userId }))
    ?.recoveryProofPublicKey
  if (theirs && theirs !== (await callCommand('km_recovery_proof_public_key', { userId })))
    toast.warning('Your recovery key may not work. Make a new one in Settings › Security.', {
      id: 'recovery-proof-key',
      duration: Infinity,
    })
}
