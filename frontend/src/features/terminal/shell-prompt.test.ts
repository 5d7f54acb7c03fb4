import { Terminal } from '@xterm/xterm'
import { expect, test } from 'vitest'

import { shellWaits } from './shell-prompt'

test.each([
  ['bash', '\x1b[?2004hanna@web1:~$ ', 0, false, true],
  ['dash', '$ ', 300, false, true],
  ['BusyBox', 'Welcome\r\n\x1b[1;34m~\x1b[m # \x1b[6n', 300, true, true],
  ['an older bash', '[root@web1 ~]# ', 300, false, true],
  ['a prompt with a sign of its own', '~/site ❯ ', 300, false, true],
  ['a prompt that may go on', '$ ', 100, true, undefined],
  ['a slow start-up file', 'Last login: today\r\n', 9000, true, undefined],
  ['a question', 'Current password: ', 9000, false, undefined],
  ['an answer that is being typed', 'Current password: ', 1000, true, undefined],
  ['an answer', 'Current password: ', 2000, true, false],
  ['a terminal program', '\x1b[?1049h\x1b[?2004h$ ', 2000, true, false],
  ['a command that never prompts', 'Deploying\r\n', 60_000, false, false],
])('%s: the shell waits: %5$s', async (_, output, quiet, hasTyped, expected) => {
  const term = new Terminal()
  await new Promise<void>(done => term.write(output, done))
  expect(shellWaits(term, quiet, hasTyped)).toBe(expected)
})
