import type { Settings } from '@/features/settings/settings'

type Scrolling = Settings['scrolling']
type Axis = 'x' | 'y'
type Place = Record<Axis, number>

const speeds: Record<Scrolling['speed'], number> = {
  'very-slow': 0.25,
  slow: 0.5,
  normal: 1,
  fast: 2,
  'very-fast': 3,
}

/** The share of the remaining way that is scrolled in a sixtieth of a second. */
const smoothings: Record<Scrolling['smoothing'], number> = { off: 0, short: 0.2, medium: 0.092, long: 0.06 }

const lineHeight = 40
const altFactor = 5
const edge = 0.5
const outsideChange = 1.5

interface Scroll {
  to: Place
  at: Place
  written: Place
  lerp: number
  time: number
}

/** Scrolls by the wheel at the speed and smoothness of the settings. The returned function stops that. */
export function smoothWheel(window: Window, getScrolling: () => Scrolling, isMacOS: boolean): () => void {
  const scrolls = new Map<Element, Scroll>()
  let frame = 0

  function turn(event: WheelEvent) {
    if (event.defaultPrevented || event.ctrlKey || event.metaKey) return
    const { speed, smoothing } = getScrolling()
    const sensitivity = speeds[speed]
    const lerp = matchMedia('(prefers-reduced-motion: reduce)').matches ? 0 : smoothings[smoothing]
    if (sensitivity === 1 && lerp === 0 && !event.altKey) return

    const { x, y } = distanceOf(event, sensitivity)
    const axis = Math.abs(y) >= Math.abs(x) ? 'y' : 'x'
    const amount = axis === 'y' ? y : x
    const element = amount && findTarget(event, axis, amount)
    if (!element) return

    event.preventDefault()
    const now = placeOf(element)
    const scroll = scrolls.get(element)
    const to = { ...(scroll?.to ?? now) }
    to[axis] = Math.min(rangeOf(element, axis), Math.max(0, to[axis] + amount))
    if (lerp === 0) {
      scrolls.delete(element)
      write(element, to)
      return
    }
    if (scroll) Object.assign(scroll, { to, lerp })
    else scrolls.set(element, { to, at: { ...now }, written: now, lerp, time: performance.now() })
    frame ||= requestAnimationFrame(step)
  }

  function distanceOf(event: WheelEvent, sensitivity: number): Place {
    const units = [1, lineHeight, innerHeight]
    const factor = (units[event.deltaMode] ?? 1) * sensitivity * (event.altKey ? altFactor : 1)
    const x = event.deltaX * factor
    const y = event.deltaY * factor
    return !isMacOS && event.shiftKey && x === 0 ? { x: y, y: 0 } : { x, y }
  }

  /** The innermost element that can still scroll in the wheel's direction. */
  function findTarget(event: WheelEvent, axis: Axis, amount: number): Element | undefined {
    for (const element of event.composedPath()) {
      if (!(element instanceof Element)) continue
      if (element.closest('.xterm') || element.matches('[data-native-wheel]')) return
      const style = getComputedStyle(element)
      const range = rangeOf(element, axis)
      if (range <= 1 || !scrollsOn(element, axis === 'y' ? style.overflowY : style.overflowX)) continue
      const scroll = scrolls.get(element)
      const at = (scroll?.to ?? placeOf(element))[axis]
      if (scroll || (amount < 0 ? at > edge : at < range - edge)) return element
      const overscroll = axis === 'y' ? style.overscrollBehaviorY : style.overscrollBehaviorX
      if (overscroll === 'contain' || overscroll === 'none') return
    }
  }

  function step(time: number) {
    frame = 0
    for (const [element, scroll] of scrolls) {
      const now = placeOf(element)
      const { at, to, written } = scroll
      const isMoved = (axis: Axis) => Math.abs(now[axis] - written[axis]) > outsideChange
      if (!element.isConnected || isMoved('x') || isMoved('y')) {
        scrolls.delete(element)
        continue
      }
      const share = 1 - Math.exp(-scroll.lerp * 60 * (Math.max(0, time - scroll.time) / 1000))
      scroll.time = time
      for (const axis of ['x', 'y'] as const) at[axis] += (to[axis] - at[axis]) * share
      if (Math.abs(to.x - at.x) <= edge && Math.abs(to.y - at.y) <= edge) {
        scrolls.delete(element)
        write(element, to)
        continue
      }
      write(element, at)
      scroll.written = { ...at }
    }
    if (scrolls.size > 0) frame ||= requestAnimationFrame(step)
  }

  window.addEventListener('wheel', turn, { passive: false })
  return () => {
    window.removeEventListener('wheel', turn)
    cancelAnimationFrame(frame)
    scrolls.clear()
  }
}

const placeOf = (element: Element): Place => ({ x: element.scrollLeft, y: element.scrollTop })

const rangeOf = (element: Element, axis: Axis) =>
  axis === 'y' ? element.scrollHeight - element.clientHeight : element.scrollWidth - element.clientWidth

const scrollsOn = (element: Element, overflow: string) =>
  element === document.documentElement
    ? !['hidden', 'clip'].includes(overflow)
    : ['auto', 'scroll', 'overlay'].includes(overflow)

function write(element: Element, { x, y }: Place) {
  element.scrollLeft = x
  element.scrollTop = y
}
