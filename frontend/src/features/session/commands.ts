import { callCommand, type Commands } from '@/bridge'

import type {
  Orientation,
  PanePlacement,
  TabMetadata,
  TabStatus,
  TabType,
  TabUpdates,
  WindowType,
} from './types'

const metadataOfNewTabs = [
  'hostname',
  'username',
  'port',
  'errorMessage',
  'remoteHome',
  'currentDirectory',
  'localCurrentDirectory',
  'privilegeMode',
  'elevatedVia',
  'remotePath',
  'fileSessionId',
  'page',
  'destination',
  'knownDestination',
] as const

export interface TabDescription extends Partial<Pick<TabMetadata, (typeof metadataOfNewTabs)[number]>> {
  id?: string
  windowId?: string | null
  title: string
  type?: TabType
  status?: TabStatus
  hostId?: string | null
  sshSessionId?: string | null
  sftpSessionId?: string | null
}

function configOf(tab: TabDescription) {
  return {
    id: tab.id || undefined,
    title: tab.title,
    tabType: tab.type || 'ssh',
    status: tab.status || 'connecting',
    hostId: tab.hostId || null,
    sshSessionId: tab.sshSessionId || null,
    sftpSessionId: tab.sftpSessionId || null,
    metadata: Object.fromEntries(metadataOfNewTabs.map(key => [key, tab[key] || null])),
  }
}

let last: Promise<unknown> = Promise.resolve()

/** Nothing orders two commands that are under way at once, so a change waits for the one before it. */
function inTurn<T>(change: () => Promise<T>): Promise<T> {
  const answer = last.then(change, change)
  last = answer
  return answer
}

const change: typeof callCommand = (command, ...args) => inTurn(() => callCommand(command, ...args))

/** What a window asks of the session model. The main window's id is null. */
export const sessionCommands = {
  createTab: (tab: TabDescription) =>
    change('session_create_tab', { windowId: tab.windowId, config: configOf(tab) }),
  closeTab: (tabId: string) => change('session_close_tab', { tabId }),
  moveTab: (tabId: string, toWindowId: string | null, index?: number) =>
    change('session_move_tab', { tabId, toWindowId, index }),
  /** Moves the tab into a new window, which follows the pointer. */
  detachTab: (input: Commands['drag_detach_tab']['args']['input']) => change('drag_detach_tab', { input }),
  reorderTab: (windowId: string | null, tabId: string, newIndex: number) =>
    change('session_reorder_tab', { windowId, tabId, newIndex }),
  /** Changes only the members that are named, also those of the metadata. */
  updateTab: (tabId: string, { metadata, ...updates }: TabUpdates) =>
    inTurn(async () => {
      if (!metadata) return callCommand('session_update_tab', { tabId, updates })
      const tab = await callCommand('session_get_tab', { tabId })
      const merged = { ...tab?.metadata, ...metadata }
      return callCommand('session_update_tab', { tabId, updates: { ...updates, metadata: merged } })
    }),
  setActiveTab: (windowId: string | null, tabId: string | null) =>
    change('session_set_active_tab', { windowId, tabId }),

  splitPane: (tabId: string, orientation: Orientation, tab: TabDescription, newFirst = false) =>
    change('session_split_pane', { tabId, orientation, newFirst, config: configOf(tab) }),
  closePane: (tabId: string) => change('session_close_pane', { tabId }),
  movePaneToTab: (tabId: string, toWindowId: string | null, index?: number) =>
    change('session_move_pane_to_tab', { tabId, toWindowId, index }),
  placePane: (tabId: string, placement: PanePlacement) => change('session_place_pane', { tabId, placement }),
  setPaneRatio: (tabId: string, splitId: string, ratio: number) =>
    change('session_set_pane_ratio', { tabId, splitId, ratio }),
  setPaneName: (tabId: string, name: string | null) => change('session_set_pane_name', { tabId, name }),
  setPaneBroadcast: (tabId: string, enabled: boolean) =>
    change('session_set_pane_broadcast', { tabId, enabled }),

  createWindow: (windowType: WindowType | null = null) => change('session_create_window', { windowType }),
  closeWindow: (windowId: string) => change('session_close_window', { windowId }),
  setWindowType: (windowId: string | null, windowType: WindowType) =>
    change('session_set_window_type', { windowId, windowType }),

  getState: () => callCommand('session_get_state'),
  getWindow: (windowId: string | null) => callCommand('session_get_window', { windowId }),
  getWindowTabs: (windowId: string | null) => callCommand('session_get_window_tabs', { windowId }),
  getTab: (tabId: string) => callCommand('session_get_tab', { tabId }),
}
