import { Terminal } from '@xterm/xterm'
import { expect, test } from 'vitest'

import { isReport } from './broadcast'

test.each(['\x1b[c', '\x1b[>c', '\x1b[5n', '\x1b[6n', '\x1b[?6n', '\x1b[?2004$p', '\x1bP$qm\x1b\\'])(
  "the terminal's answer to %j stays with its session",
  async question => {
    const term = new Terminal()
    const answer = new Promise<string>(resolve => term.onData(resolve))
    term.write(question)
    expect(isReport(await answer)).toBe(true)
  },
)

test.each([
  'c',
  '\r',
  '\x03',
  '\x1b',
  '\x1bc',
  '\x1bP',
  '\x1b[A',
  '\x1bOR',
  '\x1b[3~',
  '\x1b[200~ls\x1b[201~',
])('the keys %j go to all', keys => expect(isReport(keys)).toBe(false))
