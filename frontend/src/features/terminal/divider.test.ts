import { Terminal } from '@xterm/xterm'
import { expect, test } from 'vitest'

import { dividerOf } from './divider'

const lines = Array.from({ length: 12 }, (_, i) => `line ${i}`)
const long = lines.join('\r\n')

test.each([
  ['a prompt', 'one\r\n$ ', ['one', '$ ', '…', 'new']],
  ['an unfinished sequence', 'one\x1b]2;title', ['one', '…', 'new']],
  [
    'a program on a screen of its own',
    '$ vim\r\n\x1b[?1049h\x1b[2;3r\x1b[H\x1b[31mtext\r\n~',
    ['$ vim', 'text', '~', '…', 'new'],
  ],
  ['one that drew at the top', '1\r\n2\r\n3\x1b[H', ['1', '2', '3', '…', 'new']],
  ['more lines than the screen has', long, [...lines, '…', 'new']],
  [
    'a program that began below such lines',
    `${long}\r\n\x1b[?1049h\x1b[Htext`,
    [...lines, 'text', '…', 'new'],
  ],
])('a new session stands below the text of %s, at every height', async (_, before, after) => {
  const terms = [8, 6, 20].map(rows => new Terminal({ cols: 40, rows, allowProposedApi: true }))
  const write = (text: string) =>
    Promise.all(terms.map(term => new Promise<void>(done => term.write(text, done))))
  await write(`${before}\x1b[?2004h\x1b[?1003h\x1b[?1h\x1b(0\x1b[?25l`)
  await write(`${dividerOf(terms[0]!)}new`)
  for (const term of terms) {
    const lines = after.map((_, row) => term.buffer.normal.getLine(row)!.translateToString(true))
    expect(lines.map(line => line.replace(/^─+ Reconnected ─+$/, '…'))).toEqual(after)
    expect(term.buffer.active.type).toBe('normal')
    expect(term.modes).toMatchObject({
      applicationCursorKeysMode: false,
      bracketedPasteMode: false,
      mouseTrackingMode: 'none',
    })
  }
})
