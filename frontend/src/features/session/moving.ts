// Takes tabs and panes to other windows without the pointer.
import { callCommand } from '@/bridge'
import { reportFailure, toast } from '@/ui/notices'
import { readThemeToken, toHexColor } from '@/ui/theme-tokens'

import { useSettingsStore } from '../settings/settings-store'
import { idOf, type Dragged } from './pane-tree'
import { useSessionStore } from './store'
import { isBusyHere, leaveForNeighbour, panesOf } from './tab-actions'
import type { SessionWindow, Tab } from './types'

const sessions = () => useSessionStore.getState()

const panesIn = (moved: Dragged) =>
  'tab' in moved ? panesOf(moved.tab) : [sessions().getTab(moved.paneTabId) ?? []].flat()

/** Whether only the main window can show the tab. */
export const belongsToMainWindow = ({ type }: Tab) => type === 'page' || type === 'settings'

export const canLeave = (moved: Dragged) =>
  !panesIn(moved).some(pane => belongsToMainWindow(pane) || isBusyHere(pane))

export const windowTypeFor = (moved: Dragged) =>
  'tab' in moved && moved.tab.type === 'file-editor' ? 'file-editor' : 'connection'

/** Whether the window may hold the tab: unless the settings let tabs mix, editors have windows of their own. */
export const takes = ({ windowType }: SessionWindow, moved: Dragged) =>
  useSettingsStore.getState().allowMixedTabs || windowType === 'mixed' || windowType === windowTypeFor(moved)

/** What a new window shows until its page has loaded. */
export const windowBackground = () => toHexColor(readThemeToken('--background')) ?? null

/** A main window that was closed is built again. */
export const bringForward = (windowId: string | null) =>
  windowId ? callCommand('focus_detached_window', { windowId }) : callCommand('show_main_window')

export const moveToWindow = (moved: Dragged, windowId: string | null) =>
  tryMove(moved, async () => {
    // In this order the tab never stands in a window that isn't there.
    await bringForward(windowId)
    await put(moved, windowId)
  })

export const moveToNewWindow = (moved: Dragged) =>
  tryMove(moved, () =>
    withNewWindow(windowTypeFor(moved), [moved], windowId =>
      callCommand('create_detached_window', { tabId: windowId, backgroundColor: windowBackground() }),
    ),
  )

/** The session model puts the tabs into the new window before that is built: a page that finds none closes itself. */
export async function withNewWindow(
  type: SessionWindow['windowType'],
  all: readonly Dragged[],
  build: (windowId: string) => Promise<unknown>,
) {
  const home = sessions().currentWindowId
  const strip = sessions().getCurrentWindow()?.tabIds ?? []
  const windowId = await sessions().createWindow(type)
  try {
    for (const moved of all) await put(moved, windowId)
    await build(windowId)
  } catch (failure) {
    // The tabs go back first: closing the new window would close those that are in it.
    for (const { id } of sessions().getWindowTabs(windowId))
      await sessions().moveTab(id, home, strip.includes(id) ? strip.indexOf(id) : undefined)
    await sessions().closeWindow(windowId)
    throw failure
  }
  await bringForward(windowId).catch(() => {}) // it may have been closed already
}

export function put(moved: Dragged, windowId: string | null) {
  if (!('tab' in moved)) return sessions().movePaneToTab(moved.paneTabId, windowId)
  leaveForNeighbour([moved.tab.id])
  return sessions().moveTab(moved.tab.id, windowId)
}

/** The tabs and panes that are being moved: until they are gone, a second key press must not move them again. */
const moving = new Set<string>()

/**
 * When a tab leaves, the one beside it has the keyboard at once, and the tab's new window only a moment later. What is
 * typed in between was meant for the tab, and must not run in another shell: the back end holds it until the page that
 * gets the tab takes it. Only keys that were on their way to this page already are dropped.
 */
export function keepKeysFromNeighbour(move: Promise<unknown>) {
  const watch = new AbortController()
  const end = () => watch.abort()
  callCommand('hold_keys_for_tab').catch(() => {})
  const drop = (key: KeyboardEvent) => {
    key.preventDefault()
    key.stopImmediatePropagation()
  }
  addEventListener('keydown', drop, { signal: watch.signal, capture: true })
  // Keys are dropped until this window gets the focus again: even after it has lost it, earlier keys can still come.
  addEventListener('focus', end, { signal: watch.signal })
  // The desktop can refuse to give the other window the focus. This window then takes keys again after a second.
  move.then(
    () => setTimeout(() => document.hasFocus() && end(), 1000),
    () => {
      end()
      callCommand('take_keys_for_tab').catch(() => {})
    },
  )
}

function tryMove(moved: Dragged, move: () => Promise<unknown>) {
  const id = idOf(moved)
  if (moving.has(id)) return
  if (!canLeave(moved)) return void toast.info("The tab is busy, and can't change windows just now")
  moving.add(id)
  const moves = move()
  keepKeysFromNeighbour(moves)
  void moves.catch(reportFailure('Could not move the tab')).finally(() => moving.delete(id))
}

/** The pane by itself where its tab has others, else the tab. */
export const asMoved = (pane: Tab): Dragged =>
  sessions().getPaneRoot(pane.id)?.panes ? { paneTabId: pane.id } : { tab: pane }

/** Whether the tab or pane can get a window of its own. The only tab of a detached window has one already. */
export const wantsNewWindow = (moved: Dragged) =>
  !('tab' in moved) ||
  (!belongsToMainWindow(moved.tab) &&
    (sessions().currentWindowId === null || sessions().getCurrentWindowTabs().length > 1))
