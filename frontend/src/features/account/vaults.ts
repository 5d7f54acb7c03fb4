import { callCommand, errorText } from '@/bridge'
import { toast } from '@/ui/notices'

import { forgetHosts, loadHosts } from '../hosts/store'
import { changeSetting, useSettingsStore } from '../settings/settings-store'
import { forgetVault, loadVault } from '../vault/store'
import { useAccount, type Account } from './store'

export class CacheUnavailable extends Error {}

/** Opens what velith keeps on this device. Nothing else works before. */
export async function openDevice(): Promise<void> {
  const status: unknown = JSON.parse(await callCommand('cache_init_device'))
  if (status === 'degraded') throw new CacheUnavailable("velith can't open its data on this device.")
  if (status === 'recovered_from_reset')
    toast.warning('velith could not read all of its data on this device and kept the old file aside.', {
      id: 'recovered-from-reset',
      description: 'Entries that existed only here may be missing.',
      duration: Infinity,
    })
}

export async function listAccounts(): Promise<Account[]> {
  const vaults = await callCommand('local_vault_list')
  return vaults.map(({ userId, displayName, hasPassword, recoveryConfirmed }) => ({
    userId,
    displayName: displayName ?? '',
    hasPassword,
    recoveryConfirmed,
  }))
}

/** The vault that is open already, else the one that was open last. */
export async function findAccountToOpen(): Promise<Account | undefined> {
  const accounts = await listAccounts().catch(failure => {
    console.error('[LocalAccount] Could not list local accounts:', failure)
    return []
  })
  if (accounts.length === 0) return undefined
  const named = (userId: string | null) => accounts.find(account => account.userId === userId)
  const open = await openUser()
  if (open) return named(open)
  const state = await callCommand('cache_get_local_startup_state').catch(() => undefined)
  return state && !state.tampered ? named(state.activeUserId) : undefined
}

export const openUser = () => callCommand('km_get_user_id').catch(() => null)

/** Opens the vault without asking. False when it needs its password, or doesn't open with this device. */
export async function openByItself(account: Account): Promise<boolean> {
  const { userId } = account
  if ((await openUser()) === userId) return true
  if (account.hasPassword) {
    const { success } = await callCommand('km_local_vault_restore_session', { userId })
    return success
  }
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

export const wrongPassword = (failure: unknown, text: string) =>
  errorText(failure).includes('Wrong password') ? text : errorText(failure)

/** What every opened vault needs before its entries can be shown. */
export async function enter(account: Account): Promise<void> {
  const { userId } = account
  // Without it the next start doesn't find the vault.
  await callCommand('cache_set_active_user_verified', { userId })
  useAccount.setState({ account })
  await callCommand('cache_execute_sql', {
    sql: 'INSERT INTO cache_metadata (key, value) VALUES (?1, ?2) ON CONFLICT(key) DO UPDATE SET value = excluded.value',
    params: [`personal_sync_mode:${userId}`, 'device'],
    method: 'run',
  }).catch(failure =>
    console.error('[AppBootstrap] Could not keep the local account on this device:', failure),
  )
  await loadVault()
  await loadHosts()
}

export async function createAccount(displayName: string, password: string | null) {
  const { userId, recoveryKeyMnemonic } = await callCommand('km_local_vault_create', {
    input: { password, displayName: displayName.trim() || null },
  })
  const account: Account = {
    userId,
    displayName: displayName.trim(),
    hasPassword: password !== null,
    recoveryConfirmed: false,
  }
  return { account, words: recoveryKeyMnemonic.split(' ') }
}

export async function confirmRecovery(userId: string): Promise<void> {
  try {
    await callCommand('km_local_vault_confirm_recovery', { userId })
    const { account } = useAccount.getState()
    if (account?.userId === userId) useAccount.setState({ account: { ...account, recoveryConfirmed: true } })
  } catch (failure) {
    console.error('[LocalAccount] Could not confirm the recovery key:', failure)
  }
}

export const autoUnlocks = (userId: string) => useSettingsStore.getState().autoUnlockByUser[userId] === true

/** Keeps the vault's key in the keychain, so that it opens without its password when velith starts. */
export async function setAutoUnlock(userId: string, on: boolean): Promise<void> {
  if (on) {
    const session = await callCommand('sek_store_session', { userId })
    await callCommand('cache_store_remembered_session', { userId, ...session, createdAt: Date.now() })
  } else {
    await callCommand('sek_disable_auto_unlock', { userId })
    await callCommand('cache_delete_remembered_session', { userId })
  }
  const { autoUnlockByUser } = useSettingsStore.getState()
  if (autoUnlocks(userId) !== on)
    await changeSetting('autoUnlockByUser', { ...autoUnlockByUser, [userId]: on })
}

/** After a vault was opened with its password. It is open either way. */
export const rememberAutoUnlock = (userId: string, on: boolean) =>
  setAutoUnlock(userId, on).catch(failure => {
    console.error('[LocalAccount] Could not set auto-unlock:', failure)
    if (on)
      toast.error('Auto-unlock is not turned on', {
        description: 'You can turn it on in Settings › Security.',
      })
  })

/** Closes the vault and everything that is open in it. */
export async function lock(): Promise<void> {
  await callCommand('km_logout', { keepExportKeyFlowId: null })
  useAccount.setState({ account: null })
  forgetHosts()
  forgetVault()
}
