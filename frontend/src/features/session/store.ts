import { produce } from 'immer'
import { create } from 'zustand'
import { combine } from 'zustand/middleware'

import { holdKeys, insideShell, listenEvent } from '@/bridge'

import { appliers, windowKey } from './appliers'
import { sessionCommands, type TabDescription } from './commands'
import { paneTabIds } from './pane-tree'
import type { SessionState, Tab, WindowType } from './types'

interface Mirror {
  state: SessionState
  /** The window that this page runs in; null for the main one. */
  currentWindowId: string | null
  /** How many tabs `createTabBehind` is making behind a page. Meanwhile no tab counts as active: the page stays. */
  comingBehindPage: number
}

const empty: Mirror = {
  state: { windows: {}, tabs: {}, version: 0 },
  currentWindowId: null,
  comingBehindPage: 0,
}

/**
 * This window's copy of the session model. Only the back end's events and `syncState` change it. When an operation
 * answers, the copy already has what it changed. Components that ask for several tabs wrap their selector in
 * `useShallow`.
 */
export const useSessionStore = create(
  combine(empty, (set, get) => {
    /** The highest version that was heard of, applied or not. */
    let newest = 0
    let reload: Promise<void> | undefined
    let start: Promise<void> | undefined

    async function load() {
      let state: SessionState
      // An answer can be older than an event that came before it.
      do state = await sessionCommands.getState()
      while (state.version < newest)
      set({ state })
    }

    const syncState = () => (reload ??= load().finally(() => (reload = undefined)))

    /** All events of one change carry its version. */
    function receive<T extends { version?: number }>(
      payload: T,
      apply: (state: SessionState, payload: T) => void,
    ) {
      const held = get().state.version
      const { version = held } = payload
      newest = Math.max(newest, version)
      if (version < held) return
      if (version > held + 1) {
        syncState().catch(failure => console.error('[Session] Could not reload the tabs:', failure))
        return
      }
      set(
        produce((mirror: Mirror) => {
          apply(mirror.state, payload)
          mirror.state.version = version
        }),
      )
    }

    async function subscribe() {
      const subscriptions = Object.entries(appliers).map(([event, apply]) =>
        listenEvent(event as keyof typeof appliers, ({ payload }) => receive(payload, apply as never)),
      )
      await Promise.all(subscriptions)
      await syncState()
    }

    const tabsOf = (ids: string[]) => ids.flatMap(id => get().state.tabs[id] ?? [])
    const getTab = (tabId: string): Tab | undefined => get().state.tabs[tabId]
    const getWindow = (windowId: string | null) => get().state.windows[windowKey(windowId)]
    const getWindowTabs = (windowId: string | null) => tabsOf(getWindow(windowId)?.tabIds ?? [])
    const getCurrentWindow = () => getWindow(get().currentWindowId)

    const { closeTab, moveTab, detachTab, updateTab, createWindow, closeWindow } = sessionCommands
    const { splitPane, closePane, movePaneToTab, placePane, setPaneRatio, setPaneBroadcast, setPaneName } =
      sessionCommands

    return {
      setWindowId: (windowId: string | null) => set({ currentWindowId: windowId }),
      /** Subscribes to the session model, once for each page, however often it is called. */
      initialize: () => (start ??= insideShell() ? subscribe() : Promise.resolve()),
      syncState,

      /** Makes the tab in this window, unless `tab` names another window. */
      createTab: (tab: TabDescription) =>
        sessionCommands.createTab({ ...tab, windowId: tab.windowId ?? get().currentWindowId }),
      /**
       * Makes a tab behind the page that shows. By itself the session model would show the tab, and the keys that are
       * typed next would go to it.
       */
      async createTabBehind(tab: TabDescription): Promise<Tab> {
        const { currentWindowId: windowId, comingBehindPage } = get()
        const step = comingBehindPage > 0 || !getCurrentWindow()?.activeTabId ? 1 : 0
        set({ comingBehindPage: comingBehindPage + step })
        try {
          const created = await sessionCommands.createTab({ ...tab, windowId })
          if (getCurrentWindow()?.activeTabId === created.id)
            await sessionCommands.setActiveTab(windowId, null)
          return created
        } finally {
          set({ comingBehindPage: get().comingBehindPage - step })
        }
      },
      reorderTab: (tabId: string, index: number) =>
        sessionCommands.reorderTab(get().currentWindowId, tabId, index),
      setActiveTab: (tabId: string | null) =>
        holdKeys(sessionCommands.setActiveTab(get().currentWindowId, tabId)),
      setWindowType: (type: WindowType) => sessionCommands.setWindowType(get().currentWindowId, type),
      closeTab,
      moveTab,
      detachTab,
      updateTab,
      createWindow,
      closeWindow,
      splitPane,
      closePane,
      movePaneToTab,
      placePane,
      setPaneRatio,
      setPaneBroadcast,
      setPaneName,

      getWindows: () => Object.values(get().state.windows),
      getTabs: () => Object.values(get().state.tabs),
      getCurrentWindowId: () => get().currentWindowId,
      getCurrentWindow,
      getCurrentWindowTabs: () => getWindowTabs(get().currentWindowId),
      getWindow,
      /** The window whose strip lists the tab. */
      getWindowOf: (tabId: string) =>
        Object.values(get().state.windows).find(({ tabIds }) => tabIds.includes(tabId)),
      getWindowTabs,
      getActiveTab() {
        const tabId = getCurrentWindow()?.activeTabId
        return tabId && get().comingBehindPage === 0 ? getTab(tabId) : undefined
      },
      getTab,
      /** The tabs of the strip, each followed by the other tabs in its panes. */
      getWindowSessionTabs: (windowId: string | null) =>
        getWindowTabs(windowId).flatMap(tab => [tab, ...tabsOf(paneTabIds(tab).filter(id => id !== tab.id))]),
      /** The tab in a strip that shows this one: itself, or the tab of which it is a pane. */
      getPaneRoot(tabId: string): Tab | undefined {
        const { windows, tabs } = get().state
        if (Object.values(windows).some(window => window.tabIds.includes(tabId))) return tabs[tabId]
        return Object.values(tabs).find(tab => tab.panes && paneTabIds(tab).includes(tabId))
      },
      /** "web", or "web (1)" if a tab is called "web" already. With a host only the tabs of that host count. */
      generateUniqueTitle(base: string, hostId?: string) {
        const numbers = Object.values(get().state.tabs).flatMap(tab => {
          const number = /\((\d+)\)$/.exec(tab.title)
          const title = number ? tab.title.slice(0, number.index).trimEnd() : tab.title
          return title === base && (!hostId || tab.hostId === hostId) ? Number(number?.[1] ?? 0) : []
        })
        return numbers.length ? `${base} (${Math.max(...numbers) + 1})` : base
      },
    }
  }),
)
