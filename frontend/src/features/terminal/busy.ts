import type { IBuffer, Terminal } from '@xterm/xterm'

import { coreOf } from './internals'
import type { LatestCommand } from './latest-command'

const hasText = (buffer: IBuffer, from: number, end: number) =>
  Array.from({ length: end - from }, (_, i) => buffer.getLine(from + i)).some(line =>
    line?.translateToString(true),
  )

/**
 * Whether somebody edits the text right above the terminal's last line, which nvi keeps empty for its messages. A pager's
 * "(END)" can stand there as well, below a short text, but it is highlighted.
 */
function isAboveMessages({ active }: Terminal['buffer'], rows: number): boolean {
  const before = active.getLine(active.baseY + active.cursorY)?.getCell(active.cursorX - 1)
  return active.cursorY === rows - 2 && before?.isAttributeDefault() !== false
}

/**
 * Whether closing the terminal would cut off a command or an editor. While they wait for a line, shells have the marks
 * around pastes on, and so have most editors; while a command runs they are off. Editors without them show the cursor
 * above other text or above an empty last line, while pagers keep it in their last line, which is further up for a short
 * text, or hide it.
 */
export function isBusy({ term, outputStart }: Pick<LatestCommand, 'term' | 'outputStart'>): boolean {
  const { active, normal } = term.buffer
  const isFull = active.type === 'alternate'
  if (!outputStart || term.modes.bracketedPasteMode) return isFull
  if (!isFull) return true
  const isInText = isAboveMessages(term.buffer, term.rows) || hasText(active, active.cursorY + 1, term.rows)
  if (isInText && !coreOf(term).coreService.isCursorHidden) return true
  // A pager has nothing to lose, but an upgrade can fill the screen with a question.
  const start = Math.max(outputStart.line, 0) // it can have scrolled out
  return hasText(normal, start, normal.baseY + normal.cursorY + 1)
}
