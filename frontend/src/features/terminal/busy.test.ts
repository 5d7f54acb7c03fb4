import { Terminal } from '@xterm/xterm'
import { expect, test } from 'vitest'

import { isBusy } from './busy'
import { LatestCommand } from './latest-command'

const prompt = '\x1b[?2004h$ '
const bash = `${prompt}make\r\n\x1b[?2004l\r`
const zsh = `${prompt}make\x1b[?2004l\r\r\n`
const fill = '\x1b[?1049h'
const lastLineButOne = '\x1b[23;1H'
const lastLine = '\x1b[24;1H'

test.each([
  ['a prompt', prompt, false],
  ['a command of bash', bash, true],
  ['a command of zsh', zsh, true],
  ['the prompt after a command', `${bash}made\r\n${prompt}`, false],
  ['an editor', `${bash}${fill}\x1b[?2004h`, true],
  ['an editor without marks', `${bash}${fill}text\r\n~\x1b[H`, true],
  ['nvi at the end of a long text', `${bash}${fill}${lastLineButOne}text`, true],
  ['a pager', `${bash}${fill}text${lastLine}`, false],
  ['a pager of a short text', `${bash}${fill}text\r\n(END)`, false],
  [
    'a pager of a text that ends above the last line',
    `${bash}${fill}${lastLineButOne}\x1b[7m(END)\x1b[27m`,
    false,
  ],
  ['a pager of zsh', `${zsh}${fill}text${lastLine}`, false],
  ['a program that hides its cursor', `${bash}${fill}\x1b[?25lload\x1b[H`, false],
  ['an upgrade that asks a question', `${bash}Unpacking\r\n${fill}Keep the file?${lastLine}`, true],
  [
    'the same after much output',
    `${bash}${'Unpacking\r\n'.repeat(3000)}${fill}Keep the file?${lastLine}`,
    true,
  ],
  ['a prompt without marks', '$ ', false],
  ['a command of a shell without marks', '$ make\r\n', false],
  ['any program that fills the terminal of a shell without marks', `$ less\r\n${fill}`, true],
])('%s is busy: %s', async (_, output, busy) => {
  const term = new Terminal()
  const latest = new LatestCommand(term)
  await new Promise<void>(done => term.write(output, done))
  expect(isBusy(latest)).toBe(busy)
})
