import type { Terminal } from '@xterm/xterm'

/** The parts of xterm.js that this needs and that its public interface hides. */
interface Core {
  _renderService: { _renderer: { value: { _widthCache: WidthCache } } }
}

interface WidthCache {
  _holey: Map<string, number>
  _measure(text: string, variant: number): number
  clear(): void
}

const longestMeasuring = 50
const mostWidths = 50_000

/**
 * Before xterm.js draws a letter for the first time, the web view has to lay it out. A screen of letters that all differ
 * would take many seconds, and a server can send one such screen after the other. Here each frame measures only some of
 * them. The others may stand out of line until a later frame has their turn.
 */
export function boundMeasuring(term: Terminal) {
  const cache = (term as unknown as { _core: Core })._core._renderService._renderer.value._widthCache
  const measure = cache._measure
  let spent = 0
  let isBegun = false
  let lacksSome = false
  const endFrame = () => {
    isBegun = false
    spent = 0
    if (lacksSome) term.refresh(0, term.rows - 1)
    lacksSome = false
  }
  cache._measure = (text, variant) => {
    if (text.length === 1 && text <= '\xff') return measure.call(cache, text, variant)
    if (!isBegun) requestAnimationFrame(endFrame)
    isBegun = true
    if (spent > longestMeasuring) {
      lacksSome = true
      return NaN // xterm.js keeps only widths above 0, and gives this letter the usual spacing
    }
    if (cache._holey.size > mostWidths) cache.clear()
    const start = performance.now()
    const width = measure.call(cache, text, variant)
    spent += performance.now() - start
    return width
  }
}
