import type { Terminal } from '@xterm/xterm'
import { useEffect, useState } from 'react'

import { shownText } from '@/ui/shown-text'

import { useScreens } from '../terminal/screens'
import { AgentText } from './agent-text'

/** How often the line is read, in ms: a program can print without end. */
const pause = 200
/** So long, in ms, the terminal may still answer what was typed before. Hardly anybody has read the question by then. */
const settling = 2000
/** How many rows above the cursor can be read. A command can have many, and a line without a line feed, megabytes. */
const mostRows = 300
/** So many blanks are counted, as in what the agent sends: they would push the start of a command out of sight. */
const longBlank = / {65,}/g

/**
 * The line in which an agent's keys would arrive, as it is now. It can hold what the agent has typed before, and "Enter"
 * alone, or some keys that delete the end of it, would run a command that nobody has read. `onChange` tells that the
 * terminal waits for something else than when the question came.
 */
export function TerminalLine({ sessionId, onChange }: { sessionId: string; onChange: () => void }) {
  const term = useScreens(({ screens }) => screens[sessionId]?.term)
  const [text, setText] = useState('')
  const [textBelow, setTextBelow] = useState('')
  useEffect(() => {
    const start = performance.now()
    let settled: string | undefined
    let previous: string | undefined
    const read = () => {
      const [text, below, line] = term ? textsAtCursor(term) : ['', '', '']
      setText(text)
      setTextBelow(below)
      if (!term || performance.now() - start < settling) return
      // Two things tell what the terminal waits for. One is whether it wants marks around pastes, as shells do while they
      // wait for a command, also with an empty prompt. The other is the cursor's line, once that stands still. Numbers in
      // it don't count, since a clock would change them.
      const state = `${term.modes.bracketedPasteMode} ${line.replace(/\d+/g, '')}`
      settled ??= state
      if (state !== settled && state === previous) onChange()
      previous = state
    }
    read()
    const timer = setInterval(read, pause)
    return () => clearInterval(timer)
  }, [term])
  return <AgentText label="The terminal shows" text={visible(text)} textBelow={visible(textBelow)} />
}

const visible = (text: string) =>
  shownText(text, Infinity).replace(longBlank, ({ length }) => `⟨${length} blanks⟩`)

/** What stands up to the end of the cursor's line, what stands below it on the screen, and that line alone. */
function textsAtCursor({ buffer: { active: buffer }, rows }: Terminal): [string, string, string] {
  const isWrapped = (row: number) => buffer.getLine(row)?.isWrapped
  const textOf = (first: number, last: number) => {
    let text = ''
    for (let row = first; row <= last; ++row)
      text += (isWrapped(row) ? '' : '\n') + buffer.getLine(row)!.translateToString(true)
    return text
  }
  const bottom = buffer.baseY + rows - 1
  let last = buffer.baseY + buffer.cursorY
  const first = Math.max(0, last - mostRows)
  while (last < bottom && isWrapped(last + 1)) ++last
  let start = last
  while (start > first && isWrapped(start)) --start
  return [
    (isWrapped(first) ? '…' : '') + textOf(first, last).trim(),
    textOf(last + 1, bottom).trimEnd(),
    textOf(start, last),
  ]
}
