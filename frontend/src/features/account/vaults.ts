import { callCommand, errorText } from '@/bridge'
import { meansFullOfAccounts, meansWrongPassword, notOpened } from '@/bridge/failure-texts'
import { memberOf } from '@/bridge/readers'
import { toast } from '@/ui/notices'

import { currentServer, type Server } from '../server/address'
import { UnreachableError, WrongPasswordError } from '../server/request'
import type { User } from '../server/store'
import { changeSetting, useSettingsStore } from '../settings/settings-store'
import { expectNewVault } from './loading-store'
import { changeAccount, type Account } from './store'

/** Opens what velith keeps on this device. Nothing else works before. */
export async function openDevice(): Promise<void> {
  const status: unknown = JSON.parse(await callCommand('cache_init_device'))
  if (status === 'degraded') throw new Error(notOpened)
  if (status === 'recovered_from_reset')
    toast.warning('velith could not read all of its data on this device and kept the old file aside.', {
      id: 'recovered-from-reset',
      description:
        "Entries that existed only here may be missing. The old file is in velith's data folder, usually ~/.local/share/com.morbask.velith.",
      duration: Infinity,
    })
}

/** The vaults of this device, then its accounts of servers. */
export async function listAccounts(): Promise<Account[]> {
  const [vaults, entries] = await Promise.all([
    callCommand('local_vault_list'),
    callCommand('accounts_list').catch(failure =>
      console.error('[LocalAccount] Could not read the list of accounts:', failure),
    ),
  ])
  // The list of accounts says whether auto-unlock is on. The setting tells only what the person chose last, and its
  // file can be damaged or out of date, so it serves only where the list can't be read.
  const isRemembered = (userId: string) =>
    entries ? entries.some(entry => entry.userId === userId && entry.remembered) : isWishedFor(userId)
  const local = vaults.map(({ userId, displayName, hasPassword, recoveryConfirmed }) => ({
    userId,
    displayName: displayName ?? '',
    hasPassword,
    recoveryConfirmed,
    autoUnlocks: hasPassword && isRemembered(userId),
  }))
  const ofServers = (entries || []).flatMap(
    ({ userId, profile, serverMode, authOrigin, remembered }): Account[] => {
      if (!authOrigin) return []
      const server = { mode: serverMode as Server['mode'], url: authOrigin, email: profile?.email ?? '' }
      // Only the server knows whether the recovery key was saved. Until it is asked, the key counts as saved.
      const known = { hasPassword: true, recoveryConfirmed: true, autoUnlocks: remembered }
      return [{ userId, displayName: profile?.name ?? '', ...known, server }]
    },
  )
  return [...local, ...ofServers]
}

/** Whose vault the back end has open. */
export const openUser = () => callCommand('km_get_user_id').catch(() => null)

export async function findOpenAccount(): Promise<Account | undefined> {
  const open = await openUser()
  return (await listAccounts()).find(({ userId }) => userId === open)
}

/** Ties the open account to the server that the settings name. */
export async function recordAccount({ id, email, name }: User): Promise<void> {
  const { mode, url } = currentServer()!
  await callCommand('accounts_record', {
    userId: id,
    authUrl: url,
    serverMode: mode,
    selfHostedUrl: mode === 'standalone' ? url : null,
    profile: { email, name: name || null, image: null, signInMethod: 'email' },
  }).catch(failure => {
    throw meansFullOfAccounts(errorText(failure)) ? new Error(deviceIsFull) : failure
  })
}

/** Whether the account was locked and not opened since. It then opens only with its password, also after a reload. */
export const wasLocked = (userId: string) => sessionStorage.getItem(`velith.locked.${userId}`) !== null

export function markLocked(userId: string, isLocked: boolean) {
  if (isLocked) sessionStorage.setItem(`velith.locked.${userId}`, '1')
  else sessionStorage.removeItem(`velith.locked.${userId}`)
}

let isChanging = false

/** Switching, signing out and moving to a server never run at the same time. */
export async function asAccountChange<T>(work: () => Promise<T>): Promise<T> {
  if (isChanging) throw new Error('Another account change is running. Try again in a moment.')
  isChanging = true
  try {
    return await work()
  } finally {
    isChanging = false
  }
}

/** Opens the vault of an account without a password. False when that fails. */
export async function opensWithDevice(account: Account): Promise<boolean> {
  try {
    await unlock(account, null)
    return true
  } catch (failure) {
    console.error('[LocalAccount] The vault did not open on this device:', failure)
    return false
  }
}

export const unlock = ({ userId }: Account, password: string | null) =>
  callCommand('km_local_vault_unlock', { input: { userId, password } })

/** Makes a handler that reports a wrong password with this text, and passes on every other failure. */
export const wrongPassword = (text: string) => (failure: unknown) => {
  if (failure instanceof UnreachableError)
    throw new Error('Your password could not be checked. Please try again; confirming it needs the server.')
  const isWrong = failure instanceof WrongPasswordError || meansWrongPassword(errorText(failure))
  throw isWrong ? new Error(text) : failure
}

/** Makes this the account that velith opens at its next start. */
export const activate = ({ userId }: Pick<Account, 'userId'>) =>
  callCommand('cache_set_active_user_verified', { userId })

export const deviceIsFull =
  "This device already holds two accounts. Whether one is removed is for its owner to decide: an account on a server comes back at the next sign-in, except for what wasn't synced, but a vault that is only on this device is gone for good."

export async function createAccount(name: string, password: string | null) {
  const input = { password, displayName: name.trim() || null }
  const { userId, recoveryKeyMnemonic } = await callCommand('km_local_vault_create', { input }).catch(
    failure => {
      const text = errorText(failure)
      throw new Error(meansFullOfAccounts(text) ? deviceIsFull : text || 'The account could not be created.')
    },
  )
  // The account exists, and its words are shown only once, so a failure here ends nothing. Opening the account
  // activates it again, and says what is wrong.
  await activate({ userId }).catch(failure =>
    console.error('[LocalAccount] Could not activate the account:', failure),
  )
  expectNewVault()
  return { userId, words: recoveryKeyMnemonic.split(' ') }
}

/**
 * Removes an account with all that this device keeps of it, and with the last account also the old copies of the cache.
 * Whoever signs in to it again is asked about auto-unlock again.
 */
export async function removeAccount(userId: string) {
  await callCommand('accounts_remove', { userId })
  const { [userId]: choice, ...others } = useSettingsStore.getState().autoUnlockByUser
  if (choice !== undefined) await changeSetting('autoUnlockByUser', others)
  await callCommand('accounts_list')
    .then(left => left.length === 0 && callCommand('cache_wipe_local_data', { userId }))
    .catch(() => {}) // the account is gone all the same
}

/**
 * For an account of a server, with the `blob` of its key. False when it failed: the account works all the same, and its
 * settings say that the key isn't saved.
 */
export async function confirmRecovery(userId: string, blob?: string): Promise<boolean> {
  try {
    if (blob !== undefined) {
      if (!(await (await import('./server-keys')).confirmRecoveryKey(userId, blob))) return false
    } else await callCommand('km_local_vault_confirm_recovery', { userId })
    changeAccount(userId, { recoveryConfirmed: true })
    return true
  } catch (failure) {
    console.error('[LocalAccount] Could not confirm the recovery key:', failure)
    return false
  }
}

export const isWishedFor = (userId: string) =>
  memberOf(useSettingsStore.getState().autoUnlockByUser, userId) === true

export const autoUnlockText =
  "Keep this account's key in the device's secure keychain, so its vault opens without the password when velith starts."

export const withoutAutoUnlock = 'Without it, your vault opens only while the server can be reached.'

export async function setAutoUnlock(userId: string, on: boolean): Promise<void> {
  if (on) {
    const session = await callCommand('sek_store_session', { userId })
    await callCommand('cache_store_remembered_session', { userId, ...session, createdAt: Date.now() })
  } else {
    // Either step alone ends the session, so the second is taken also when the first fails.
    await callCommand('sek_disable_auto_unlock', { userId }).finally(() =>
      callCommand('cache_delete_remembered_session', { userId }),
    )
  }
  changeAccount(userId, { autoUnlocks: on })
  const { autoUnlockByUser } = useSettingsStore.getState()
  if (memberOf(autoUnlockByUser, userId) !== on)
    await changeSetting('autoUnlockByUser', { ...autoUnlockByUser, [userId]: on })
}

/**
 * Sets auto-unlock after a vault was opened with its password. False when that fails: the vault is open all the same.
 */
export const rememberAutoUnlock = (userId: string, on: boolean) =>
  setAutoUnlock(userId, on).then(
    () => true,
    failure => {
      console.error('[LocalAccount] Could not set auto-unlock:', failure)
      const wanted = on ? 'on' : 'off'
      toast.error(`Auto-unlock is not turned ${wanted}`, {
        description: `You can turn it ${wanted} in Settings › Security.`,
      })
      return false
    },
  )
