import type { PointerEvent as PressEvent } from 'react'
import { create } from 'zustand'

import { reportFailure } from '@/ui/notices'

import { placementAt } from './drop-places'
import { focusedPaneOf, focusPane } from './focus'
import { layoutRects } from './pane-geometry'
import { rootOf, type Dragged } from './pane-tree'
import { useSessionStore } from './store'
import { activateTab, canBePane, makeTab } from './tab-actions'
import type { PanePlacement } from './types'

type DropPlace =
  /** `index` counts the tabs that stay where they are; `x` is the gap between two of them. */
  { on: 'strip'; index: number; x: number } | { on: 'panes'; placement: PanePlacement }

interface Drag {
  dragged: Dragged
  title: string
  x: number
  y: number
  /** Nothing: what is dropped here goes back to its place. */
  place: DropPlace | undefined
}

export const useDrag = create<{ drag?: Drag }>(() => ({}))

export const idOf = (dragged: Dragged) => ('tab' in dragged ? dragged.tab.id : dragged.paneTabId)

const sessions = () => useSessionStore.getState()

/** A hand that clicks moves a little too. */
const leastDistance = 6

/** Follows the pointer from a press on a tab or a pane's header. Escape gives up. */
export function watchDrag(press: PressEvent, dragged: Dragged, title: string) {
  if (press.button !== 0) return
  const watch = new AbortController()
  const options = { signal: watch.signal, capture: true }
  const wasActive = sessions().getActiveTab()?.id === idOf(dragged)
  let hasLeft = false

  const move = ({ clientX: x, clientY: y }: PointerEvent) => {
    if (!useDrag.getState().drag && Math.hypot(x - press.clientX, y - press.clientY) < leastDistance) return
    const inStrip = placeInStrip(dragged, x, y)
    if (!inStrip && wasActive && !hasLeft) hasLeft = showNeighbour(dragged)
    useDrag.setState({ drag: { dragged, title, x, y, place: inStrip ?? placeInPanes(dragged, x, y) } })
  }
  const end = (place?: DropPlace) => {
    watch.abort()
    useDrag.setState({ drag: undefined })
    if (place) drop(dragged, place)
    if (hasLeft && place?.on !== 'panes') activateTab(idOf(dragged))
  }
  const escape = (event: KeyboardEvent) => {
    if (event.key !== 'Escape' || !useDrag.getState().drag) return
    event.stopPropagation()
    end()
  }
  addEventListener('pointermove', move, options)
  addEventListener('pointerup', () => end(useDrag.getState().drag?.place), options)
  addEventListener('pointercancel', () => end(), options)
  addEventListener('keydown', escape, options)
}

/** A tab can't dock in itself: when the active one is pulled out of the strip, the one beside it shows. */
function showNeighbour(dragged: Dragged): boolean {
  if (!('tab' in dragged) || !canBePane(dragged.tab)) return false
  const tabs = sessions().getCurrentWindowTabs().filter(canBePane)
  const at = tabs.findIndex(({ id }) => id === dragged.tab.id)
  const neighbour = tabs[at - 1] ?? tabs[at + 1]
  if (neighbour) activateTab(neighbour.id)
  return neighbour !== undefined
}

function placeInStrip(dragged: Dragged, x: number, y: number): DropPlace | undefined {
  const strip = document.querySelector('[data-tab-strip]')
  if (!strip || y < 0 || y > strip.getBoundingClientRect().bottom) return
  const others = [...strip.querySelectorAll<HTMLElement>('[data-tab-id]')]
    .filter(tab => !('tab' in dragged) || tab.dataset.tabId !== dragged.tab.id)
    .map(tab => tab.getBoundingClientRect())
  if (others.length === 0) return
  const index = others.filter(({ left, width }) => left + width / 2 < x).length
  return { on: 'strip', index, x: index > 0 ? others[index - 1]!.right + 2 : others[0]!.left - 2 }
}

function placeInPanes(dragged: Dragged, x: number, y: number): DropPlace | undefined {
  const area = document.querySelector('[data-pane-area]')?.getBoundingClientRect()
  const shown = sessions().getActiveTab()
  if (!area || !shown || !canBePane(shown)) return
  if ('tab' in dragged && (dragged.tab.id === shown.id || !canBePane(dragged.tab))) return
  const placement = placementAt(layoutRects(rootOf(shown)).panes, area, { x, y }, idOf(dragged))
  return placement && { on: 'panes', placement }
}

function drop(dragged: Dragged, place: DropPlace) {
  const id = idOf(dragged)
  if (place.on === 'panes') {
    const pane = 'tab' in dragged ? focusedPaneOf(dragged.tab) : id
    void sessions()
      .placePane(id, place.placement)
      .then(() => focusPane(pane), reportFailure('Could not place the pane'))
  } else if ('tab' in dragged) {
    void sessions().reorderTab(id, place.index).catch(reportFailure('Could not move the tab'))
  } else {
    makeTab(id, place.index)
  }
}
