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
  /** Whether a shell's line has no other text before it, such as the end of a file without a line end. */
  let isAlone = false
  term.parser.registerCsiHandler({ prefix: '?', final: 'h' }, modes => {
    if (modes.includes(2004)) isAlone = term.buffer.active.cursorX === 0
    return false // xterm.js turns the modes on
  })
  buffers.resize = (columns, rows) => {
    const { normal } = buffers // programs that fill the terminal draw all anew
    const cursor = normal.ybase + normal.y
    let row = cursor
    let before = normal.x // how much of the line stands before the cursor
    for (; row > 0 && goesOnIn(normal, row); --row) before += lengthOf(normal, row - 1)
    const start = normal.lines.get(row)
    const above = cursor - row

    resize.call(buffers, columns, rows)
    // A marker wouldn't lead there: xterm.js moves them too far up when lines drop out of the scrollback meanwhile.
    row = normal.lines.length - 1
    while (row > 0 && normal.lines.get(row) !== start) --row // the start can have dropped out too
    const shellsRow = row + above
    for (; goesOnIn(normal, row + 1) && before >= lengthOf(normal, row); ++row)
      before -= lengthOf(normal, row)
    if (term.modes.bracketedPasteMode) row = isAlone ? shellsRow : Math.max(row, shellsRow)
    normal.x = before > columns ? columns - 1 : before
    normal.y = Math.max(row - normal.ybase, 0)
    for (; normal.y >= rows; --normal.y) scroll(normal)
  }
}

function scroll(buffer: Buffer) {
  buffer.lines.push(buffer.getBlankLine(buffer.getNullCell()))
  if (buffer.ydisp === buffer.ybase) ++buffer.ydisp
  ++buffer.ybase
}

const goesOnIn = ({ lines }: Buffer, row: number) => row < lines.length && lines.get(row)!.isWrapped

/** How much of a line its full row has. The last cell stays empty when a wide letter comes next. */
function lengthOf({ lines }: Buffer, row: number) {
  const line = lines.get(row)!
  const last = line.length - 1
  const isShort = lines.get(row + 1)!.getWidth(0) === 2 && line.getWidth(last) === 1 && !line.getString(last)
  return isShort ? last : line.length
}
