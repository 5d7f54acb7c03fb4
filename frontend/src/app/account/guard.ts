// Finds out at the start which account to open and whether that takes a password.
import { callCommand, errorText } from '@/bridge'
import { toast } from '@/ui/notices'

import { loadFingerprints } from '@/features/fingerprints/store'
import { loadHosts } from '@/features/hosts/store'
import { syncModeKey } from '@/features/records/kinds'
import { loadVault } from '@/features/records/vault-store'
import { reach } from '@/features/account/loading-store'
import { writeMetadata } from '@/features/account/metadata'
import { hasServer, primeActiveUser, useAccount, type Account } from '@/features/account/store'
import {
  activate,
  listAccounts,
  openDevice,
  opensWithDevice,
  openUser,
  wasLocked,
} from '@/features/account/vaults'
import { loadLocalSettings } from '@/features/settings/settings-store'

import { loadServerWork, stopServerWork } from './account-work'
import { dropEndedSession } from './closing'
import { returnTabs } from './kept-tabs'
import { begin, type Stage } from './stage'

export function stopGuard() {
  begin().end({ name: 'checking' })
  stopServerWork()
  primeActiveUser(useAccount.getState().account)
}

const toSignIn: Stage = { name: 'redirect', to: '/auth/sign-in' }

/** Finds the account that was open last, and opens it if that takes no password. */
export async function runGuard(): Promise<void> {
  stopGuard()
  const { isCurrent, end } = begin()
  try {
    reach('startCacheInit')
    await openDevice()
    reach('startCredentialCheck')
    const [account] = await Promise.all([findAccountToOpen(), loadLocalSettings()])
    if (!isCurrent()) return
    if (!account) return void end(toSignIn)
    primeActiveUser(account)
    const outcome = hasServer(account)
      ? await (await import('./server-guard')).guardServerAccount(account, isCurrent)
      : ({ name: (await opensByItself(account)) ? 'unlocked' : 'password', isReachable: false } as const)
    if (!outcome || !isCurrent()) return
    if (outcome.name === 'unlocked') await openAccount(account, outcome.isReachable)
    else if (outcome.name === 'session ended') await dropEndedSession(account.userId, outcome.end, toSignIn)
    else end(outcome.name === 'redirect' ? outcome : { name: 'password', account })
  } catch (failure) {
    end({ name: 'failed', error: errorText(failure) })
  }
}

async function findAccountToOpen(): Promise<Account | undefined> {
  const accounts = await listAccounts().catch(failure => {
    console.error('[LocalAccount] Could not list local accounts:', failure)
    return []
  })
  if (accounts.length === 0) return undefined
  const named = (userId: string | null) => accounts.find(account => account.userId === userId)
  const open = await openUser()
  if (open) return named(open)
  const state = await callCommand('cache_get_local_startup_state').catch(() => undefined)
  if (!state || state.tampered) return undefined
  const [only, ...more] = state.localAccounts
  return named(state.activeUserId ?? (only?.remembered && more.length === 0 ? only.userId : null))
}

async function opensByItself(account: Account): Promise<boolean> {
  const { userId } = account
  reach('startEncryption')
  if ((await openUser()) === userId) return true
  reach('startVaultDecrypt')
  if (!account.hasPassword) return opensWithDevice(account)
  if (wasLocked(userId)) return false
  try {
    return (await callCommand('km_local_vault_restore_session', { userId })).success
  } catch (failure) {
    console.error('[Protected Layout] Local auto-unlock failed:', failure)
    return false
  }
}

/** Shows what lies in a vault that has been unlocked. */
export async function openAccount(account: Account, isReachable = true): Promise<void> {
  const { isCurrent, end } = begin()
  try {
    await activate(account)
    if (!isCurrent()) return
    useAccount.setState({ account })
    await appBootstrap(account, isReachable)
    if (isCurrent()) tellIfAdded(account)
    reach('completeEncryption')
    end({ name: 'open' })
    if (isCurrent()) returnTabs(account.userId)
  } catch (failure) {
    end({ name: 'failed', error: errorText(failure) })
  }
}

async function appBootstrap({ userId, server }: Account, isReachable: boolean) {
  let serverWork
  if (server) {
    reach('startSync')
    serverWork = await loadServerWork()
    if (isReachable)
      await serverWork
        .initializeSync(userId)
        .catch(failure =>
          console.error('[AppBootstrap] Sync-first initialization failed, falling back to cache:', failure),
        )
  } else await keepOnThisDevice(userId)
  reach('startLoadingTeams')
  if (server) await serverWork?.loadTeamsFromCache(userId)
  reach('startLoadingVault')
  await loadVault()
  reach('startLoadingHosts')
  await loadHosts()
  reach('startLoadingFingerprints')
  await loadFingerprints()
  if (server) await serverWork?.completeCacheBootstrap(userId)
}

const keepOnThisDevice = (userId: string) =>
  writeMetadata(syncModeKey(userId), 'device').catch(failure =>
    console.error('[AppBootstrap] Could not keep the local account on this device:', failure),
  )

/** Holds the id of the account that was open when somebody chose to add one. */
export const addingAccount = 'velith.addingAccount'

function tellIfAdded({ userId }: Account) {
  const previous = sessionStorage.getItem(addingAccount)
  sessionStorage.removeItem(addingAccount)
  if (previous && previous !== userId)
    toast.success('Account added', {
      description: 'Switch between your accounts in the account menu at the bottom of the sidebar.',
    })
}
