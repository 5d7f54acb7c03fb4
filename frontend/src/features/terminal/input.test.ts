import { Terminal } from '@xterm/xterm'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'

import { Input } from './input'
import { LatestCommand } from './latest-command'
import { Typing } from './typing'

function open() {
  const term = new Terminal()
  term.open(document.createElement('div'))
  const send = async (bytes: number[]) => {
    if (!terminal.isConnected) throw new Error('Session not found')
    terminal.sent += new TextDecoder().decode(Uint8Array.from(bytes))
  }
  const session = {
    term,
    typing: new Typing(send),
    latestCommand: new LatestCommand(term),
    hasEnded: false,
    isClosed: false,
    share() {},
  }
  const terminal = { session, input: new Input(session), isConnected: false, sent: '' }
  term.onData(text => terminal.input.take(text)) // a paste comes this way too
  return terminal
}

/** What somebody types key by key, the ms that pass, or what else happens. */
type Step = string | number | ((terminal: ReturnType<typeof open>) => unknown)

const connects =
  (command?: string): Step =>
  terminal => {
    terminal.isConnected = true
    terminal.input.start(command)
  }
const prints =
  (text: string): Step =>
  ({ session }) =>
    session.term.write(text)
/** Without a text the reading fails. */
const pastes =
  (text?: string, after = 1000): Step =>
  ({ input }) => {
    const reading = new Promise<string>((resolve, fail) =>
      setTimeout(() => (text === undefined ? fail(new Error('No text')) : resolve(text)), after),
    )
    input.paste(reading).catch(() => {})
  }
const misses: Step = ({ input }) => input.missKey()
const ends: Step = ({ session }) => (session.hasEnded = true)
const leaves: Step = ({ session }) => (session.isClosed = true)
const reconnects: Step = terminal => {
  terminal.session.hasEnded = false
  terminal.input = new Input(terminal.session, terminal.input)
  terminal.input.start()
}

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test.each<[string, Step[], string]>([
  ['wait for a session that is on its way', ['ls\r', connects()], 'ls\r'],
  ['are dropped when a question comes before the session', ['rm', misses, 500, 'ls\r', connects()], 'ls\r'],
  ['wait for a text that is being read', [connects(), pastes('make'), ' all\r'], 'make all\r'],
  ['wait for each of two texts', [connects(), pastes('cp a'), ' ', pastes('b', 100), '\r'], 'cp a b\r'],
  ['are dropped with a text that fails', [connects(), pastes(), ' *\r', 1000, 'y\r', 500, 'ls\r'], 'ls\r'],
  [
    'are dropped with a text that comes too late',
    [connects(), pastes('rm', 6000), ' *\r', 5500, 'ls\r'],
    'ls\r',
  ],
  ['wait for a command from the files', [connects('cd /srv'), 'ls\r', 500, prints('$ ')], 'cd /srv\rls\r'],
  [
    'answer a start-up file that waits for Enter',
    [connects('cd /srv'), prints('Press Enter'), 500, '\r', 500, prints('\r\n$ ')],
    '\rcd /srv\r',
  ],
  [
    'answer the question of a start-up file',
    [connects('cd /srv'), prints('Your choice: '), 500, '2\r', 3000, prints('\r\n$ ')],
    '2\r',
  ],
  [
    'are dropped with a command that no shell takes',
    [connects('cd /srv'), prints('Loading'), 500, 'rm *\r'],
    '',
  ],
  [
    'are dropped behind a missed one until somebody pauses',
    [connects(), misses, 'cd', 400, ' b; ', 400, 'rm *\r', 500, 'ls\r'],
    'ls\r',
  ],
  [
    'are dropped behind one that the session before had missed',
    [connects(), ends, 'cd b; ', reconnects, 'rm *\r', 500, 'ls\r'],
    'ls\r',
  ],
  [
    'are dropped with their text when another window takes the session',
    [connects(), pastes('make'), '\r', leaves],
    '',
  ],
  [
    'are dropped with their command when another window takes the session',
    [connects('cd /srv'), 'ls\r', leaves, prints('$ ')],
    '',
  ],
])('keys %s', async (_, steps, sent) => {
  const terminal = open()
  for (const step of steps) {
    if (typeof step === 'number') await vi.advanceTimersByTimeAsync(step)
    else if (typeof step === 'string') for (const key of step) terminal.input.take(key)
    else step(terminal)
  }
  await vi.runAllTimersAsync()
  expect(terminal.sent).toBe(sent)
})
