import type { Terminal } from '@xterm/xterm'

import { coreOf, type Buffer } from './internals'

/**
 * What a terminal has printed stays as it is, whatever happens to its size.
 *
 * When its width changes, xterm.js wraps all lines anew, but leaves the cursor in its column. What a program prints next
 * within the line would then overwrite its text, or stand behind a gap. Here the cursor stays behind the same letter.
 *
 * A shell that waits for a line draws that line anew, and first goes up by the rows that it had. So there the cursor stays
 * as far below the line's start, or the shell would draw over what was printed before.
 */
export function keepCursorInText(term: Terminal) {
  const { buffers } = coreOf(term)
  const resize = buffers.resize
  /** How much of the line stood there before a shell began to wait: the end of a file without a line end, or a prompt. */
  let ahead = 0
  term.parser.registerCsiHandler({ prefix: '?', final: 'h' }, modes => {
    if (modes.includes(2004)) ahead = placeOf(buffers.normal).before
    return false // xterm.js turns the modes on
  })
  buffers.resize = (columns, rows) => {
    const { normal } = buffers // programs that fill the terminal draw all anew
    const { row, before } = placeOf(normal)
    const start = normal.lines.get(row)
    const above = normal.ybase + normal.y - find(normal, row, ahead).row

    resize.call(buffers, columns, rows)
    // A marker wouldn't lead there: xterm.js moves them too far up when lines drop out of the scrollback meanwhile.
    let first = normal.lines.length - 1
    while (first > 0 && normal.lines.get(first) !== start) --first // the start can have dropped out too
    const cursor = find(normal, first, before)
    if (term.modes.bracketedPasteMode) cursor.row = find(normal, first, ahead).row + above
    normal.x = cursor.column > columns ? columns - 1 : cursor.column
    normal.y = Math.max(cursor.row - normal.ybase, 0)
    for (; normal.y >= rows; --normal.y) scroll(normal)
  }
}

/** The row where the cursor's line begins, and how much of the line stands before the cursor. */
function placeOf(buffer: Buffer) {
  let row = buffer.ybase + buffer.y
  let before = buffer.x
  for (; row > 0 && goesOnIn(buffer, row); --row) before += lengthOf(buffer, row - 1)
  return { row, before }
}

/** Where so much of the line that begins in this row has been. */
function find(buffer: Buffer, row: number, before: number) {
  for (; goesOnIn(buffer, row + 1) && before >= lengthOf(buffer, row); ++row) before -= lengthOf(buffer, row)
  return { row, column: before }
}

function scroll(buffer: Buffer) {
  const { length } = buffer.lines
  buffer.lines.push(buffer.getBlankLine(buffer.getNullCell()))
  if (buffer.lines.length === length) return // the scrollback is full, and its first row has dropped out
  if (buffer.ydisp === buffer.ybase) ++buffer.ydisp
  ++buffer.ybase
}

const goesOnIn = ({ lines }: Buffer, row: number) => row < lines.length && lines.get(row)!.isWrapped

/** How many cells of a full row hold text: all, or all but the last where a wide letter had no room. */
function lengthOf({ lines }: Buffer, row: number) {
  const line = lines.get(row)!
  const last = line.length - 1
  const isShort = lines.get(row + 1)!.getWidth(0) === 2 && line.getWidth(last) === 1 && !line.getString(last)
  return isShort ? last : line.length
}
