import type { IBuffer, Terminal } from '@xterm/xterm'

import { coreOf } from './internals'

/**
 * Ends what a program can have left on when its session was lost: the second screen, mouse reports, other colours. The
 * cursor then stands where it was, or where it was before the second screen.
 */
const reset =
  '\x18\x1b7\x1b[?1049l\x1b[!p\x1b[?1000;1002;1003;1006;1016l\x1b]104\x07\x1b]110\x07\x1b]111\x07\x1b]112\x07'
const rule = '─'.repeat(8)

/**
 * What a terminal prints between a session that has ended and the one that continues it. The text of a program that
 * had the whole screen is kept above the divider.
 */
export function dividerOf(term: Terminal): string {
  const { active, normal } = term.buffer
  const hasOwnScreen = active.type === 'alternate'
  const left = hasOwnScreen ? linesOf(active, term.rows) : []
  const end = Math.max(1, linesOf(normal, term.rows).length)
  // Counted from the cursor, which stays in its text: when this is drawn, the terminal can have another height.
  const { savedY, ybase } = coreOf(term).buffers.normal
  const down = end - 1 - (hasOwnScreen ? Math.max(0, savedY - ybase) : normal.cursorY)
  const move = (down < 0 ? '\x1b[A' : '\x1b[B').repeat(Math.abs(down))
  return [reset + move, ...left, `\x1b[2m${rule} Reconnected ${rule}\x1b[m`, ''].join('\r\n')
}

/** The lines of the screen, without the empty ones at its bottom. */
function linesOf(buffer: IBuffer, rows: number): string[] {
  const lines = Array.from(
    { length: rows },
    (_, row) => buffer.getLine(buffer.baseY + row)?.translateToString(true) ?? '',
  )
  return lines.slice(0, lines.findLastIndex(Boolean) + 1)
}
