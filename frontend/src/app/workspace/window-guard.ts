import { callCommand, listenWindowEvent, shell, useSubscription, type Release } from '@/bridge'
import { reportFailure } from '@/ui/notices'

import { useAgents } from '@/features/agents/store'
import { useFileEditorStore } from '@/features/editor/store'
import { fileSessionsEnded } from '@/features/files/connect'
import { copiesOf, savesUnderWay } from '@/features/programs/copies'
import { useIsWorking } from '@/features/records/work'
import { sessionCommands } from '@/features/session/commands'
import { asMoved, canLeave, put, takes } from '@/features/session/moving'
import { useSessionStore } from '@/features/session/store'
import { disconnect } from '@/features/session/tab-actions'
import { cancelUnfinished, unfinishedCount } from '@/features/transfers/store'
import { useTunnels } from '@/features/tunnels/store'
import { handedOver, useHasParkedUnsaved } from '@/features/windows/hand-over'

import { closeAfterQuestion } from './window-closing'

const sessions = () => useSessionStore.getState()

/**
 * When the main window is closed, it asks this page first only while there is something to end. Else it closes at
 * once, even when the page hangs.
 */
export function useWindowGuard() {
  const reasons = [
    useSessionStore(store => store.getWindowTabs(null).length > 0),
    useTunnels(({ running }) => running.some(({ forwards }) => forwards.length > 0)),
    useFileEditorStore(({ files }) => Object.values(files).some(file => file.isDirty)),
    useIsWorking(),
    useHasParkedUnsaved(),
    useAgents(({ state }) => state?.running === true), // what agents do shows in no tab
  ]
  const isNeeded = reasons.includes(true)
  useSubscription(() => {
    if (!isNeeded) return Promise.resolve(async () => {})
    return (listening = listenWindowEvent(
      'window-close-requested',
      () => void closeMainWindow().catch(reportFailure('Could not close the window')),
    ))
  }, [isNeeded])
}

let listening: Promise<Release> | undefined
let closing: Promise<boolean> | undefined

/** Closes the main window. If it is asked to close again meanwhile, both requests get the same outcome. */
const closeMainWindow = () =>
  (closing ??= closeAfterQuestion(async isLast => {
    const saves = savesUnderWay()
    if (isLast) await cancelUnfinished()
    await saves
    if (!isLast) await endTabs()
    await listening?.then(release => release())
    await callCommand('plugin:window|close', { label: shell().label })
    return new Promise(() => {}) // holds the lock until the page is gone: other windows close only after that
  }).finally(() => (closing = undefined)))

/** Nothing of this window goes on unseen: what is under way moves to another one, and the rest ends. */
async function endTabs() {
  const ownPanes = () => sessions().getWindowSessionTabs(null)
  for (const pane of ownPanes()) {
    const { sftpSessionId: id } = pane
    if (!id || (unfinishedCount(id) === 0 && copiesOf(id).length === 0)) continue
    const moved = asMoved(pane)
    const others = sessions()
      .getWindows()
      .filter(window => window.id !== null && window.tabIds.length > 0)
    const other = others.find(window => takes(window, moved)) ?? others[0]
    if (!other || !canLeave(moved)) continue
    await put(moved, other.id)
    await sessionCommands.setActiveTab(other.id, other.activeTabId) // somebody may be typing there
  }
  disconnect(ownPanes())
  await fileSessionsEnded()
  await Promise.all(
    sessions()
      .getWindowTabs(null)
      .map(({ id }) => sessions().closeTab(id)),
  )
  await handedOver()
}
