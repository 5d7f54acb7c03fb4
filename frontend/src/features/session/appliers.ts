import type {
  ActiveTabChanged,
  PanesChanged,
  TabClosed,
  TabCreated,
  TabMoved,
  TabReordered,
  TabUpdated,
  WindowClosed,
  WindowCreated,
  WindowTypeSet,
} from '@/bridge/commands.gen'

import { paneTabIds } from './pane-tree'
import type { SessionState, SessionWindow } from './types'

// What each event of the session model does to a copy of it.

export const windowKey = (windowId: string | null | undefined) => windowId ?? 'main'

function storeWindow(state: SessionState, window: SessionWindow) {
  state.windows[windowKey(window.id)] = window
}

function takeFromStrips(state: SessionState, tabId: string) {
  for (const window of Object.values(state.windows)) {
    if (!window.tabIds.includes(tabId)) continue
    window.tabIds = window.tabIds.filter(id => id !== tabId)
    if (window.activeTabId === tabId) window.activeTabId = window.tabIds[0] ?? null
  }
}

export function applyTabCreated(state: SessionState, { tab, windowId }: TabCreated) {
  state.tabs[tab.id] = tab
  const window = state.windows[windowKey(windowId)]
  if (!window) return
  if (!window.tabIds.includes(tab.id)) window.tabIds.push(tab.id)
  window.activeTabId ??= tab.id
}

export function applyTabClosed(state: SessionState, { tabId }: TabClosed) {
  delete state.tabs[tabId]
  takeFromStrips(state, tabId)
}

export function applyTabMoved(state: SessionState, { tabId, toWindowId, index }: TabMoved) {
  takeFromStrips(state, tabId)
  const window = state.windows[windowKey(toWindowId)]
  if (!window) return
  window.tabIds.splice(index ?? window.tabIds.length, 0, tabId)
  window.activeTabId = tabId
}

export function applyTabReordered(state: SessionState, { windowId, tabId, newIndex }: TabReordered) {
  const window = state.windows[windowKey(windowId)]
  if (!window) return
  window.tabIds = window.tabIds.filter(id => id !== tabId)
  window.tabIds.splice(newIndex, 0, tabId)
}

export function applyTabUpdated(state: SessionState, { tab }: TabUpdated) {
  state.tabs[tab.id] = tab
}

export function applyActiveTabChanged(state: SessionState, { windowId, tabId }: ActiveTabChanged) {
  const window = state.windows[windowKey(windowId)]
  if (window) window.activeTabId = tabId
}

export function applyWindowCreated(state: SessionState, { window }: WindowCreated) {
  storeWindow(state, window)
}

export function applyWindowTypeSet(state: SessionState, { window }: WindowTypeSet) {
  storeWindow(state, window)
}

export function applyWindowClosed(state: SessionState, { windowId, tabIds }: WindowClosed) {
  delete state.windows[windowKey(windowId)]
  const kept = new Set(
    Object.values(state.windows).flatMap(window =>
      window.tabIds.flatMap(id => {
        const tab = state.tabs[id]
        return tab ? [id, ...paneTabIds(tab)] : [id]
      }),
    ),
  )
  for (const id of tabIds) if (!kept.has(id)) delete state.tabs[id]
}

export function applyPanesChanged(state: SessionState, { windows, tabs, removedTabIds }: PanesChanged) {
  for (const window of windows) storeWindow(state, window)
  for (const tab of tabs) state.tabs[tab.id] = tab
  for (const id of removedTabIds) delete state.tabs[id]
}

export const appliers = {
  'session-tab-created': applyTabCreated,
  'session-tab-closed': applyTabClosed,
  'session-tab-moved': applyTabMoved,
  'session-tab-reordered': applyTabReordered,
  'session-tab-updated': applyTabUpdated,
  'session-active-tab-changed': applyActiveTabChanged,
  'session-window-created': applyWindowCreated,
  'session-window-type-set': applyWindowTypeSet,
  'session-window-closed': applyWindowClosed,
  'session-panes-changed': applyPanesChanged,
}
