import { Unicode11Addon } from '@xterm/addon-unicode11'
import { Terminal } from '@xterm/xterm'
import { expect, test, vi } from 'vitest'

import { boundOutput } from './bounds'

interface Cell {
  extended?: { urlId: number }
}

function start() {
  const term = new Terminal({ cols: 40, rows: 10, scrollback: 5000, allowProposedApi: true })
  boundOutput(term)
  term.loadAddon(new Unicode11Addon())
  term.unicode.activeVersion = '11'
  const write = (text: string) => new Promise<void>(done => term.write(text, done))
  const lineAt = (row: number) => term.buffer.active.getLine(row)!
  return {
    term,
    write,
    textOf: (row: number) => lineAt(row).translateToString(true),
    /** What a click on the first letter of that row would open. */
    addressOf(row: number) {
      const { _oscLinkService: links } = (term as any)._core
      const cell: Cell = {}
      ;(term as any)._core.buffer.lines.get(row).loadCell(0, cell)
      return links.getLinkData(cell.extended?.urlId)?.uri as string | undefined
    },
  }
}

test('between the parts of a piece that takes long the page has its turn', async () => {
  const { term, write } = start()
  let now = performance.now()
  const clock = vi.spyOn(performance, 'now').mockImplementation(() => (now += 100))
  const isWritten = write(`${'字\r\n'.repeat(3000)}end`)
  const linesAtFirstTurn = new Promise(done => setTimeout(() => done(term.buffer.active.length)))
  expect(await linesAtFirstTurn).toBeLessThan(2000)
  await isWritten
  clock.mockRestore()
  expect(term.buffer.active.length).toBe(3001)
  expect(term.buffer.active.getLine(2999)!.translateToString(true)).toBe('字')
})

test('terminals that print at once take turns, and none loses anything', async () => {
  const lines = Array.from({ length: 3000 }, (_, i) => `line ${i}`)
  const floods = Array.from({ length: 5 }, start)
  let now = performance.now()
  const clock = vi.spyOn(performance, 'now').mockImplementation(() => (now += 100))
  const areWritten = floods.map(({ write }) => write(lines.join('\r\n')))
  const other = start()
  await other.write('here')
  expect(Math.max(...floods.map(({ term }) => term.buffer.active.length))).toBeLessThan(2000)
  await Promise.all(areWritten)
  clock.mockRestore()
  for (const { textOf } of floods) expect(lines.map((_, row) => textOf(row))).toEqual(lines)
})

const marks = (count: number) => '\u0301'.repeat(count)

test.each([
  ['a few marks stay', `e\u0301${marks(3)}x`, `e\u0301${marks(3)}x`],
  ['many are cut', `a${marks(20_000)}b`, `a${marks(7)}b`],
  ['many between control sequences too', `a${`\x1b[m${marks(1)}`.repeat(2000)}b`, `a${marks(7)}b`],
  ['also on a wide letter', `字\x1b[m${marks(2000)}b`, `字${marks(7)}b`],
  ['marks without a letter are dropped', `${marks(2000)}b`, 'b'],
  ['the flag of a region stays whole', '🏴󠁧󠁢󠁷󠁬󠁳󠁿x', '🏴󠁧󠁢󠁷󠁬󠁳󠁿x'],
])('%s', async (_, output, shown) => {
  const { write, textOf } = start()
  await write(output)
  expect(textOf(0)).toBe(shown)
})

const link = (address: string, text = 'x') => `\x1b]8;;${address}\x07${text}\x1b]8;;\x07`

test('links beyond the bound are plain text, and places become free when links scroll out or are overwritten', async () => {
  const { term, write, addressOf } = start()
  const overwritten = Array.from({ length: 2500 }, (_, i) => `\r${link(`http://a/${i}`)}`).join('')
  await write(overwritten)
  expect(term.markers.length).toBeLessThanOrEqual(2000)
  await write(`\r\n${link('http://b/;c;')}`)
  expect(addressOf(1)).toBe('http://b/;c;')

  const lines = Array.from({ length: 3000 }, (_, i) => `\r\n${link(`http://c/${i}`)}plain`).join('')
  await write(lines)
  expect(term.markers.length).toBeLessThanOrEqual(2000)
  expect(addressOf(1000)).toBe('http://c/998')
  expect(addressOf(2900)).toBeUndefined()
  await write('\r\n'.repeat(5100) + link('http://d/'))
  expect(addressOf(term.buffer.active.length - 1)).toBe('http://d/')
})

test('a link that is never ended keeps its last lines, and no marker for each of the others', async () => {
  const { term, write, addressOf } = start()
  await write(`\x1b]8;;http://a/\x07${'text\r\n'.repeat(3000)}end`)
  expect(term.markers.length).toBeLessThanOrEqual(16)
  expect(addressOf(3000)).toBe('http://a/')
})

test('a reset forgets the links from before', async () => {
  const { term, write } = start()
  for (let i = 0; i < 3; ++i) await write(`${link('http://a/')}\x1bc`)
  expect((term as any)._core._oscLinkService._dataByLinkId.size).toBe(0)
})

test('a change of more colours than there are is no change, and does not stop the page', async () => {
  const { write, textOf } = start()
  await write(`\x1b]4${';;'.repeat(1_000_000)}\x07\x1b]104${';1'.repeat(500_000)}\x07end`)
  expect(textOf(0)).toBe('end')
})

test('a mode that is an option, too, costs no new style sheet', async () => {
  const { term, write, textOf } = start()
  const changed = vi.fn()
  ;(term as any)._core.optionsService.onOptionChange(changed)
  await write('\x1b[?25;12h\x1b[4;20ha\nb')
  expect([term.options.cursorBlink, textOf(1)]).toEqual([true, 'b'])
  await write('\x1b[?12l\x1b[20l\nc')
  expect([term.options.cursorBlink, textOf(2)]).toEqual([false, ' c'])
  expect(changed).not.toHaveBeenCalled()
})

test('a link that brings more than an address is none, and ends the one before', async () => {
  const { write, addressOf } = start()
  const long = `\x1b]8;id=${'x'.repeat(10_000)};http://b/\x07`
  await write(`\x1b]8;;http://a/\x07a\r\n${long}b\x1b]8;;\x07`)
  expect([addressOf(0), addressOf(1)]).toEqual(['http://a/', undefined])
})
