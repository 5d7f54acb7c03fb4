// Finds out at the start which account to open and whether that takes a password. Also closes the vault again.
import { create } from 'zustand'

import { callCommand, errorText, until } from '@/bridge'
import { toast } from '@/ui/notices'
import { listed } from '@/ui/words'

import { savesUnderWayIn, unsavedFiles, useFileEditorStore } from '@/features/editor/store'
import { forgetFingerprints, loadFingerprints } from '@/features/fingerprints/store'
import { forgetHosts, loadHosts } from '@/features/hosts/store'
import { forgetCopies, savesUnderWay, unsentCopies, useCopies } from '@/features/programs/copies'
import { useSessionStore } from '@/features/session/store'
import { closeTabs } from '@/features/session/tab-actions'
import { closeSettings } from '@/features/settings/dialog-store'
import { cancelUnfinished } from '@/features/transfers/store'
import { closeOtherWindows, windowCloses } from '@/features/windows/close-others'
import { syncModeKey } from '@/features/records/kinds'
import { forgetVault, loadVault } from '@/features/records/vault-store'
import { reach } from '@/features/account/loading-store'
import { writeMetadata } from '@/features/account/metadata'
import { useServerStore } from '@/features/account/server-stores'
import { hasServer, primeActiveUser, useAccount, type Account } from '@/features/account/store'
import {
  activate,
  listAccounts,
  markLocked,
  openDevice,
  opensWithDevice,
  openUser,
  wasLocked,
} from '@/features/account/vaults'
import { watchAccount, type SessionEnd } from '@/features/server/store'
import { loadLocalSettings } from '@/features/settings/settings-store'

import { unsavedHere } from '../unsaved'
import { keepTabs, returnTabs, type KeptTab } from './kept-tabs'

type Stage =
  | { name: 'checking' }
  | { name: 'password'; account: Account }
  | { name: 'open' }
  | { name: 'failed'; error: string }
  /** The person has to go to another screen first, such as the sign-in or the recovery of the vault. */
  | { name: 'redirect'; to: string; state?: object }

export const useGuard = create<{ stage: Stage }>(() => ({ stage: { name: 'checking' } }))

/** Goes up whenever the vault begins to open or close: what an earlier attempt finds out then no longer counts. */
let run = 0

function begin() {
  const own = ++run
  const isCurrent = () => own === run
  return { isCurrent, end: (stage: Stage) => isCurrent() && useGuard.setState({ stage }) }
}

export function stopGuard() {
  begin().end({ name: 'checking' })
  serverWork?.stop()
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

/** Loaded with the first account that has a server. */
let serverWork: typeof import('./server-work') | undefined

async function appBootstrap({ userId, server }: Account, isReachable: boolean) {
  if (server) {
    reach('startSync')
    serverWork = await import('./server-work')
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

/**
 * Closes the vault and everything that is open in it. The back end keeps the export key of the sign-in `keptFlowId`,
 * which goes on afterwards.
 */
export async function closeVault(next: Stage = { name: 'checking' }, keptFlowId?: string): Promise<void> {
  // After a reload the tabs are still there, though this page has not read them yet.
  await useSessionStore.getState().initialize()
  if (await closeOtherWindows()) throw new Error('A window with unsaved changes was kept open.')
  serverWork?.stop()
  const editors = Object.keys(useFileEditorStore.getState().files)
  await Promise.all([cancelUnfinished(), savesUnderWay(), savesUnderWayIn(editors)])
  // Closing the vault deletes the copies that other programs edit. They are forgotten first, with their notices: else
  // one could name a file of the closed vault.
  forgetCopies()
  closeTabs(useSessionStore.getState().getCurrentWindowTabs())
  await callCommand('km_logout', { keepExportKeyFlowId: keptFlowId ?? null })
  begin().end(next)
  closeSettings()
  useAccount.setState({ account: null })
  useServerStore.setState({ termsRequired: false })
  if (next.name === 'password') primeActiveUser(next.account)
  forgetHosts()
  forgetVault()
  forgetFingerprints()
}

/** Closes the vault and asks for its password, even with auto-unlock, which would open the vault again at once. */
export async function lock(account: Account, tabs: KeptTab[]) {
  markLocked(account.userId, true)
  await closeVault({ name: 'password', account })
  keepTabs(account.userId, tabs)
}

/**
 * Closes the vault of an account whose session has ended. Its rows and unsent changes stay for its next sign-in. What
 * isn't saved yet delays this: a window that somebody keeps for its text, and what `unsavedHere` names.
 *
 * A session is revoked when a computer was lost, so from then on this one no longer opens the vault without the server.
 * Where the server has merely lost its sessions, it still does, and an open vault doesn't close while it is in use.
 */
export async function dropEndedSession(userId: string, end: SessionEnd, next?: Stage): Promise<void> {
  const check = watchAccount('closing the account')
  // A session that was merely lost can be revoked while this waits.
  const isRevoked = () => end === 'revoked' || useServerStore.getState().sessionEnd === 'revoked'
  // At the start no vault is open, and nothing is cut off.
  if (useAccount.getState().account) await untilNothingIsCutOff(isRevoked, check)
  // A keyring that refuses must not leave the vault open. The next start finds out anew that the session has ended.
  const goOn = (failure: unknown) => console.error('[Guard] Could not forget the session:', failure)
  if (isRevoked()) {
    const { forgetOfflineCopy } = await import('@/features/account/offline-copy')
    await forgetOfflineCopy(userId).catch(goOn)
  }
  await untilNothingIsLost(check)
  // Only now: without its token the device no longer hears that the session was revoked, also when its page loads anew.
  await callCommand('keychain_delete_token', { userId }).catch(goOn)
  await callCommand('cache_clear_active_user').catch(goOn)
  return closeVault(next)
}

/** Shows what the person has to do before the vault closes, until they have done it. */
async function tellUntilDone(what: string, isDone: Promise<unknown>) {
  const notice = toast.warning('This device was signed out', {
    description: `The vault closes as soon as ${what}.`,
    duration: Infinity,
  })
  await isDone.finally(() => toast.dismiss(notice))
}

async function untilNothingIsCutOff(isRevoked: () => boolean, check: () => void) {
  const wouldCutOff = async () => {
    const isSo = !isRevoked() && (await isInUse())
    check()
    return isSo
  }
  const isDone = async () => {
    do await new Promise(resolve => setTimeout(resolve, 2000))
    while (await wouldCutOff())
  }
  if (await wouldCutOff())
    await tellUntilDone('you have closed your terminals, files and port forwards', isDone())
}

async function untilNothingIsLost(check: () => void) {
  await useSessionStore.getState().initialize()
  for (;;) {
    const keptWindow = await closeOtherWindows()
    if (keptWindow) await tellUntilDone('you close the window with unsaved changes', windowCloses(keptWindow))
    else if (unsavedHere().length > 0)
      await tellUntilDone(
        `your changes in ${listed(unsavedHere())} are saved or dropped`,
        nothingIsUnsavedHere(),
      )
    else return
    check()
  }
}

/** Whether closing the vault would cut something off, in whichever window. The same things hold up an update. */
async function isInUse(): Promise<boolean> {
  const { findObstacle } = await import('../safe-point')
  if (await findObstacle(false)) return true
  const { getTabs } = useSessionStore.getState()
  return getTabs().some(({ type }) => type === 'sftp') // an update closes those
}

async function nothingIsUnsavedHere() {
  await until(useFileEditorStore, () => unsavedFiles().length === 0)
  await until(useCopies, () => unsentCopies().length === 0)
}
