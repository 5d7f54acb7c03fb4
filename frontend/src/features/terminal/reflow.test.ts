import { Terminal } from '@xterm/xterm'
import { expect, test } from 'vitest'

import { keepCursorInText } from './reflow'

/** The text as it was printed, wherever the terminal has wrapped it. */
function textOf({ buffer: { normal } }: Terminal): string {
  const rows = Array.from({ length: normal.length }, (_, row) => normal.getLine(row)!)
  return rows.map(row => (row.isWrapped ? '' : '\r\n') + row.translateToString(true)).join('')
}

test('what a program prints within its lines stays whole while the width changes', async () => {
  const letters = ['a', 'b', 'c', 'd', 'e', '字', '\r\n']
  let seed = 1
  const random = (below: number) => (seed = (seed * 48271) % 2147483647) % below
  for (let run = 0; run < 40; ++run) {
    const term = new Terminal({ cols: 20, rows: 6, reflowCursorLine: true })
    keepCursorInText(term)
    const write = (text: string) => new Promise<void>(done => term.write(text, done))
    let printed = '\r\n'
    for (let step = 0; step < 10; ++step) {
      const text = Array.from({ length: random(50) }, () => letters[random(letters.length)]).join('')
      printed += text
      await write(text)
      term.resize(2 + random(40), 3 + random(8))
    }
    expect(textOf(term).trimEnd()).toBe(printed.trimEnd())
  }
})
