import { AppWindow, SquareArrowOutUpRight } from 'lucide-react'

import type { MenuEntries } from '@/ui/menu'

import { keysFor } from '../settings/shortcut-store'
import { belongsToMainWindow, moveToNewWindow, moveToWindow, takes, wantsNewWindow } from './moving'
import { titleOf, type Dragged } from './pane-tree'
import { useSessionStore } from './store'

/**
 * The windows that a tab or pane can go to. With `hasKeys` the menu shows the shortcut, which would move exactly this
 * tab or pane.
 */
export function moveEntries(moved: Dragged, hasKeys: boolean): MenuEntries {
  const { state, currentWindowId: here } = useSessionStore.getState()
  const { windows, tabs } = state
  if ('tab' in moved && belongsToMainWindow(moved.tab)) return []
  const others = Object.values(windows)
    .filter(window => window.id !== here && takes(window, moved))
    .toSorted((a, b) => Number(a.id !== null) - Number(b.id !== null) || a.createdAt - b.createdAt)
  return [
    wantsNewWindow(moved) && {
      label: 'Move to a new window',
      icon: SquareArrowOutUpRight,
      ...(hasKeys && { shortcut: keysFor('newWindow') }),
      onSelect: () => moveToNewWindow(moved),
    },
    ...others.map(({ id, activeTabId }) => {
      const active = tabs[activeTabId ?? '']
      // A detached window without a tab is about to close.
      const label = id === null ? 'Move to the main window' : active && `Move to "${titleOf(active)}"`
      return label ? { label, icon: AppWindow, onSelect: () => moveToWindow(moved, id) } : undefined
    }),
  ]
}
