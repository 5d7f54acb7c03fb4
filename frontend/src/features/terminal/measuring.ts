import type { Terminal } from '@xterm/xterm'

import { coreOf } from './internals'

export const rendererOf = (term: Terminal) => coreOf(term)._renderService._renderer.value!

/**
 * xterm.js rounds the widths by which it spaces the letters. Where the desktop enlarges its texts, a full line then comes
 * out too long, and loses its end.
 */
export function measureExactly(term: Terminal) {
  const renderer = rendererOf(term)
  const cache = renderer._widthCache
  cache._measure = (text, variant) => {
    const element = cache._measureElements[variant]!
    element.textContent = text.repeat(32)
    return element.getBoundingClientRect().width / 32
  }
  renderer.handleCharSizeChanged() // spaces the letters anew
}

/**
 * After a resize xterm.js measures a terminal that was hidden a moment late. If that prints meanwhile, its text moves by
 * the old height, which counts as scrolling by the user: the terminal would stand still until a key is pressed.
 */
export function measureAtOnce(term: Terminal) {
  term.onResize(() => coreOf(term)._renderService._pausedResizeTask.flush())
}

const longestMeasuring = 50
const mostWidths = 50_000

/**
 * Before xterm.js draws a letter for the first time, the web view has to lay it out. A screen of letters that all differ
 * would take many seconds, and a server can send one such screen after the other. Here each frame measures only some of
 * them. The others wait and may stand out of line until all are measured: a screen that were drawn in between would have
 * to be laid out anew for each letter, and would never be done.
 */
export function boundMeasuring(term: Terminal) {
  const cache = rendererOf(term)._widthCache
  const measure = cache._measure
  const waiting = new Map<string, () => void>()
  let spent = 0
  let isBegun = false
  let lacksSome = false
  const endFrame = () => {
    isBegun = false
    spent = 0
    for (const [letter, measureLetter] of waiting) {
      if (spent > longestMeasuring) return
      waiting.delete(letter)
      measureLetter()
    }
    if (lacksSome) term.refresh(0, term.rows - 1)
    lacksSome = false
  }
  cache._measure = (text, variant) => {
    if (text.length === 1 && text <= '\xff') return measure.call(cache, text, variant)
    if (!isBegun) requestAnimationFrame(endFrame)
    isBegun = true
    if (spent > longestMeasuring) {
      lacksSome = true
      if (waiting.size > term.cols * term.rows) waiting.clear() // most have scrolled away
      waiting.set(text + variant, () => cache.get(text, variant & 1, variant & 2))
      return NaN // xterm.js keeps only widths above 0, and gives this letter the usual spacing
    }
    if (cache._holey.size > mostWidths) cache.clear()
    const start = performance.now()
    const width = measure.call(cache, text, variant)
    spent += performance.now() - start
    return width
  }
}
