// The way into the vault, and out of it again.
import { create } from 'zustand'

import { callCommand, errorText } from '@/bridge'

import { forgetHosts, loadHosts } from '../hosts/store'
import { useSessionStore } from '../session/store'
import { closeTabs } from '../session/tab-actions'
import { closeSettings } from '../settings/dialog-store'
import { cancelUnfinished } from '../transfers/store'
import { forgetVault, loadVault } from '../vault/store'
import { reach } from './loading-store'
import { useServerStore, useSyncStore, useTeamStore } from './server-stores'
import { useAccount, type Account } from './store'
import { activate, listAccounts, openDevice, opensWithDevice } from './vaults'

type Stage =
  | { name: 'checking' }
  | { name: 'password'; account: Account }
  | { name: 'open' }
  | { name: 'failed'; error: string }
  /** Nothing says which account it should be. */
  | { name: 'no account' }

export const useGuard = create<{ stage: Stage }>(() => ({ stage: { name: 'checking' } }))

/** Each way in or out ends the one before it. */
let run = 0

function begin() {
  const own = ++run
  const isCurrent = () => own === run
  return { isCurrent, end: (stage: Stage) => isCurrent() && useGuard.setState({ stage }) }
}

export const stopGuard = () => void begin().end({ name: 'checking' })

/** Finds the account that was open last, and opens it if that takes no password. */
export async function runGuard(): Promise<void> {
  stopGuard()
  const { isCurrent, end } = begin()
  try {
    reach('startCacheInit')
    await openDevice()
    reach('startCredentialCheck')
    const account = await findLocalAccountToOpen()
    if (!isCurrent()) return
    if (!account) end({ name: 'no account' })
    else if (!(await opensByItself(account))) end({ name: 'password', account })
    else if (isCurrent()) await openLocalAccount(account)
  } catch (failure) {
    end({ name: 'failed', error: errorText(failure) })
  }
}

const openUser = () => callCommand('km_get_user_id').catch(() => null)

async function findLocalAccountToOpen(): Promise<Account | undefined> {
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

async function opensByItself(account: Account): Promise<boolean> {
  const { userId } = account
  reach('startEncryption')
  if ((await openUser()) === userId) return true
  reach('startVaultDecrypt')
  if (!account.hasPassword) return opensWithDevice(account)
  try {
    return (await callCommand('km_local_vault_restore_session', { userId })).success
  } catch (failure) {
    console.error('[Protected Layout] Local auto-unlock failed:', failure)
    return false
  }
}

/** Shows what lies in a vault that has been unlocked. */
export async function openLocalAccount(account: Account): Promise<void> {
  const { isCurrent, end } = begin()
  try {
    await activate(account)
    if (!isCurrent()) return
    useAccount.setState({ account })
    await appBootstrap(account)
    reach('completeEncryption')
    end({ name: 'open' })
  } catch (failure) {
    end({ name: 'failed', error: errorText(failure) })
  }
}

async function appBootstrap({ userId }: Account) {
  const { accountKind, isApiReachable } = useServerStore.getState()
  const { initializeSync, completeCacheBootstrap } = useSyncStore.getState()
  if (accountKind === 'local') await keepOnThisDevice(userId)
  else if ((await isApiReachable()) && (await initializeSync())) return
  reach('startLoadingTeams')
  await useTeamStore.getState().loadTeams()
  reach('startLoadingVault')
  await loadVault()
  reach('startLoadingHosts')
  await loadHosts()
  completeCacheBootstrap()
}

async function keepOnThisDevice(userId: string) {
  await callCommand('cache_execute_sql', {
    sql: 'INSERT INTO cache_metadata (key, value) VALUES (?1, ?2) ON CONFLICT(key) DO UPDATE SET value = excluded.value',
    params: [`personal_sync_mode:${userId}`, 'device'],
    method: 'run',
  }).catch(failure =>
    console.error('[AppBootstrap] Could not keep the local account on this device:', failure),
  )
}

/** Closes the vault and everything that is open in it. */
export async function closeVault(next: Stage = { name: 'checking' }): Promise<void> {
  await cancelUnfinished()
  closeTabs(useSessionStore.getState().getCurrentWindowTabs())
  await callCommand('km_logout', { keepExportKeyFlowId: null })
  begin().end(next)
  closeSettings()
  useAccount.setState({ account: null })
  forgetHosts()
  forgetVault()
}

/** Asks for the password at once: auto-unlock would open the vault again under the person's hands. */
export const lock = (account: Account) => closeVault({ name: 'password', account })
