import { Terminal } from '@xterm/xterm'
import { expect, test } from 'vitest'

import { dividerOf } from './divider'

test.each([
  ['a prompt', 'one\r\n$ ', ['one', '$ ', '…', 'new']],
  ['an unfinished sequence', 'one\x1b]2;title', ['one', '…', 'new']],
  [
    'a program on a screen of its own',
    '$ vim\r\n\x1b[?1049h\x1b[2;3r\x1b[H\x1b[31mtext\r\n~',
    ['$ vim', 'text', '~', '…', 'new'],
  ],
  ['one that drew at the top', '1\r\n2\r\n3\x1b[H', ['1', '2', '3', '…', 'new']],
])('a new session stands below the text of %s', async (_, before, after) => {
  const term = new Terminal({ cols: 40, rows: 8, allowProposedApi: true })
  const write = (text: string) => new Promise<void>(done => term.write(text, done))
  await write(`${before}\x1b[?2004h\x1b[?1003h\x1b[?1h\x1b(0\x1b[?25l`)
  await write(`${dividerOf(term)}new`)
  const lines = after.map((_, row) => term.buffer.normal.getLine(row)!.translateToString(true))
  expect(lines.map(line => line.replace(/^─+ Reconnected ─+$/, '…'))).toEqual(after)
  expect(term.buffer.active.type).toBe('normal')
  expect(term.modes).toMatchObject({
    applicationCursorKeysMode: false,
    bracketedPasteMode: false,
    mouseTrackingMode: 'none',
  })
})
