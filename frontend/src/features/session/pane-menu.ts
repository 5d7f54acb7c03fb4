import { Columns2, Radio, Rows2, SquareArrowUp } from 'lucide-react'

import type { MenuEntries } from '@/ui/menu'

import { keysFor } from '../settings/shortcut-store'
import { moveEntries } from './move-menu'
import { asMoved } from './moving'
import { useSessionStore } from './store'
import { canBePane, makeTab, splitPane, toggleBroadcast } from './tab-actions'
import type { Tab } from './types'

/** What can be done with a pane, in whichever menu it is asked for. */
export const paneEntries = (pane: Tab): MenuEntries => [
  ...layoutEntries(pane),
  'line',
  ...moveEntries(asMoved(pane), true),
]

/** The entries that change nothing but the pane's own tab. */
export function layoutEntries(pane: Tab): MenuEntries {
  const layout = useSessionStore.getState().getPaneRoot(pane.id)?.panes
  if (!canBePane(pane)) return []
  return [
    {
      label: 'Split right',
      icon: Columns2,
      shortcut: keysFor('splitRight'),
      onSelect: () => splitPane(pane, 'row'),
    },
    {
      label: 'Split down',
      icon: Rows2,
      shortcut: keysFor('splitDown'),
      onSelect: () => splitPane(pane, 'column'),
    },
    layout && { label: 'Make this pane a tab', icon: SquareArrowUp, onSelect: () => makeTab(pane.id) },
    layout && {
      label: layout.broadcast ? 'Stop the broadcast' : 'Broadcast input to all panes',
      icon: Radio,
      shortcut: keysFor('broadcast'),
      onSelect: () => toggleBroadcast(pane),
    },
  ]
}
