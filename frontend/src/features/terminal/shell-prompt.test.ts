import { Terminal } from '@xterm/xterm'
import { expect, test } from 'vitest'

import { isAsked, shellWaits } from './shell-prompt'

test.each([
  ['bash', '\x1b[?2004hanna@web1:~$ ', 0, undefined, true],
  ['dash', '$ ', 300, undefined, true],
  ['BusyBox', 'Welcome\r\n\x1b[1;34m~\x1b[m # \x1b[6n', 300, 100, true],
  ['an older bash', '[root@web1 ~]# ', 300, undefined, true],
  ['an older zsh', 'web1% ', 300, undefined, true],
  ['tcsh', 'anna@web1:~> ', 300, undefined, true],
  ['a prompt with a sign of its own', '~/site ❯ ', 300, undefined, true],
  ['a prompt that may go on', '$ ', 100, 100, undefined],
  ['a slow start-up file', 'Last login: today\r\n', 9000, 100, undefined],
  ['a question', 'Current password: ', 9000, undefined, undefined],
  ['a key to press', 'Press <Enter>', 9000, undefined, undefined],
  ['a menu', '1) web1  2) web2\r\nYour choice> ', 9000, undefined, undefined],
  ['progress', 'Updating 45%', 9000, undefined, undefined],
  ['an answer that is being typed', 'Current password: ', 1000, 100, undefined],
  ['an answer', 'Current password: ', 2000, 100, false],
  ['tmux', '\x1b[?1049h\x1b[?2004h$ ', 300, undefined, false],
  ['a terminal program that only flashes up', '\x1b[?1049h', 100, undefined, undefined],
  ['a terminal program', '\x1b[?1049h\x1b[?2004h$ ', 0, 100, false],
  ['a start-up file that prints on and on', 'line 9\r\n', 0, 10_000, false],
  ['a command that never prompts', 'Deploying\r\n', 60_000, undefined, false],
])('%s: the shell waits: %5$s', async (_, output, quiet, held, expected) => {
  const term = new Terminal()
  await new Promise<void>(done => term.write(output, done))
  expect(shellWaits(term, quiet, held)).toBe(expected)
})

test.each([
  ['Current password: ', 300, true],
  ['1) web  2) db  Your choice [1]: ', 300, true],
  ['Delete the old logs? [Y/n] ', 300, true],
  ['Delete the old logs? [Y/n] ', 200, false],
  ['Loading', 9000, false],
  ['C:\\Users\\anna>', 9000, false],
])('%s: whoever types after %d ms answers a question: %s', async (output, stood, expected) => {
  const term = new Terminal()
  await new Promise<void>(done => term.write(output, done))
  expect(isAsked(term, stood)).toBe(expected)
})
