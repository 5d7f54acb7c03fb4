// Closes the vault. When a session has ended, it waits before that until nothing would be cut off or lost.
import { callCommand, until } from '@/bridge'
import { toast } from '@/ui/notices'
import { listed } from '@/ui/words'

import { savesUnderWayIn, unsavedFiles, useFileEditorStore } from '@/features/editor/store'
import { forgetFingerprints } from '@/features/fingerprints/store'
import { forgetHosts } from '@/features/hosts/store'
import { forgetCopies, savesUnderWay, unsentCopies, useCopies } from '@/features/programs/copies'
import { useSessionStore } from '@/features/session/store'
import { closeTabs } from '@/features/session/tab-actions'
import { closeSettings } from '@/features/settings/dialog-store'
import { cancelUnfinished } from '@/features/transfers/store'
import { closeOtherWindows, windowCloses } from '@/features/windows/close-others'
import { forgetVault } from '@/features/records/vault-store'
import { useServerStore } from '@/features/account/server-stores'
import { primeActiveUser, useAccount, type Account } from '@/features/account/store'
import { markLocked } from '@/features/account/vaults'
import { watchAccount, type SessionEnd } from '@/features/server/store'

import { unsavedHere } from '../unsaved'
import { stopServerWork } from './account-work'
import { keepTabs, type KeptTab } from './kept-tabs'
import { begin, type Stage } from './stage'

/**
 * Closes the vault and everything that is open in it. The back end keeps the export key of the sign-in `keptFlowId`,
 * which goes on afterwards.
 */
export async function closeVault(next: Stage = { name: 'checking' }, keptFlowId?: string): Promise<void> {
  // After a reload the tabs are still there, though this page has not read them yet.
  await useSessionStore.getState().initialize()
  if (await closeOtherWindows()) throw new Error('A window with unsaved changes was kept open.')
  stopServerWork()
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
