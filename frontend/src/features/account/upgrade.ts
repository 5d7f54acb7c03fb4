// A local vault becomes an account of a server, with the same id and keys. Until the server has shown that it
// keeps the vault's key, nothing changes on this device; a later try skips what the server has already.
import { AccountChangedError, callCommand, errorText } from '@/bridge'
import { meansWrongPassword } from '@/bridge/failure-texts'

import { getDataUrl } from '../server/address'
import { normalEmail, sendCode, signIn, signUp, stepUp, verifyEmail } from '../server/auth'
import { checkServerCompatibility } from '../server/compatibility'
import { withExchange } from '../server/opaque'
import {
  askIfThere,
  hasCode,
  UnreachableError,
  withServerAccess,
  WrongPasswordError,
} from '../server/request'
import { recoveryData, type EncryptionData, type EncryptionStatus } from '../server/session'
import { watchAccount } from '../server/store'
import { readMetadata, writeMetadata } from './metadata'
import { base64, completeSetup, postKeys, uploadAgreementKey } from './server-keys'
import { beginFlow } from './sign-in'
import type { Account } from './store'
import { forgetUpgrade, upgradeKeys } from './upgrade-state'
import { asAccountChange, listAccounts, recordAccount, unlock } from './vaults'

type Code = 'wrong-password' | 'email-taken' | 'unreachable' | 'failed' | 'invalid-code' | 'already-set-up'

export class LocalAccountUpgradeError extends Error {
  constructor(
    message: string,
    readonly code: Code = 'failed',
  ) {
    super(message)
  }
}

/** The server has recorded the account, but this device could not drop its own copy of the key. */
export class UnfinishedUpgradeError extends LocalAccountUpgradeError {}

export interface Upgrade {
  account: Account
  email: string
  flowId: string
  isVerified: boolean
}

function refuse(message: string, code?: Code): never {
  throw new LocalAccountUpgradeError(message, code)
}

const emailOfAnotherAccount = () =>
  refuse(
    'This email already has an account. Sign in to it and import a backup of this account there (Settings › Backup & import).',
    'email-taken',
  )

const statusOf = (userId: string) => askIfThere<EncryptionStatus>('/api/encryption/status', { userId })
const dataOf = (userId: string) => askIfThere<EncryptionData>('/api/encryption/data', { userId })

/** Awaits one step, and stops the flow when the account is no longer the one it began with. */
type Step = <T>(work: Promise<T>) => Promise<T>

function phase<T>(work: (step: Step) => Promise<T>): Promise<T> {
  const check = watchAccount('local account upgrade')
  return asAccountChange(() => withServerAccess(() => work(promise => promise.finally(check))))
}

export const startUpgrade = (account: Account, typedEmail: string, password: string) =>
  phase<Upgrade>(async step => {
    const { userId, hasPassword } = account
    const email = normalEmail(typedEmail)
    const keys = upgradeKeys(userId, getDataUrl())
    if (hasPassword)
      await step(
        unlock(account, password).catch(failure => {
          if (!meansWrongPassword(errorText(failure))) throw failure
          refuse('This is not the password of this account.', 'wrong-password')
        }),
      )
    const earlier = await step(readMetadata(keys.email))
    await step(checkEmail(email, earlier))
    if ((await step(checkServerCompatibility())).status !== 'ok')
      refuse(
        'This server and this version of velith do not work together. Update velith or the server, then try again.',
        'unreachable',
      )
    const reclaimToken = await step(reclaimTokenAt(keys.token))

    return withExchange(async () => {
      await step(
        signUp({ email, name: account.displayName, password, userId, reclaimToken }).catch(failure =>
          refuse(`The server could not be reached: ${reasonOf(failure)}`, 'unreachable'),
        ),
      )
      const { exportKey, user, pending } = await step(
        signIn(email, password).catch(failure => {
          if (!(failure instanceof WrongPasswordError))
            refuse(`The sign-in on the server failed: ${reasonOf(failure)}`)
          if (earlier !== email) return emailOfAnotherAccount()
          refuse(
            hasPassword
              ? "The cloud account still has the password with which you began. Change this account's password to that one, then try again."
              : 'Use the password you chose when you started turning this account into a cloud account.',
            'wrong-password',
          )
        }),
      )
      // The email belongs to another account. While this vault is open, the back end stores no session for that one, so
      // there is none to delete.
      if (user && user.id !== userId) emailOfAnotherAccount()
      if (pending) refuse('The sign-in on the server failed: it asks for a second factor.')
      if (user) await step(writeMetadata(keys.email, email))

      const flowId = await step(beginFlow(exportKey))
      await step(
        callCommand('km_local_vault_authorize_upgrade', {
          userId,
          flowId,
          password: hasPassword ? password : null,
        }),
      )
      await step(user ? stepUpIfNeeded(userId, email, password) : sendCode(email, 'email-verification'))
      return { account, email, flowId, isVerified: Boolean(user) }
    })
  })

const reasonOf = (failure: unknown) =>
  failure instanceof UnreachableError ? failure.reason : errorText(failure)

async function checkEmail(email: string, earlier: string | undefined) {
  if (earlier && earlier !== email)
    refuse(
      `Turning this account into a cloud account started with ${earlier}. Use that email to finish it.`,
      'email-taken',
    )
  const accounts = await listAccounts()
  if (accounts.some(({ server }) => server?.url === getDataUrl() && normalEmail(server.email) === email))
    refuse(
      'This email belongs to an account on this device. Switch to it and import a backup of this account there (Settings › Backup & import).',
      'email-taken',
    )
}

async function reclaimTokenAt(key: string): Promise<string> {
  const stored = await readMetadata(key)
  if (stored) return stored
  const random = base64(crypto.getRandomValues(new Uint8Array(32)))
  const token = random.replaceAll('+', '-').replaceAll('/', '_').replaceAll('=', '')
  await writeMetadata(key, token)
  return token
}

/**
 * The session in which the vault's key was set up may also upload its other keys. A later try has a new session, for
 * which the password must be proved once more.
 */
async function stepUpIfNeeded(userId: string, email: string, password: string) {
  const status = await statusOf(userId)
  if (!status || status.needsSetup) return
  const data = await dataOf(userId)
  const hasKeys = Boolean(data?.signingPublicKey && data.x25519PublicKey)
  if (hasKeys && (await recoveryData(userId))) return
  await stepUp({ id: userId, email }, password, hasKeys ? 'vault:recovery-key' : 'vault:keys').catch(
    failure => refuse(`The server could not confirm the password: ${reasonOf(failure)}`),
  )
}

export const verifyUpgradeEmail = ({ account, email, flowId }: Upgrade, code: string) =>
  phase(async step => {
    const user = await step(
      verifyEmail(email, code).catch(failure => refuse(errorText(failure), 'invalid-code')),
    )
    if (user.id !== account.userId) {
      await callCommand('pending_export_key_clear', { flowId })
      emailOfAnotherAccount()
    }
    await step(writeMetadata(upgradeKeys(user.id, getDataUrl()).email, email))
  })

/** Hands the local vault over to the server. Afterwards its account is one of that server. */
export const moveVault = (upgrade: Upgrade) =>
  phase(async step => {
    const { account, email, flowId } = upgrade
    const { userId } = account
    try {
      await handOver(upgrade, step)
      await step(recordAccount({ id: userId, email, name: account.displayName || null }))
      await callCommand('km_local_vault_finish_upgrade', { userId }).catch(failure => {
        console.error('[LocalAccountUpgrade] finish refused:', failure)
        throw new UnfinishedUpgradeError(
          `The cloud account has everything, but this device could not close its local copy. Sign in with ${email} to use it.`,
        )
      })
    } catch (failure) {
      if (!(failure instanceof AccountChangedError)) await callCommand('pending_export_key_clear', { flowId })
      if (!hasCode(failure, 'STEP_UP_REQUIRED')) throw failure
      refuse(
        "The server needs your password again to take the vault's keys. Start once more; everything already handed over stays.",
      )
    }
    await forgetUpgrade(userId).catch(() => {})
  })

async function handOver({ account: { userId }, flowId }: Upgrade, step: Step) {
  const status = (await step(statusOf(userId))) ?? refuse('The server does not know this account.')
  const flow = { userId, flowId, dekVersion: status.dekVersion ?? 1 }
  const holdsThisVault = async (data: EncryptionData | undefined) => {
    const { encryptedDek, dekNonce } = data ?? {}
    return Boolean(
      encryptedDek &&
      dekNonce &&
      (await callCommand('km_local_vault_server_matches', { ...flow, encryptedDek, dekNonce })),
    )
  }
  const data = status.needsSetup ? undefined : await step(dataOf(userId))
  if (!status.needsSetup && !(await step(holdsThisVault(data))))
    refuse('This account already has a vault on the server.', 'already-set-up')

  const vault = await step(callCommand('km_local_vault_prepare_upgrade', flow))
  const { signingPublicKey, encryptedSigningKey, signingKeyNonce } = vault
  if (status.needsSetup) await step(completeSetup(userId, vault.encryption))
  if (!data?.signingPublicKey)
    await step(
      postKeys(userId, 'save-signing-keys', { signingPublicKey, encryptedSigningKey, signingKeyNonce }),
    )
  if (!data?.x25519PublicKey) await step(uploadAgreementKey(userId))

  const { recoveryBlob, recoveryNonce, recoveryProofPublicKey, recoveryProofKeySignature } = vault
  const theirs = data && (await step(recoveryData(userId)))
  await step(writeMetadata(upgradeKeys(userId).recovery, '1'))
  if (!theirs)
    await step(
      postKeys(userId, 'save-recovery-key', {
        recoveryBlob,
        recoveryNonce,
        recoveryProofPublicKey,
        recoveryProofKeySignature,
      }),
    )
  // The server may hold another recovery key from an earlier try, whose words nobody has saved. That one isn't
  // confirmed.
  if (vault.recoveryConfirmed && (!theirs || theirs.recoveryBlob === recoveryBlob))
    await step(postKeys(userId, 'confirm-recovery-key'))

  // This device deletes its own copy of the vault's key next, so it first makes sure that the server has the key.
  if (!(await step(holdsThisVault(await step(dataOf(userId))))))
    refuse("The server did not keep the vault's key. This account stays on this device.")
}
