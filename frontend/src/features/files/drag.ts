import type { PointerEvent as ReactPointerEvent } from 'react'
import { create } from 'zustand'

import { listenWindowEvent, useSubscription } from '@/bridge'
import { reportFailure } from '@/ui/notices'

import { canMove, entriesAt, move, wayBetween } from './actions'
import { stayingChoice, writableFolder, type Browser } from './browser'
import { send } from './sending'
import { thisComputer, type Entry } from './side'

export interface DropTarget {
  browser: Browser
  /** None while another folder is on its way to the pane: what is dropped then is meant for that. */
  folder?: string
}

interface Drag {
  source: Browser
  entries: readonly Entry[]
  x: number
  y: number
}

/** `drag` is what is being dragged from a pane. `target` is where a drop would land now, also one from the desktop. */
export const useDrag = create<{ drag?: Drag; target?: DropTarget }>(() => ({}))

const zones = new WeakMap<Element, Browser>()

/**
 * The attributes of an element that takes drops for a browser: into the folder that it shows, or into the one that
 * something inside names as its `data-drop-folder`.
 */
export const dropZone = (browser: Browser) => ({
  'data-drop-zone': '',
  ref(element: HTMLElement | null) {
    if (element) zones.set(element, browser)
  },
})

/** Where something lands that is dropped on the pane, but not on one of its folders. */
function paneTarget(browser: Browser): DropTarget | undefined {
  const state = browser.getState()
  // What is being opened can be a file, and then this folder stays. An archive counts as one, as nothing can be put there.
  const isFile = () =>
    state.rows.some(({ path, isDir, isLink }) => path === state.wanted && !isDir && !isLink)
  if (state.wanted !== undefined && !isFile()) return { browser }
  const folder = writableFolder(state)
  return folder ? { browser, folder } : undefined
}

function targetAt(element: Element | null): DropTarget | undefined {
  const zone = element?.closest('[data-drop-zone]')
  const browser = zone && zones.get(zone)
  if (!element || !browser) return undefined
  const target = paneTarget(browser)
  const inside = element.closest<HTMLElement>('[data-drop-folder]')?.dataset.dropFolder
  return target?.folder && inside ? { browser, folder: inside } : target
}

function accepts({ source, entries }: Drag, { browser, folder }: DropTarget) {
  const way = wayBetween(source.getState().side, browser.getState().side)
  return way === 'Move' ? folder !== undefined && canMove(entries, folder) : way !== undefined
}

function drop({ source, entries }: Drag, { browser, folder }: DropTarget) {
  const { side } = source.getState()
  if (folder && wayBetween(side, browser.getState().side) === 'Move') void move(source, entries, folder)
  else void send(side, entries, { browser, folder })
}

/** How many pixels the pointer may move in a click: a hand is never quite still. */
const slack = 6

/** From a press on a row to its release: a drag of the chosen rows, or a click when the pointer has stayed. */
export function followPress(press: ReactPointerEvent, source: Browser, onClick: () => void) {
  const start = { x: press.clientX, y: press.clientY }
  // What is dragged is decided now: a slow folder's rows can arrive while the button is down.
  const entries = stayingChoice(source.getState())
  const following = new AbortController()
  let drag: Drag | undefined
  let frame = 0

  const aim = (drag: Drag) => {
    const target = targetAt(document.elementFromPoint(drag.x, drag.y))
    useDrag.setState({ drag, target: target && accepts(drag, target) ? target : undefined })
  }
  const scroll = () => {
    if (drag && scrollNearEdge(drag)) aim(drag)
    frame = requestAnimationFrame(scroll)
  }
  const end = () => {
    following.abort()
    cancelAnimationFrame(frame)
    useDrag.setState({ drag: undefined, target: undefined })
  }

  const moved = ({ clientX: x, clientY: y, buttons }: PointerEvent) => {
    // The button was released where this page didn't hear of it, perhaps over a dialog of the desktop.
    if (buttons === 0) return end()
    // Single members of an archive can't be extracted, so nothing can be dragged out of it.
    if (source.getState().archive) return
    if (!drag && Math.hypot(x - start.x, y - start.y) < slack) return
    drag = { source, entries, x, y }
    frame ||= requestAnimationFrame(scroll)
    aim(drag)
  }
  const released = ({ clientX: x, clientY: y }: PointerEvent) => {
    if (drag) aim({ ...drag, x, y })
    const { target } = useDrag.getState()
    end()
    if (!drag) onClick()
    else if (target) drop(drag, target)
  }
  const pressedKey = (event: KeyboardEvent) => {
    if (!drag) return
    event.stopPropagation()
    if (event.key === 'Escape') end()
  }

  const options = { signal: following.signal, capture: true }
  addEventListener('pointermove', moved, options)
  addEventListener('pointerup', released, options)
  addEventListener('pointercancel', end, options)
  // The pointer would select the texts that it passes.
  addEventListener('selectstart', event => event.preventDefault(), options)
  addEventListener('keydown', pressedKey, options)
}

const edge = 20

/** Scrolls the list under the pointer when that is near its top or bottom. Says whether the list has moved. */
function scrollNearEdge({ x, y }: Drag): boolean {
  const list = document.elementFromPoint(x, y)?.closest('[data-file-scroller]')
  if (!list) return false
  const { top, bottom } = list.getBoundingClientRect()
  const before = list.scrollTop
  const depth = Math.min(0, y - top - edge) + Math.max(0, y - bottom + edge)
  if (depth !== 0) list.scrollTop += depth / 2
  return list.scrollTop !== before
}

/** What the desktop drops anywhere on the element is uploaded; onto a folder of the server, into that folder. */
export function useDesktopDrops(area: React.RefObject<HTMLElement | null>, server: Browser | undefined) {
  const targetOf = ({ x, y }: { x: number; y: number }): DropTarget | undefined => {
    // The desktop counts the screen's pixels, and the page its own.
    const element = document.elementFromPoint(x / devicePixelRatio, y / devicePixelRatio)
    if (!server || !area.current?.contains(element)) return undefined
    const target = targetAt(element)
    return target?.browser === server ? target : paneTarget(server)
  }
  const show = (target?: DropTarget) => {
    if (target || useDrag.getState().target?.browser === server) useDrag.setState({ target })
  }

  useSubscription(
    () => listenWindowEvent('window-drag-over', ({ payload }) => show(targetOf(payload.position))),
    [server],
  )
  useSubscription(() => listenWindowEvent('window-drag-leave', () => show()), [server])
  useSubscription(
    () =>
      listenWindowEvent('window-drag-drop', ({ payload: { paths, position } }) => {
        show()
        const target = targetOf(position)
        if (target) send(thisComputer, entriesAt(paths), target).catch(reportFailure('Could not upload'))
      }),
    [server],
  )
}
