import { holdKeys } from '@/bridge'
import { reportFailure } from '@/ui/notices'

import { focusedPaneOf, focusLatestOf, focusPane } from './focus'
import { cycle, paneTabIds } from './pane-tree'
import { useSessionStore } from './store'
import type { Orientation, Tab } from './types'

const sessions = () => useSessionStore.getState()

const blank = { title: 'New tab', type: 'welcome', status: 'connected' } as const

/** What the features that live in tabs do with these. */
interface TabContents {
  /** Ends what the tab holds. Nobody waits for a host that no longer answers. */
  disconnect(tab: Tab): void
  reconnect(tab: Tab): Promise<unknown>
  /** This page is in the middle of something for the tab that no other could finish. */
  isBusyHere(tab: Tab): boolean
  askBeforeLoss(what: string, panes: readonly Tab[], close: () => void): void
  /** Opens a terminal of the host, and types the command once its shell waits for one. */
  runInTerminal(hostId: string, command: string): Promise<unknown>
}

let contents: TabContents

/** Called once at the start: the features that live in tabs import this file, so it can't import them. */
export const setTabContents = (given: TabContents) => void (contents = given)

export const isBusyHere = (tab: Tab) => contents.isBusyHere(tab)

export const reconnectTab = (tab: Tab) => contents.reconnect(tab)

export const runInTerminal = (hostId: string, command: string) => contents.runInTerminal(hostId, command)

export const canBePane = ({ type }: Tab) => ['ssh', 'sftp', 'welcome'].includes(type)

export const activateTab = (tabId: string) =>
  void sessions().setActiveTab(tabId).catch(reportFailure('Could not open the tab'))

export function newTab() {
  const shown = sessions()
    .createTab(blank)
    .then(tab => sessions().setActiveTab(tab.id))
  holdKeys(shown).catch(reportFailure('Could not open a tab'))
}

/** The tabs and panes that are being closed: until they are gone, a second key press must not close them again. */
const closing = new Set<string>()

export const isClosing = (tabId: string) => closing.has(tabId)

let isWindowClosing = false

/** Tabs don't close one by one while their whole window asks whether to close, or closes. */
export const keepTabsOpen = (keep: boolean) => void (isWindowClosing = keep)

/** The file session that a file tab shows, or that an editor saves through. */
export const fileSessionOf = (tab: Tab) => tab.sftpSessionId ?? tab.metadata.fileSessionId

/** Ends the sessions of the panes, each only once, however many of them share it. */
export function disconnect(panes: readonly Tab[]) {
  for (const { id } of panes) closing.add(id)
  const ended = new Set<string>()
  const isEditor = ({ type }: Tab) => Number(type === 'file-editor')
  for (const pane of panes.toSorted((a, b) => isEditor(a) - isEditor(b))) {
    const session = (pane.type === 'ssh' ? pane.sshSessionId : fileSessionOf(pane)) ?? pane.id
    if (pane.status === 'connecting' || !ended.has(session)) contents.disconnect(pane)
    ended.add(session)
  }
}

function endClose(panes: readonly Tab[], closed: Promise<unknown>, failure: string) {
  void closed.catch(reportFailure(failure)).finally(() => panes.forEach(({ id }) => closing.delete(id)))
}

export const panesOf = (tab: Tab) => paneTabIds(tab).flatMap(id => sessions().getTab(id) ?? [])

/** The editors of this window close with their file tab. Those of other windows keep its session open. */
const editorsOf = (panes: readonly Tab[]) =>
  sessions()
    .getCurrentWindowTabs()
    .filter(({ id, metadata: { fileSessionId } }) => {
      const closes = (pane: Tab) => fileSessionId && pane.sftpSessionId === fileSessionId
      return panes.some(closes) && !panes.some(pane => pane.id === id)
    })

/** The name that the strip shows. For a tab with panes that is the focused one's, with the number of panes. */
function captionOf(tab: Tab): string {
  const panes = panesOf(tab)
  const focused = panes.find(({ id }) => id === focusedPaneOf(tab)) ?? tab
  const title = tab.panes?.name ?? focused.title
  return panes.length > 1 ? `${title} with ${panes.length} panes` : title
}

/** Asks first when transfers or unsaved changes would be lost. */
export function askToCloseTabs(tabs: readonly Tab[]) {
  if (isWindowClosing) return
  const panes = tabs.flatMap(panesOf)
  const editors = editorsOf(panes)
  const what = tabs.length === 1 ? captionOf(tabs[0]!) : `${tabs.length} tabs`
  contents.askBeforeLoss(what, [...panes, ...editors], () => closeTabs([...tabs, ...editors]))
}

const closeWhere = (chosen: (index: number) => boolean) =>
  askToCloseTabs(
    sessions()
      .getCurrentWindowTabs()
      .filter((_, index) => chosen(index)),
  )
const positionOf = (tabId: string) => sessions().getCurrentWindow()?.tabIds.indexOf(tabId) ?? -1

export const closeAllTabs = () => closeWhere(() => true)

export function closeOtherTabs(tabId: string) {
  const position = positionOf(tabId)
  closeWhere(index => index !== position)
}

export function closeTabsToRight(tabId: string) {
  const position = positionOf(tabId)
  closeWhere(index => position >= 0 && index > position)
}

export function closeTabsToLeft(tabId: string) {
  const position = positionOf(tabId)
  closeWhere(index => index < position)
}

/** Closes the tabs with everything in their panes, and without a question. */
export function closeTabs(tabs: readonly Tab[]) {
  leaveForNeighbour(tabs.map(({ id }) => id))
  const going = tabs.filter(({ id }) => !closing.has(id))
  disconnect(going.flatMap(panesOf))
  for (const tab of going) endClose(panesOf(tab), sessions().closeTab(tab.id), 'Could not close the tab')
}

/** Activates the neighbour when the active tab goes. By itself the session model would show the first tab. */
export function leaveForNeighbour(going: string[], side: 'next' | 'previous' = 'next') {
  const { tabIds = [], activeTabId } = sessions().getCurrentWindow() ?? {}
  if (!activeTabId || !going.includes(activeTabId)) return
  const stays = (id: string) => !going.includes(id) && !closing.has(id)
  const inOrder = side === 'next' ? tabIds : tabIds.toReversed()
  const neighbour = inOrder.slice(inOrder.indexOf(activeTabId)).find(stays) ?? inOrder.findLast(stays)
  if (neighbour) activateTab(neighbour)
}

export function closePane(pane: Tab) {
  const owner = sessions().getPaneRoot(pane.id)
  if (!owner?.panes) return askToCloseTabs([pane])
  if (isWindowClosing) return
  const editors = editorsOf([pane])
  contents.askBeforeLoss(pane.title, [pane, ...editors], () => {
    closeTabs(editors)
    closePaneOf(owner, pane)
  })
}

function closePaneOf(owner: Tab, pane: Tab) {
  const staying = paneTabIds(owner).filter(id => id !== pane.id && !closing.has(id))
  if (staying.length > 0 && focusedPaneOf(owner) === pane.id) focusLatestOf(owner, staying)
  if (closing.has(pane.id)) return
  disconnect([pane])
  endClose([pane], sessions().closePane(pane.id), 'Could not close the pane')
}

/** Closes the pane that has the keyboard, or the active tab if it has no other panes. */
export function closeFocused() {
  const tab = sessions().getActiveTab()
  if (tab) closePane(sessions().getTab(focusedPaneOf(tab)) ?? tab)
}

/** The new pane asks which host to open, and offers the host of the divided pane first. */
export function splitPane(pane: Tab, orientation: Orientation) {
  const shown = sessions()
    .splitPane(pane.id, orientation, { ...blank, hostId: pane.hostId })
    .then(created => focusPane(created.id))
  holdKeys(shown).catch(reportFailure('Could not split the pane'))
}

const includePane = ({ id, sshSessionId }: Tab, isIncluded = true) =>
  sessions().updateTab(id, { metadata: { broadcastSession: isIncluded ? sshSessionId : null } })

/** What is typed next is meant for the panes that this leaves or adds. */
const changeBroadcast = (change: Promise<unknown>) =>
  void holdKeys(change).catch(reportFailure('Could not change the broadcast'))

export const includeInBroadcast = (pane: Tab, isIncluded: boolean) =>
  changeBroadcast(includePane(pane, isIncluded))

export function toggleBroadcast(pane: Tab) {
  const owner = sessions().getPaneRoot(pane.id)
  if (!owner?.panes) return
  const { broadcast } = owner.panes
  const connected = broadcast ? [] : panesOf(owner).filter(({ status }) => status === 'connected')
  const included = Promise.all(connected.map(pane => includePane(pane)))
  changeBroadcast(included.then(() => sessions().setPaneBroadcast(owner.id, !broadcast)))
}

/** Makes a pane a tab of its own. Without an index the new tab stands after the one that the pane came from. */
export function makeTab(paneId: string, index?: number) {
  holdKeys(sessions().movePaneToTab(paneId, sessions().getCurrentWindowId(), index)).catch(
    reportFailure('Could not move the pane'),
  )
}

/** Activates the tab that many steps from the active one in the strip. */
export function stepTab(step: number) {
  const { tabIds = [], activeTabId } = sessions().getCurrentWindow() ?? {}
  const next = cycle(tabIds, activeTabId ?? '', step)
  if (next) activateTab(next)
}

export function goToTab(number: number) {
  const tabId = sessions().getCurrentWindow()?.tabIds[number - 1]
  if (tabId) activateTab(tabId)
}
