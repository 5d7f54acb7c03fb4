import type { Terminal } from '@xterm/xterm'

import { coreOf, type Buffer } from './internals'

/**
 * When its width changes, xterm.js wraps all lines anew, but leaves the cursor in its column. What a program prints next
 * within the line would then overwrite its text, or stand behind a gap. Here the cursor stays behind the same letter.
 */
export function keepCursorInText(term: Terminal) {
  const { buffers } = coreOf(term)
  const resize = buffers.resize
  buffers.resize = (columns, rows) => {
    const { normal } = buffers // programs that fill the terminal draw all anew
    let row = normal.ybase + normal.y
    let before = normal.x // how much of the line stands before the cursor
    for (; row > 0 && goesOnIn(normal, row); --row) before += lengthOf(normal, row - 1)
    const start = normal.addMarker(row)

    resize.call(buffers, columns, rows)
    row = Math.max(start.line, 0) // the start can have scrolled out
    start.dispose()
    for (; goesOnIn(normal, row + 1) && before >= lengthOf(normal, row); ++row)
      before -= lengthOf(normal, row)
    normal.x = before > columns ? columns - 1 : before
    normal.y = Math.min(Math.max(row - normal.ybase, 0), rows - 1)
  }
}

const goesOnIn = ({ lines }: Buffer, row: number) => row < lines.length && lines.get(row)!.isWrapped

/** How much of a line its full row has. The last cell stays empty when a wide letter comes next. */
function lengthOf({ lines }: Buffer, row: number) {
  const line = lines.get(row)!
  const last = line.length - 1
  const isShort = lines.get(row + 1)!.getWidth(0) === 2 && line.getWidth(last) === 1 && !line.getString(last)
  return isShort ? last : line.length
}
