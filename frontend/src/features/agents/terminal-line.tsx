import type { IBuffer } from '@xterm/xterm'
import { useEffect, useState } from 'react'

import { shownText } from '@/ui/shown-text'

import { useScreens } from '../terminal/screens'
import { AgentText } from './agent-text'

/** How often the line is read, in ms: a program can print without end. */
const pause = 200
/** How many lines above it show too: they can hold the question that the keys answer. */
const linesAbove = 2
/** A program can print megabytes without a line feed. */
const mostRows = 300
/** So many blanks are counted, as in what the agent sends: they would push the start of a command out of sight. */
const longBlank = / {65,}/g

/**
 * The line in which an agent's keys would arrive, as it is now. It can hold what the agent has typed before, and "Enter"
 * alone, or some keys that delete the end of it, would run a command that nobody has read.
 */
export function TerminalLine({ sessionId }: { sessionId: string }) {
  const term = useScreens(({ screens }) => screens[sessionId]?.term)
  const [text, setText] = useState('')
  useEffect(() => {
    const read = () => setText(term ? linesAtCursor(term.buffer.active) : '')
    read()
    const timer = setInterval(read, pause)
    return () => clearInterval(timer)
  }, [term])
  const shown = shownText(text, Infinity).replace(longBlank, ({ length }) => `⟨${length} blanks⟩`)
  return <AgentText label="The terminal shows" text={shown} isLive />
}

function linesAtCursor(buffer: IBuffer): string {
  const isWrapped = (row: number) => buffer.getLine(row)?.isWrapped
  let last = buffer.baseY + buffer.cursorY
  let first = last
  while (isWrapped(last + 1) && last - first < mostRows) ++last
  for (let above = linesAbove; first > 0 && (isWrapped(first) || above-- > 0); --first)
    if (last - first >= mostRows) break
  let text = isWrapped(first) ? '…' : ''
  for (let row = first; row <= last; ++row)
    text += (row > first && !isWrapped(row) ? '\n' : '') + buffer.getLine(row)!.translateToString(true)
  return text.trim()
}
