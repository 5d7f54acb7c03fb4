// A drag that leaves its window. From there on the back end follows the pointer, and "drag-end" ends it.
import type { PointerEvent as PressEvent } from 'react'

import { callCommand } from '@/bridge'
import { reportFailure } from '@/ui/notices'

import { useSettingsStore } from '../settings/settings-store'
import { canLeave, keepKeysFromNeighbour, windowBackground, windowTypeFor } from './moving'
import { idOf, type Dragged } from './pane-tree'
import { useSessionStore } from './store'
import { activateTab, leaveForNeighbour } from './tab-actions'

const sessions = () => useSessionStore.getState()
const ignore = () => {}

/** Where the first tab of a detached window lies. */
const firstTab = { x: 48, y: 8, width: 180, height: 32 }
const sizeFromMaximised = { windowWidth: 1000, windowHeight: 700 }

/**
 * The pointer can't leave a window that reaches to the edge of the screen. So below the tab strip, the outermost pixels
 * of the window count as outside.
 */
export function isOutside({ clientX: x, clientY: y }: PointerEvent): boolean {
  const isBelowStrip = y > firstTab.y * 2 + firstTab.height
  const rim = isBelowStrip ? 1 : 0
  return x < rim || y < 0 || x >= innerWidth - rim || y >= innerHeight - rim
}

export const isOnlyTab = (dragged: Dragged) =>
  'tab' in dragged && sessions().getCurrentWindowTabs().length === 1

/** Tells the back end of a drag, and remembers for it where the tab or the pane's header was pressed. */
export class DragOut {
  readonly #grab: { x: number; y: number }
  readonly #press: { x: number; y: number }
  #started: Promise<unknown> = Promise.resolve()

  constructor(
    private readonly dragged: Dragged,
    { clientX: x, clientY: y, currentTarget }: PressEvent,
  ) {
    const { left, top } = currentTarget.getBoundingClientRect()
    this.#press = { x, y }
    // A pane's header is wider than the tab that it becomes.
    this.#grab = { x: Math.min(x - left, firstTab.width - 30), y: Math.min(y - top, firstTab.height - 1) }
  }

  /** Called when the press is more than a click. The only tab of a window takes the whole window along. */
  start({ screenX, screenY }: PointerEvent) {
    const singleTabWindow = isOnlyTab(this.dragged)
    if (!canLeave(this.dragged)) {
      if (singleTabWindow) callCommand('plugin:window|start_dragging').catch(ignore)
      return
    }
    this.#started = callCommand('drag_start', {
      ...this.#common(),
      cursorX: screenX,
      cursorY: screenY,
      singleTabWindow,
      tabOffsetX: this.#press.x,
      tabOffsetY: this.#press.y,
    }).catch(failure => console.warn('[Session] Drag not started:', failure))
  }

  detach(pointer: PointerEvent, wasActive: boolean) {
    const moves = this.#detach(pointer)
    keepKeysFromNeighbour(moves)
    moves.catch(failure => {
      if (wasActive && sessions().getTab(idOf(this.dragged))) activateTab(idOf(this.dragged))
      reportFailure('Could not move the tab')(failure)
    })
  }

  async #detach({ screenX, screenY }: PointerEvent) {
    const common = this.#common()
    const [isMaximised] = await Promise.all([callCommand('plugin:window|is_maximized'), this.#started])
    // Only the tabs of a strip can be detached.
    if (!('tab' in this.dragged)) await sessions().movePaneToTab(common.tabId, common.fromWindowId)
    leaveForNeighbour([common.tabId], 'tab' in this.dragged ? 'next' : 'previous')
    await sessions().detachTab({
      ...common,
      screenX,
      screenY,
      tabOffsetX: firstTab.x + this.#grab.x,
      tabOffsetY: firstTab.y + this.#grab.y,
      ...(isMaximised ? sizeFromMaximised : { windowWidth: innerWidth, windowHeight: innerHeight }),
      windowType: windowTypeFor(this.dragged),
      backgroundColor: windowBackground(),
    })
  }

  #common = () => ({
    tabId: idOf(this.dragged),
    fromWindowId: sessions().currentWindowId,
    allowMixedTabs: useSettingsStore.getState().allowMixedTabs,
    // The tab's title hangs on the pointer, so the pointer chooses the gap in a strip, wherever the tab was grabbed.
    grabOffsetX: 0,
  })
}

/** Drops the click after a drag: the page hears the release of the button wherever the pointer is, as a click. */
export function swallowClick() {
  const watch = new AbortController()
  const options = { signal: watch.signal, capture: true }
  const swallow = (click: MouseEvent) => {
    if (click.detail === 0) return // by a key
    click.stopPropagation()
    watch.abort()
  }
  addEventListener('click', swallow, options)
  addEventListener('pointerdown', () => watch.abort(), options)
}
