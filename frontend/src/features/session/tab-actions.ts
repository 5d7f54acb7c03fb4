import { reportFailure } from '@/ui/notices'

import { filesConnector } from '../files/connect'
import { terminalConnector } from '../terminal/connect'
import { askBeforeLoss } from './close-question'
import { focusedPaneOf, focusPane } from './focus'
import { cycle, neighbourOf, paneTabIds, rootOf } from './pane-tree'
import { useSessionStore } from './store'
import type { Orientation, Tab } from './types'

const sessions = () => useSessionStore.getState()

const blank = { title: 'New tab', type: 'welcome', status: 'connected' } as const

/** Ends what the tab holds. Nobody waits for a host that no longer answers. */
function disconnect(tab: Tab) {
  if (tab.type === 'ssh') terminalConnector.disconnect(tab)
  if (tab.type === 'sftp') filesConnector.disconnect(tab)
}

export const canBePane = ({ type }: Tab) => ['ssh', 'sftp', 'welcome'].includes(type)

export const activateTab = (tabId: string) =>
  void sessions().setActiveTab(tabId).catch(reportFailure('Could not open the tab'))

export function newTab() {
  void sessions()
    .createTab(blank)
    .then(tab => activateTab(tab.id))
    .catch(reportFailure('Could not open a tab'))
}

/** The tabs whose close is under way: a second press finds them still there. */
const closing = new Set<string>()

function closeOnce(tabId: string, close: () => Promise<unknown>, failure: string) {
  if (closing.has(tabId)) return
  closing.add(tabId)
  void close()
    .catch(reportFailure(failure))
    .finally(() => closing.delete(tabId))
}

const panesOf = (tab: Tab) => paneTabIds(tab).flatMap(id => sessions().getTab(id) ?? [])

/** They could save nothing without the sessions of these panes, so they close with them. */
const editorsOf = (panes: readonly Tab[]) =>
  sessions()
    .getCurrentWindowTabs()
    .filter(({ id, metadata: { fileSessionId } }) => {
      const closes = (pane: Tab) => fileSessionId && pane.sftpSessionId === fileSessionId
      return panes.some(closes) && !panes.some(pane => pane.id === id)
    })

/** Asks first when transfers or unsaved changes would be lost. */
export function askToCloseTabs(tabs: readonly Tab[]) {
  const panes = tabs.flatMap(panesOf)
  const editors = editorsOf(panes)
  const what = tabs.length === 1 ? tabs[0]!.title : `${tabs.length} tabs`
  askBeforeLoss(what, [...panes, ...editors], () => closeTabs([...tabs, ...editors]))
}

/** With everything in their panes, and without a question. */
export function closeTabs(tabs: readonly Tab[]) {
  leaveForNeighbour(tabs.map(({ id }) => id))
  for (const tab of tabs)
    closeOnce(
      tab.id,
      () => {
        for (const pane of panesOf(tab)) disconnect(pane)
        return sessions().closeTab(tab.id)
      },
      'Could not close the tab',
    )
}

/** Left to itself, the model would show the first tab of the strip. */
function leaveForNeighbour(going: string[]) {
  const { tabIds = [], activeTabId } = sessions().getCurrentWindow() ?? {}
  if (!activeTabId || !going.includes(activeTabId)) return
  const stays = (id: string) => !going.includes(id) && !closing.has(id)
  const neighbour = tabIds.slice(tabIds.indexOf(activeTabId)).find(stays) ?? tabIds.findLast(stays)
  if (neighbour) activateTab(neighbour)
}

export function closePane(pane: Tab) {
  const owner = sessions().getPaneRoot(pane.id)
  if (!owner?.panes) return askToCloseTabs([pane])
  const editors = editorsOf([pane])
  askBeforeLoss(pane.title, [pane, ...editors], () => {
    closeTabs(editors)
    closePaneOf(owner, pane)
  })
}

function closePaneOf(owner: Tab, pane: Tab) {
  const neighbour = neighbourOf(rootOf(owner), pane.id)
  if (neighbour && focusedPaneOf(owner) === pane.id) focusPane(neighbour)
  closeOnce(
    pane.id,
    () => {
      disconnect(pane)
      return sessions().closePane(pane.id)
    },
    'Could not close the pane',
  )
}

/** The pane that has the keyboard, or the active tab when it has no others. */
export function closeFocused() {
  const tab = sessions().getActiveTab()
  if (tab) closePane(sessions().getTab(focusedPaneOf(tab)) ?? tab)
}

/** The new pane asks for its host, and offers that of the divided one first. */
export function splitPane(pane: Tab, orientation: Orientation) {
  void sessions()
    .splitPane(pane.id, orientation, { ...blank, hostId: pane.hostId })
    .then(created => focusPane(created.id))
    .catch(reportFailure('Could not split the pane'))
}

export function toggleBroadcast(pane: Tab) {
  const owner = sessions().getPaneRoot(pane.id)
  if (!owner?.panes) return
  void sessions()
    .setPaneBroadcast(owner.id, !owner.panes.broadcast)
    .catch(reportFailure('Could not change the broadcast'))
}

/** Without an index it stands behind the tab that it came from. */
export function makeTab(paneId: string, index?: number) {
  void sessions()
    .movePaneToTab(paneId, sessions().getCurrentWindowId(), index)
    .catch(reportFailure('Could not move the pane'))
}

/** The tab that many steps away in the strip. */
export function stepTab(step: number) {
  const { tabIds = [], activeTabId } = sessions().getCurrentWindow() ?? {}
  const next = cycle(tabIds, activeTabId ?? '', step)
  if (next) activateTab(next)
}

export function goToTab(number: number) {
  const tabId = sessions().getCurrentWindow()?.tabIds[number - 1]
  if (tabId) activateTab(tabId)
}
