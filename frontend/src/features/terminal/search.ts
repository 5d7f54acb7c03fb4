import { SearchAddon } from '@xterm/addon-search'
import type { Terminal } from '@xterm/xterm'

import { takingTurns } from '@/bridge'

import { coreOf, engineOf, type SearchPosition } from './internals'

/**
 * The addon searches row by row, and for each one and each match it goes through the whole line that the row belongs to.
 * In a line of thousands of rows, such as a minified file, that would take seconds, or never end. It also counts the
 * cells of each line, which is most of its work, before it looks whether the text is there at all.
 */
export class LineSearch extends SearchAddon {
  private term!: Terminal
  /** What was sought last, also once the find field has closed. */
  lastText = ''

  /** The line that begins in this row, from the addon's cache if it is there. */
  private lineAt(row: number) {
    const cache = engineOf(this)._lineCache
    const known = cache.getLineFromCache(row)
    const line = known ?? cache.translateBufferLineToStringWithWrap(row, true)
    if (!known) cache.setLineInCache(row, line)
    return line
  }

  /**
   * Reading the lines is most of a search's time. This does it beforehand, in steps between which keys get through. It
   * gives up when nobody wants it any more, or when new output has emptied the cache.
   */
  async readLines(isWanted: () => boolean): Promise<void> {
    const cache = engineOf(this)._lineCache
    const { active } = this.term.buffer
    cache.initLinesCache()
    const turn = takingTurns()
    for (let row = 0; row < active.length; ++row) {
      if (cache.getLineFromCache(row) || active.getLine(row)?.isWrapped) continue
      this.lineAt(row)
      const pause = turn()
      if (!pause) continue
      await pause
      if (!isWanted() || !cache.getLineFromCache(row)) return
    }
  }

  override activate(term: Terminal) {
    super.activate(term)
    this.term = term
    const engine = engineOf(this)
    const cache = engine._lineCache
    const findInLine = engine._findInLine
    const offsetOf = engine._bufferColsToStringOffset
    const translate = cache.translateBufferLineToStringWithWrap
    const rowAt = (row: number) => coreOf(term).buffer.lines.get(row)

    let minds = false // whether the case counts
    const cased = (text: string) => (minds ? text : text.toLowerCase())
    cache.translateBufferLineToStringWithWrap = (row, trimsEnd) => {
      const [text, starts] = translate.call(cache, row, trimsEnd)
      return [cased(text), starts]
    }

    let first = 0 // row of the line that was searched last
    const firstRowOf = (row: number) => {
      const rows = cache.getLineFromCache(first)?.[1].length ?? 0
      if (row < first || row >= first + rows) for (first = row; rowAt(first)?.isWrapped;) --first
      return first
    }

    // A search calls this for one row after the other, always with the same position object. So a wrapped row that it
    // comes to from above can be skipped: the whole line was searched with its first row.
    let last: SearchPosition | undefined
    engine._findInLine = (text, from, { caseSensitive = false } = {}, isUpwards = false) => {
      if (minds !== caseSensitive) {
        minds = caseSensitive
        cache._destroyLinesCache()
        cache.initLinesCache()
      }
      // When the start of a line has scrolled out, the addon would look for it in vain, and find nothing in the rest.
      const top = rowAt(0)
      if (top) top.isWrapped = false

      const isSearched = from === last && !isUpwards && from.startCol === 0
      last = from
      if (isSearched && rowAt(from.startRow)?.isWrapped) return undefined
      if (!isUpwards) {
        const row = firstRowOf(from.startRow)
        from.startCol += (from.startRow - row) * term.cols
        from.startRow = row
      }
      if (!rowAt(from.startRow)?.isWrapped && !this.lineAt(from.startRow)[0].includes(cased(text)))
        return undefined
      return findInLine.call(engine, cased(text), from, { caseSensitive: true }, isUpwards)
    }
    engine._bufferColsToStringOffset = (row, columns) => {
      const starts = cache.getLineFromCache(row)?.[1] ?? [0]
      const whole = Math.min(Math.floor(columns / term.cols), starts.length - 1)
      return starts[whole]! + offsetOf.call(engine, row + whole, columns - whole * term.cols)
    }
  }
}
