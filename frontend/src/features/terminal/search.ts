import { SearchAddon } from '@xterm/addon-search'
import type { Terminal } from '@xterm/xterm'

interface Position {
  startRow: number
  startCol: number
}

interface Engine {
  _findInLine(text: string, from: Position, options?: unknown, isUpwards?: boolean): unknown
  _bufferColsToStringOffset(row: number, columns: number): number
  _lineCache: { getLineFromCache(row: number): [text: string, rowStarts: number[]] | undefined }
}

/**
 * The addon searches row by row, and for each one it goes through the whole line that the row belongs to. In a line of
 * thousands of rows, such as a minified file, that would never end.
 */
export class LineSearch extends SearchAddon {
  override activate(term: Terminal) {
    super.activate(term)
    const engine = (this as unknown as { _engine: Engine })._engine
    const findInLine = engine._findInLine
    const offsetOf = engine._bufferColsToStringOffset

    // A search calls this for one row after the other, always with the same position object. So a wrapped row that it
    // comes to from above can be skipped: the whole line was searched with its first row.
    let last: Position | undefined
    engine._findInLine = (text, from, options, isUpwards) => {
      const isSearched = from === last && !isUpwards && from.startCol === 0
      last = from
      if (isSearched && term.buffer.active.getLine(from.startRow)?.isWrapped) return undefined
      return findInLine.call(engine, text, from, options, isUpwards)
    }
    engine._bufferColsToStringOffset = (row, columns) => {
      const starts = engine._lineCache.getLineFromCache(row)?.[1] ?? [0]
      const whole = Math.min(Math.floor(columns / term.cols), starts.length - 1)
      return starts[whole]! + offsetOf.call(engine, row + whole, columns - whole * term.cols)
    }
  }
}
