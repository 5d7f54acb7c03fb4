import { reportFailure } from '@/ui/notices'

import { terminalConnector } from '../terminal/connect'
import { paneTabIds } from './pane-tree'
import { useSessionStore } from './store'
import type { Tab } from './types'

const sessions = () => useSessionStore.getState()

const disconnect = (tab: Tab) => terminalConnector.disconnect(tab)

export function newTab() {
  void sessions()
    .createTab({ title: 'New tab', type: 'welcome', status: 'connected' })
    .then(tab => sessions().setActiveTab(tab.id))
    .catch(reportFailure('Could not open a tab'))
}

/** With everything in their panes. Nobody waits for a host that no longer answers. */
export function closeTabs(tabs: readonly Tab[]) {
  for (const tab of tabs) {
    for (const id of paneTabIds(tab)) {
      const pane = sessions().getTab(id)
      if (pane) disconnect(pane)
    }
    void sessions().closeTab(tab.id).catch(reportFailure('Could not close the tab'))
  }
}

export function closePane(tab: Tab) {
  const root = sessions().getPaneRoot(tab.id)
  if (!root?.panes) return closeTabs([tab])
  disconnect(tab)
  void sessions().closePane(tab.id).catch(reportFailure('Could not close the pane'))
}

/** The tab that many steps away in the strip. */
export function stepTab(step: number) {
  const tabs = sessions().getCurrentWindowTabs()
  const at = tabs.findIndex(({ id }) => id === sessions().getCurrentWindow()?.activeTabId)
  const next = at < 0 ? tabs[0] : tabs.at((at + step) % tabs.length)
  if (next) void sessions().setActiveTab(next.id).catch(reportFailure('Could not open the tab'))
}

export function goToTab(number: number) {
  const tab = sessions().getCurrentWindowTabs()[number - 1]
  if (tab) void sessions().setActiveTab(tab.id).catch(reportFailure('Could not open the tab'))
}
