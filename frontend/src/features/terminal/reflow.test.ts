import { Terminal } from '@xterm/xterm'
import { expect, test } from 'vitest'

import { keepCursorInText } from './reflow'

/** The text as it was printed, wherever the terminal has wrapped it. */
function textOf({ buffer: { normal } }: Terminal): string {
  const rows = Array.from({ length: normal.length }, (_, row) => normal.getLine(row)!)
  return rows
    .map(row => (row.isWrapped ? '' : '\r\n') + row.translateToString(true))
    .join('')
    .trimEnd()
}

const write = (term: Terminal, text: string) => new Promise<void>(done => term.write(text, done))

function open(cols: number, scrollback = 1000) {
  const term = new Terminal({ cols, rows: 6, scrollback, reflowCursorLine: true })
  keepCursorInText(term)
  return term
}

test('what a program prints within its lines stays whole while the width changes', async () => {
  const letters = ['a', 'b', 'c', 'd', 'e', '字', '\r\n']
  let seed = 1
  const random = (below: number) => (seed = (seed * 48271) % 2147483647) % below
  for (let run = 0; run < 40; ++run) {
    const term = open(20)
    let printed = '\r\n'
    for (let step = 0; step < 10; ++step) {
      const text = Array.from({ length: random(50) }, () => letters[random(letters.length)]).join('')
      printed += text
      await write(term, text)
      term.resize(2 + random(40), 3 + random(8))
    }
    expect(textOf(term)).toBe(printed.trimEnd())
  }
})

test.each([
  ['bash', '\x1b[?2004h$ ', '\r\x1b[K\r\x1b[A\x1b[K\r\x1b[A\x1b[K\r'],
  ['bash with a prompt of two lines', '\x1b[?2004h~/site\r\n$ ', '\r\x1b[K\r\x1b[A\x1b[K\r\x1b[A\x1b[K\r'],
  ['zsh', '$ \x1b[?2004h', '\x1b[A\x1b[A\r\r\x1b[J'],
])('%s draws its line over nothing else once the terminal is wider', async (_, prompt, goToStart) => {
  const term = open(20)
  const command = 'c'.repeat(50)
  await write(term, `the disk is full\r\n${prompt}${command}`)
  const before = textOf(term)
  term.resize(60, 6)
  await write(term, `${goToStart}$ ${command}`)
  expect(textOf(term)).toBe(before)
})

test('a prompt behind text without a line end stays there when the terminal gets wider', async () => {
  const term = open(20)
  const answer = `${'{}'.repeat(100)}\x1b[?2004h$ `
  await write(term, answer)
  term.resize(60, 6)
  await write(term, 'ls')
  expect(textOf(term)).toBe(`\r\n${'{}'.repeat(100)}$ ls`)
})

test('what comes after a long log stands below it, also when the terminal has become narrower', async () => {
  const term = open(20, 20)
  const log = Array.from({ length: 40 }, (_, i) => `line ${i} of the log\r\n`).join('')
  await write(term, log)
  term.resize(10, 6)
  await write(term, 'done')
  expect(`${log}done`).toContain(textOf(term).slice(20))
  expect(textOf(term)).toMatch(/line 39 of the log\r\ndone$/)
})
