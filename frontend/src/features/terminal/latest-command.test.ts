import { Terminal } from '@xterm/xterm'
import { expect, test } from 'vitest'

import { LatestCommand } from './latest-command'

test.each([
  ['marks around pastes', '\x1b[?1;2004h$ ', [], true],
  ['a typed line', '$ ', ['l', 's', '\r'], true],
  ['a pasted line', '$ ', ['ls\r'], true],
  ['a banner and no prompt', 'Deploying…\r\n\x1b[?25l', [], false],
  ['an Enter alone', 'Deploying…\r\n', ['\r', '\r'], false],
  ['a key alone', 'Deploying…\r\n', ['\x03'], false],
])('%s: there is a shell: %4$s', async (_, output, inputs, expected) => {
  const term = new Terminal()
  const latest = new LatestCommand(term)
  let hasShell = false
  void latest.hasShell.then(() => (hasShell = true))
  await new Promise<void>(done => term.write(output, done))
  for (const input of inputs) latest.noteInput(input)
  await new Promise(done => setTimeout(done))
  expect(hasShell).toBe(expected)
})
