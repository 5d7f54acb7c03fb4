// Searches a text for what somebody has typed. Nothing but the end of its thread ends a search within one line, and for an
// expression such as "(a+)+$" that can take longer than anybody lives.
import { ChangeSet, Text } from '@codemirror/state'

import { Pattern, type Match, type Query } from './pattern'
import { steps } from './steps'

/** The whole text, what was changed in it, or a question about it. */
export type Message =
  { content: string } | { changes: unknown } | { query: Query; step: keyof typeof steps; args: unknown[] }

/** Without an answer it is a sign of life. */
export interface Reply {
  answer?: unknown
}

let text = Text.empty

const reply = (message: Reply) => postMessage(message)

/** Tells from time to time that it goes on: a text of megabytes can have as many matches. */
function* withSignsOfLife(matches: Iterable<Match>): Generator<Match> {
  let count = 0
  for (const match of matches) {
    if (++count % 1000 === 0) reply({})
    yield match
  }
}

onmessage = ({ data }: MessageEvent<Message>) => {
  if ('content' in data) text = Text.of(data.content.split('\n'))
  else if ('changes' in data) text = ChangeSet.fromJSON(data.changes).apply(text)
  else {
    reply({})
    const pattern = Pattern.of(data.query)!
    const matches = (from?: number, to?: number) => withSignsOfLife(pattern.matches(text, from, to))
    const step = steps[data.step] as (...args: unknown[]) => unknown
    reply({ answer: step({ text, matches }, ...data.args) })
  }
}
