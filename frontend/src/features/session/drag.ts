import type { PointerEvent as PressEvent } from 'react'
import { create } from 'zustand'

import { reportFailure } from '@/ui/notices'

import { DragOut, isOnlyTab, isOutside, swallowClick } from './drag-out'
import { placementAt } from './drop-places'
import { focusedPaneOf, focusPane } from './focus'
import { canLeave } from './moving'
import { layoutRects } from './pane-geometry'
import { idOf, rootOf, type Dragged } from './pane-tree'
import { useSessionStore } from './store'
import { activateTab, canBePane, makeTab } from './tab-actions'
import type { PanePlacement } from './types'

type DropPlace =
  /** `index` counts the tabs that stay where they are; `x` is the gap between two of them. */
  { on: 'strip'; index: number; x: number } | PaneDrop

type PaneDrop = { on: 'panes'; placement: PanePlacement }

interface Drag {
  dragged: Dragged
  title: string
  x: number
  y: number
  /** Undefined where a drop would only put the tab or pane back to its place. */
  place: DropPlace | undefined
  /** A tab from another window has no place to go back to, so without a `place` it becomes a window. */
  becomesWindow?: boolean
}

export const useDrag = create<{ drag?: Drag }>(() => ({}))

const sessions = () => useSessionStore.getState()

/** So many pixels make a press a drag: a hand that clicks moves a little too. */
const leastDistance = 6

/** Follows the pointer from a press on a tab or a pane's header. Escape gives up. */
export function watchDrag(press: PressEvent, dragged: Dragged, title: string) {
  if (press.button !== 0) return
  const watch = new AbortController()
  const options = { signal: watch.signal, capture: true }
  const wasActive = sessions().getActiveTab()?.id === idOf(dragged)
  let hasLeft = false
  const out = new DragOut(dragged, press)

  const move = (pointer: PointerEvent) => {
    const { clientX: x, clientY: y } = pointer
    if (!useDrag.getState().drag) {
      if (Math.hypot(x - press.clientX, y - press.clientY) < leastDistance) return
      out.start(pointer)
      if (isOnlyTab(dragged)) return letGo()
    }
    if (isOutside(pointer) && canLeave(dragged)) {
      out.detach(pointer, wasActive)
      return letGo()
    }
    const inStrip = placeInStrip(dragged, x, y)
    if (!inStrip && wasActive && !hasLeft) hasLeft = showNeighbour(dragged)
    useDrag.setState({ drag: { dragged, title, x, y, place: inStrip ?? placeInPanes(dragged, x, y) } })
  }
  const stop = () => {
    watch.abort()
    useDrag.setState({ drag: undefined })
  }
  const letGo = () => {
    stop()
    swallowClick()
  }
  const end = (place?: DropPlace) => {
    stop()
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
  // The pointer would select the texts that it passes.
  addEventListener('selectstart', event => event.preventDefault(), options)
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

const stripElement = () => document.querySelector('[data-tab-strip]')

/** The places of the strip's tabs that stay where they are. */
const othersInStrip = (dragged: Dragged) =>
  [...(stripElement()?.querySelectorAll<HTMLElement>('[data-tab-id]') ?? [])]
    .filter(tab => !('tab' in dragged) || tab.dataset.tabId !== dragged.tab.id)
    .map(tab => tab.getBoundingClientRect())

function placeInStrip(dragged: Dragged, x: number, y: number): DropPlace | undefined {
  const others = othersInStrip(dragged)
  if (others.length === 0 || y < 0 || y > stripElement()!.getBoundingClientRect().bottom) return
  return gapInStrip(dragged, others.filter(({ left, width }) => left + width / 2 < x).length)
}

/** An index past the end is the end. */
export function gapInStrip(dragged: Dragged, index: number): DropPlace {
  const before = othersInStrip(dragged).slice(0, index).at(-1)
  const start = othersInStrip(dragged)[0]?.left ?? stripElement()?.getBoundingClientRect().left ?? 0
  return { on: 'strip', index, x: before ? before.right + 2 : start - 2 }
}

export function placeInPanes(dragged: Dragged, x: number, y: number): PaneDrop | undefined {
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
