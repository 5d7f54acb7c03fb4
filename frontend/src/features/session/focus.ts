import { useEffect, type DependencyList } from 'react'
import { create } from 'zustand'

import { callCommand } from '@/bridge'
import { focusPage, isFocusLost, isInMenu } from '@/ui/focus'

import { paneTabIds } from './pane-tree'
import { useSessionStore } from './store'
import type { Tab } from './types'

/** The panes that have had the keyboard, the latest first. Not by tab: panes move from one to another. */
const useFocusOrder = create<{ order: string[] }>(() => ({ order: [] }))

export function focusPane(paneId: string) {
  const { order } = useFocusOrder.getState()
  if (order[0] === paneId) return
  const { getTab } = useSessionStore.getState()
  useFocusOrder.setState({ order: [paneId, ...order.filter(id => id !== paneId && getTab(id))] })
}

/** A page that was loaded again has no order yet: there the tab's record knows the pane. */
function latestOf(order: string[], tab: Tab, ids = paneTabIds(tab)): string {
  return [...order, tab.metadata.focusedPane].find(id => id && ids.includes(id)) ?? ids[0]!
}

/** The pane that has the keyboard while its tab is active. */
export const focusedPaneOf = (tab: Tab) => latestOf(useFocusOrder.getState().order, tab)

/** Gives the keyboard to that one of these panes which had it last. */
export const focusLatestOf = (tab: Tab, paneIds: string[]) =>
  focusPane(latestOf(useFocusOrder.getState().order, tab, paneIds))

export const useFocusedPane = (tab: Tab) => useFocusOrder(({ order }) => latestOf(order, tab))

const focusedPane = () => document.querySelector('[data-focused-pane]')

/**
 * Moves the focus from the pane area into the focused pane: to its element with `data-pane-focus`, of several to the one
 * that is marked as the latest, else to its list or its first field.
 */
export function passFocusOn() {
  const wanted = ['[data-pane-focus=latest]', '[data-pane-focus]', '[role=listbox]', 'input']
  const found = wanted.map(selector => focusedPane()?.querySelector<HTMLElement>(selector))
  found.find(Boolean)?.focus()
}

/** What was typed while a pane moved to this window goes to the pane, once that has the keyboard. */
export async function takeKeysFor(paneId: string) {
  // If the window itself gets the focus only later, no event tells when the pane has it: so this looks again and again.
  // Some panes never get it, as they have no use for keys.
  for (let tries = 0; tries < 100; ++tries) {
    const pane = document.querySelector(`[data-focused-pane="${paneId}"]`)
    if (pane?.contains(document.activeElement)) break
    await new Promise(resolve => setTimeout(resolve, 20))
  }
  await callCommand('take_keys_for_tab')
}

/** Gives a pane the keyboard back when one of `shown` changes: the element that had it may be gone then. */
export function useKeepsFocus(isFocused: boolean, shown: DependencyList) {
  useEffect(() => {
    if (!isFocused) return
    if (isFocusLost()) focusPage()
    else if (document.activeElement?.matches('[data-pane-area]')) passFocusOn()
  }, shown)
}

/** Gives a pane the keyboard when it becomes the focused one, and again after a click on what takes no keys. */
export function usePaneFocus(tab: Tab, paneId: string) {
  useEffect(() => {
    if (!isInMenu() && !focusedPane()?.contains(document.activeElement)) focusPage()
  }, [paneId])

  const isNoted = !tab.panes || tab.metadata.focusedPane === paneId
  useEffect(() => {
    const { updateTab } = useSessionStore.getState()
    if (!isNoted) updateTab(tab.id, { metadata: { focusedPane: paneId } }).catch(() => {})
  }, [tab.id, paneId, isNoted])

  useEffect(() => {
    const recover = () => isFocusLost() && focusPage()
    addEventListener('mouseup', recover)
    return () => removeEventListener('mouseup', recover)
  }, [])
}
