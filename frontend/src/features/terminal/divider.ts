import type { IBuffer, Terminal } from '@xterm/xterm'

/** Ends what a program can have left on when its session was lost: the second screen, mouse reports, other colours. */
const reset =
  '\x18\x1b[?1049l\x1b[!p\x1b[?1000;1002;1003;1006;1016l\x1b]104\x07\x1b]110\x07\x1b]111\x07\x1b]112\x07'
const rule = '─'.repeat(8)

/**
 * What a terminal prints between a session that has ended and the one that continues it. The text of a program that
 * had the whole screen is kept above the divider.
 */
export function dividerOf({ buffer: { active, normal }, rows }: Terminal): string {
  const left = active.type === 'alternate' ? linesOf(active, rows) : []
  const end = Math.max(1, linesOf(normal, rows).length)
  return [`${reset}\x1b[${end};1H`, ...left, `\x1b[2m${rule} Reconnected ${rule}\x1b[m`, ''].join('\r\n')
}

/** The lines of the screen, without the empty ones at its bottom. */
function linesOf(buffer: IBuffer, rows: number): string[] {
  const lines = Array.from(
    { length: rows },
    (_, row) => buffer.getLine(buffer.baseY + row)?.translateToString(true) ?? '',
  )
  return lines.slice(0, lines.findLastIndex(Boolean) + 1)
}
