import { afterEach, beforeEach, expect, test, vi } from 'vitest'

import type { Settings } from '@/features/settings/settings'

import { smoothWheel } from './wheel-scroller'

let scrolling: Settings['scrolling']
let stop: () => void
beforeEach(() => {
  scrolling = { speed: 'fast', smoothing: 'off' }
  vi.stubGlobal('matchMedia', () => ({ matches: false }))
  stop = smoothWheel(window, () => scrolling, false)
})
afterEach(() => stop())

/** Two areas, one in the other, each 100 px high with 300 px of content, and the inner one's text. */
function put(innerStyle = '') {
  document.body.innerHTML = `<div style="overflow-y: auto"><div style="overflow-x: auto; overflow-y: auto; ${innerStyle}"><p></p></div></div>`
  const [outer, inner] = document.querySelectorAll('div') as unknown as [HTMLElement, HTMLElement]
  for (const area of [outer, inner])
    for (const [name, value] of Object.entries({ Height: 100, Width: 100 })) {
      Object.defineProperty(area, `client${name}`, { value })
      Object.defineProperty(area, `scroll${name}`, { value: 300 })
    }
  return { outer, inner, text: inner.firstElementChild! }
}

function turn(target: Element, init: WheelEventInit) {
  const event = new WheelEvent('wheel', { bubbles: true, cancelable: true, composed: true, ...init })
  Object.assign(event, init) // this document's wheel events know no modifiers
  target.dispatchEvent(event)
  return event.defaultPrevented
}

test('a list at its end leaves the wheel to the area around it, unless it keeps it', () => {
  const { outer, inner, text } = put()
  expect(turn(text, { deltaY: 90 })).toBe(true)
  expect([inner.scrollTop, outer.scrollTop]).toEqual([180, 0])
  turn(text, { deltaY: 90 })
  expect([inner.scrollTop, outer.scrollTop]).toEqual([200, 0])
  turn(text, { deltaY: 10 })
  expect([inner.scrollTop, outer.scrollTop]).toEqual([200, 20])

  const closed = put('overscroll-behavior-y: contain')
  closed.inner.scrollTop = 200
  expect(turn(closed.text, { deltaY: 10 })).toBe(false)
  expect(closed.outer.scrollTop).toBe(0)
})

test.each<[string, WheelEventInit, [left: number, top: number]]>([
  ['lines are 40 px', { deltaY: 1, deltaMode: 1 }, [0, 80]],
  ['Alt goes five times as far', { deltaY: 10, altKey: true }, [0, 100]],
  ['Shift goes sideways', { deltaY: 10, shiftKey: true }, [20, 0]],
  ['the longer way wins', { deltaX: 10, deltaY: 9 }, [20, 0]],
])('%s', (_, init, place) => {
  const { inner, text } = put()
  turn(text, init)
  expect([inner.scrollLeft, inner.scrollTop]).toEqual(place)
})

test('the web view scrolls by itself where nothing was changed, and a terminal always', () => {
  const { outer, inner, text } = put()
  expect(turn(text, { deltaY: 10, ctrlKey: true })).toBe(false)
  inner.className = 'xterm'
  expect(turn(text, { deltaY: 10 })).toBe(false)
  inner.className = ''
  outer.className = 'xterm'
  expect(turn(text, { deltaY: 10 })).toBe(false)
  outer.className = ''
  scrolling = { speed: 'normal', smoothing: 'off' }
  expect(turn(text, { deltaY: 10 })).toBe(false)
  expect(turn(text, { deltaY: 10, altKey: true })).toBe(true)
})
