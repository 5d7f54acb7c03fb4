import { callCommand, hasUnsaved, isWindowWorking } from '@/bridge'

import { listAccounts, openUser, wasLocked } from '@/features/account/vaults'
import { hasEndedByItself } from '@/features/connecting/lost-tabs'
import { useFileEditorStore } from '@/features/editor/store'
import { isWorkingOnServers } from '@/features/files/server-work'
import { allCopies, unsentCopies } from '@/features/programs/copies'
import { isWorking } from '@/features/records/work'
import { useSessionStore } from '@/features/session/store'
import type { Tab } from '@/features/session/types'
import { getSession } from '@/features/sftp/store'
import { dueUpdate } from '@/features/updates/state'

const delicatePages = /^\/(auth\/|recovery\/|encryption-setup|switching)/

/** The lock doesn't outlast this run of velith: auto-unlock would open the vault again. */
async function wouldUndoLock(): Promise<boolean> {
  if (await openUser()) return false
  const accounts = await listAccounts().catch(() => []) // a device that can't be read must still get its update
  return accounts.some(({ userId, autoUnlocks }) => autoUnlocks && wasLocked(userId))
}

/** After a night, all terminals can have lost their connections. A restart would take their texts without a question. */
const isLostTerminal = (tab: Tab) =>
  tab.type === 'ssh' && tab.status !== 'connected' && !hasEndedByItself(tab)

/**
 * What has to happen before velith can restart without cutting anything off; nothing when it can now. When a person has
 * pressed the button for it (`isPressed`), an open dialog or sign-in is no obstacle: they see it.
 */
export async function findObstacle(isPressed: boolean): Promise<string | undefined> {
  await useSessionStore.getState().initialize()
  const running = await callCommand('update_get_runtime_activity_snapshot')
  const tabs = useSessionStore.getState().getTabs()
  const ownTabs = useSessionStore.getState().getCurrentWindowTabs()
  const files = Object.values(useFileEditorStore.getState().files)

  // Lost terminals can't be connected again while a mandatory update is due, so that one doesn't wait for them.
  if (running.activeSshSessions > 0 || (!dueUpdate() && tabs.some(isLostTerminal)))
    return 'your terminals are closed'
  if (running.activeTunnels > 0) return 'your port forwards are stopped'
  if (running.activeSftpJobs > 0) return 'your transfers are done'
  if (running.activeAgentActions) return 'your AI agents are done'
  if (tabs.some(({ status }) => status === 'connecting')) return 'no tab is connecting'
  if (files.some(({ isDirty, busy }) => isDirty || busy === 'saving')) return 'your files are saved'
  if (isWorking()) return 'your import or backup is done'
  if (unsentCopies().length > 0) return 'what you saved in other programs is on the server'
  // Their copies would be deleted, and what is saved there afterwards would reach no server. A program that had a window
  // open already doesn't tell when it closes the file, so the text leads to the tab where the person can stop that.
  // Those of a lost session go without: all that was saved in them is on the server.
  const idle = allCopies().filter(({ sessionId }) => getSession(sessionId)?.isLost)
  if (running.activeSftpWatchers > idle.length) return 'no file tab has files open in other programs'
  // Only the page of an editor's own window knows whether the editor holds changes.
  if (tabs.some(({ id, type }) => type === 'file-editor' && !ownTabs.some(own => own.id === id)))
    return 'the editors in other windows are closed'
  const others = useSessionStore.getState().getWindows()
  const isSoElsewhere = async (ask: (label: string) => Promise<boolean>) =>
    (await Promise.all(others.map(({ label }) => ask(label)))).includes(true)
  if (await isSoElsewhere(hasUnsaved)) return 'your files in other windows are saved'
  if (isWorkingOnServers() || (await isSoElsewhere(isWindowWorking))) return 'your file tabs are done'
  if (await wouldUndoLock()) return 'your vault is unlocked'
  if (isPressed) return undefined
  if (delicatePages.test(location.pathname)) return 'you are signed in'
  if (document.querySelector('[role=dialog], [role=alertdialog]')) return 'no dialog is open'
}
