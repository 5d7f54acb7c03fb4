// Leads from a typed password to an open vault. Each step asks the server what is missing, so if velith is killed at
// any point, the next sign-in goes on from there. The steps give the address of the screen that comes next.
import { callCommand, errorText } from '@/bridge'

import { currentServer, getDataUrl } from '../server/address'
import { signIn, stepUp } from '../server/auth'
import { withExchange } from '../server/opaque'
import { hasCode, request } from '../server/request'
import {
  checkSetup,
  checkTermsStatus,
  encryptionData,
  getSession,
  needsRecovery,
  type EncryptionData,
} from '../server/session'
import { useServerStore, type User } from '../server/store'
import { useSettingsStore } from '../settings/settings-store'
import { writeMetadataOnce } from './metadata'
import { renewOfflineCopy } from './offline-copy'
import { uploadAgreementKey, uploadSigningKey, warnOfOfflineCopy } from './server-keys'
import { accountName, useSigningIn } from './store'
import { forgetUpgrade, hasBegunUpgrade, tellEntriesStayed } from './upgrade-state'
import {
  activate,
  deviceIsFull,
  isWishedFor,
  listAccounts,
  markLocked,
  recordAccount,
  rememberAutoUnlock,
} from './vaults'

/** Leads to the start page. */
export const home = '/'

export const withQuery = (path: string, query: Record<string, string>) =>
  `${path}?${new URLSearchParams(query)}`

/** Hands the export key of a sign-in to the back end, which keeps it for the next steps. The page gets only its id. */
export async function beginFlow(exportKey: string): Promise<string> {
  const flowId = crypto.randomUUID()
  await callCommand('pending_export_key_store', { flowId, exportKey })
  await callCommand('pending_export_key_clear_all_except', { flowId })
  useSigningIn.setState({ flowId })
  return flowId
}

interface Options {
  /** The password that was typed, in case the server wants it proved again before it takes keys. */
  password?: string
  /** What the person chose, if they were asked along with the password. */
  autoUnlock?: boolean
}

export const signInWithPassword = (email: string, password: string, options?: Options) =>
  withExchange(async () => {
    const { exportKey, user, pending } = await signIn(email, password)
    const flow = await beginFlow(exportKey)
    if (user) return finishSignIn(user.id, flow, { password, ...options })
    return pending
      ? withQuery('/auth/verify-2fa', { pending, flow })
      : withQuery('/auth/verify-email', { email, flow })
  })

/** The last part of every sign-in, after the server has given a session. */
export const finishSignIn = (userId: string, flow: string, options: Options = {}) =>
  openVault(userId, flow, options).catch(async failure => {
    // The code or export key works only once, so the next try begins with the password.
    useSigningIn.setState({ flowId: undefined })
    await callCommand('pending_export_key_clear', { flowId: flow })
    throw failure
  })

async function openVault(userId: string, flow: string, options: Options): Promise<string> {
  useServerStore.setState({ termsRequired: false })
  const isKnown = await admit(userId)
  const session = await getSession(userId)
  if (typeof session === 'string')
    throw new Error('velith could not keep the session in the keyring. Unlock the keyring and try again.')
  const { user } = session
  useSigningIn.setState({ user })

  if (currentServer()?.mode === 'cloud' && (await checkTermsStatus(userId)).required)
    return withQuery('/auth/terms', { flow })
  const [mustRecover, status] = await Promise.all([needsRecovery(userId), checkSetup(userId)])
  if (mustRecover) return withQuery('/recovery/decrypt-vault', { flow })
  // A new key in place of the one that the server has lost would make all that this device holds unreadable.
  if (status.needsSetup && isKnown) throw new Error(vaultIsLost)
  if (status.needsSetup) return withQuery('/encryption-setup', { firstTime: 'true', flow })

  let data = await encryptionData(userId)
  useSigningIn.setState({ flowId: undefined }) // the login uses the export key up
  await callCommand('km_login_with_pending_export_key', { flowId: flow, userId, encryptionData: data })
  try {
    await recordAccount(user)
    await writeMetadataOnce(`personal_sync_mode:${userId}`, 'synced')
    await activate({ userId })
    await endUpgrade(userId)
    data = await loadKeyPairs(user, data, options.password)
  } catch (failure) {
    // The sign-in has failed, so the vault must not stay open behind its screens.
    await callCommand('km_logout')
    if (hasCode(failure, 'STEP_UP_REQUIRED') && options.password === undefined) return '/encryption-setup'
    throw failure
  }
  markLocked(userId, false)
  await renewOfflineCopy(session, data).catch(warnOfOfflineCopy)
  const autoUnlock = options.autoUnlock ?? (isWishedFor(userId) || undefined)
  if (autoUnlock !== undefined) await rememberAutoUnlock(userId, autoUnlock)
  if (!status.needsRecoveryKeyConfirmation) return lastStep(userId)
  typedPassword = options.password
  return withQuery('/recovery/generate', { firstTime: 'true', flow })
}

let typedPassword: string | undefined

/** The password of the sign-in that has just ended, for the recovery key that is made next. It is given only once. */
export function takeTypedPassword() {
  const password = typedPassword
  typedPassword = undefined
  return password
}

export const lastStep = (userId: string) =>
  Object.hasOwn(useSettingsStore.getState().autoUnlockByUser, userId) ? home : '/auth/auto-unlock'

const vaultIsLost =
  'The server no longer has the key of this vault, but this device still has its entries. To begin with an empty vault, sign out and remove the account from this device.'

/** Whether the device has recorded the account, which it does only once its vault was open here. */
async function admit(userId: string): Promise<boolean> {
  const accounts = await listAccounts()
  const known = accounts.find(account => account.userId === userId)
  if (known && !known.server)
    throw new Error(`Open ${accountName(known)} on this device and finish "Create cloud account…" there.`)
  // The token that this device keeps for the account isn't deleted: it is for the server that the account belongs to.
  if (known && known.server?.url !== getDataUrl())
    throw new Error('This account is saved on this device for a different server')
  if (known || accounts.length < 2) return known !== undefined
  await endSession(userId)
  throw new Error(deviceIsFull)
}

/** Signs out. Without the server the device only forgets the session, which then runs out by itself. */
export async function endSession(userId: string): Promise<void> {
  await request('/api/auth/sign-out', { method: 'POST', userId, timeout: 5000 }).catch(failure =>
    console.warn('[Auth] The server did not hear of the sign-out:', errorText(failure)),
  )
  await callCommand('keychain_delete_token', { userId })
}

/**
 * Ends the move of a local vault to this server, if one was begun. The vault's old key for auto-unlock moves along and
 * would overwrite a newer one, so this comes before auto-unlock is set.
 */
async function endUpgrade(userId: string) {
  if (!(await hasBegunUpgrade(userId))) return
  try {
    await callCommand('km_local_vault_finish_upgrade', { userId })
    await forgetUpgrade(userId)
    tellEntriesStayed()
  } catch (failure) {
    console.error('[LocalAccountUpgrade] finish refused:', failure)
  }
}

/**
 * Makes the account's key pairs that are missing. What counts is what the server has afterwards: another device may
 * have been first.
 */
async function loadKeyPairs(user: User, data: EncryptionData, password?: string): Promise<EncryptionData> {
  const uploads = [!data.signingPublicKey && uploadSigningKey, !data.x25519PublicKey && uploadAgreementKey]
  for (const upload of uploads.filter(upload => upload !== false))
    await upload(user.id)
      .catch(async failure => {
        if (!hasCode(failure, 'STEP_UP_REQUIRED') || password === undefined) throw failure
        await stepUp(user, password, 'vault:keys')
        await upload(user.id)
      })
      .catch(failure => {
        if (!hasCode(failure, 'ALREADY_SET')) throw failure
      })
  if (uploads.some(Boolean)) data = await encryptionData(user.id)
  const { encryptedSigningKey, signingKeyNonce, signingPublicKey } = data
  if (!encryptedSigningKey || !signingKeyNonce)
    throw new Error("The server did not keep the account's signing key.")
  await callCommand('km_set_signing_key', { encryptedSigningKey, signingKeyNonce, signingPublicKey })
  return data
}
