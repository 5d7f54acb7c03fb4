import { SearchAddon } from '@xterm/addon-search'
import { Terminal } from '@xterm/xterm'
import { afterEach, expect, test, vi } from 'vitest'

import { LineSearch } from './search'

afterEach(() => void vi.restoreAllMocks())

async function start(text: string) {
  const term = new Terminal({ cols: 10, rows: 5, scrollback: 20_000, allowProposedApi: true })
  const [search, plain] = [new LineSearch(), new SearchAddon()]
  for (const addon of [search, plain]) term.loadAddon(addon)
  await new Promise<void>(done => term.write(text, done))
  return { term, search, plain }
}

test('text that is nowhere is looked for once in a line, however many rows it has', async () => {
  const { search } = await start('a'.repeat(150_000))
  expect(search.findNext('b')).toBe(false)
  expect(search.findPrevious('b')).toBe(false)
})

test('lines are read in steps, and a search counts no cells of those without the text', async () => {
  const { search } = await start('line\r\n'.repeat(1000))
  const engine = (search as any)._engine
  const read = vi.spyOn(engine._lineCache, 'translateBufferLineToStringWithWrap')
  const counted = vi.spyOn(engine, '_bufferColsToStringOffset')
  vi.spyOn(performance, 'now').mockImplementation(() => read.mock.calls.length)
  await search.readLines(() => false)
  expect(read.mock.calls.length).toBeLessThan(100)
  await search.readLines(() => true)
  expect(read).toHaveBeenCalledTimes(1001)
  expect(search.findPrevious('b')).toBe(false)
  expect(read).toHaveBeenCalledTimes(1001)
  expect(counted).not.toHaveBeenCalled()
})

test('each place is found as before', async () => {
  const { term, search, plain } = await start(
    `needle\r\n${'字'.repeat(15)}needle needle${'e\u0301'.repeat(12)}needle\r\n\r\nneedleneedleneedle`,
  )
  const findIn = (addon: any, ...place: number[]) => addon._engine.find('needle', ...place)
  const found = new Set<string>()
  for (let row = 0; row < term.buffer.active.length; ++row)
    for (let column = 0; column <= term.cols; ++column) {
      const place = findIn(search, row, column)
      expect(place).toEqual(findIn(plain, row, column))
      if (place) found.add(`${place.row} ${place.col}`)
    }
  expect(found.size).toBe(7)
})

test('a line whose start has scrolled out is searched too', async () => {
  const { search } = await start(`${'a'.repeat(250_000)}Needle`)
  const find = (text: string, options?: object) => (search as any)._engine.find(text, 0, 0, options)
  expect(find('needle')).toBeDefined()
  expect(find('needle', { caseSensitive: true })).toBeUndefined()
})

test('the marks of a long line take one look at it, not one for each', async () => {
  const { term, search } = await start('a'.repeat(150_000) + 'needle '.repeat(1000))
  const look = vi.spyOn(String.prototype, 'toLowerCase')
  const findIn = (...place: number[]) => (search as any)._engine.find('needle', ...place)
  let found = findIn(0, 0)
  for (let i = 1; i < 1000; ++i) found = findIn(found.row, found.col + 1)
  const long = look.mock.contexts.filter(text => String(text).length > 100_000)
  look.mockRestore()
  expect(long.length).toBe(1)
  expect(found.row * term.cols + found.col).toBe(150_000 + 999 * 7)
})
