// This window as the target of a tab that is dragged in from another one.
import { callCommand, listenEvent, listenWindowEvent, type Release } from '@/bridge'

import { gapInStrip, placeInPanes, useDrag } from './drag'
import { focusPane } from './focus'
import { titleOf } from './pane-tree'
import type { PanePlacement, Tab } from './types'

interface Pointer {
  windowX: number
  windowY: number
}

/** The tab that is over this window. */
let visitor: Tab | undefined
/** The tab that was dropped on the panes, until "drag-end" tells whether they took it. It then gets the keyboard. */
let droppedId: string | null = null

export async function followArrivingDrags(): Promise<Release> {
  const releases = await Promise.all([
    listenWindowEvent('drag-ghost-enter', ({ payload }) => overStrip((visitor = payload.tabData), payload)),
    listenWindowEvent('drag-ghost-update', ({ payload }) => visitor && overStrip(visitor, payload)),
    listenWindowEvent('drag-pane-enter', ({ payload }) => {
      told = undefined
      tell(null)
      overPanes((visitor = payload.tabData), payload)
    }),
    listenWindowEvent('drag-pane-update', ({ payload }) => visitor && overPanes(visitor, payload)),
    listenWindowEvent('drag-ghost-exit', leave),
    listenWindowEvent('drag-pane-exit', ({ payload }) => {
      droppedId = payload.dropped ? payload.tabId : null
      leave()
    }),
    listenEvent('drag-end', ({ payload }) => {
      if (payload.applied && droppedId) focusPane(droppedId)
      droppedId = null
      leave()
    }),
  ])
  return async () => void (await Promise.all(releases.map(release => release())))
}

function leave() {
  if (visitor) useDrag.setState({ drag: undefined })
  visitor = undefined
}

const ghostOf = (tab: Tab, { windowX: x, windowY: y }: Pointer) => ({
  dragged: { tab },
  title: titleOf(tab),
  x,
  y,
})

function overStrip(tab: Tab, at: Pointer & { insertIndex: number | null }) {
  const place = gapInStrip({ tab }, at.insertIndex ?? Infinity)
  useDrag.setState({ drag: { ...ghostOf(tab, at), place } })
}

/**
 * In the middle of a pane a tab from another window is not taken in, but becomes a window of its own: so one can put a
 * window above this one.
 */
function overPanes(tab: Tab, at: Pointer) {
  const found = placeInPanes({ tab }, at.windowX, at.windowY)
  const place = found?.placement.kind === 'swap' ? undefined : found
  useDrag.setState({ drag: { ...ghostOf(tab, at), place, becomesWindow: !place } })
  tell(place?.placement ?? null)
}

let told: string | undefined
let telling: Promise<unknown> = Promise.resolve()

/** One call at a time: of two, the earlier placement could arrive last. */
function tell(placement: PanePlacement | null) {
  if (told === (told = JSON.stringify(placement))) return
  telling = telling
    .then(() => callCommand('drag_set_pane_placement', { placement }))
    .catch(failure => console.warn('[Session] Placement not reported:', failure))
}
