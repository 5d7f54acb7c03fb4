import { Terminal } from '@xterm/xterm'
import { expect, test, vi } from 'vitest'

import { asSentTo, listenToInput } from './broadcast'

function start() {
  const term = new Terminal()
  const isReport = new Promise<boolean>(resolve => listenToInput(term, (_, isReport) => resolve(isReport)))
  return { term, isReport }
}

test.each(['\x1b[c', '\x1b[>c', '\x1b[5n', '\x1b[6n', '\x1b[?6n', '\x1b[?2004$p', '\x1bP$qm\x1b\\'])(
  "the terminal's answer to %j stays with its session",
  async question => {
    const { term, isReport } = start()
    term.write(question)
    expect(await isReport).toBe(true)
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
  '\x1b[1;2R', // Shift+F3
  '\x1b[3~',
  '\x1b[200~ls\x1b[201~',
])('the keys %j go to all', async keys => {
  const { term, isReport } = start()
  term.input(keys)
  expect(await isReport).toBe(false)
})

test('the arrow keys that a program gets for the wheel stay with it', async () => {
  const { term, isReport } = start()
  vi.stubGlobal('event', new WheelEvent('wheel')) // as in a web view, which has there what it is handling
  term.input('\x1b[A')
  expect(await isReport).toBe(true)
  vi.unstubAllGlobals()
})

test.each([
  [true, '\x1b[200~cd /srv\rls\x1b[201~', '\x1b[200~cd /srv\rls\x1b[201~'],
  [false, '\x1b[200~cd /srv\rls\x1b[201~', 'cd /srv\rls'],
  [false, '\x1b[3~', '\x1b[3~'],
])('with marks around pastes %s, a terminal gets %j from another as %j', (bracketedPasteMode, text, sent) =>
  expect(asSentTo({ modes: { bracketedPasteMode } as never }, text)).toBe(sent),
)
