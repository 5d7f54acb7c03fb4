import { Terminal } from '@xterm/xterm'
import { expect, test } from 'vitest'

import { boundDrawing, reuseElements } from './drawing'
import { rendererOf } from './measuring'

test('rows of many pieces are drawn by turns, all of them, also while new output comes', () => {
  const drawn: number[] = []
  const wanted: [number, number][] = []
  const renderer = {
    _rowElements: Array.from({ length: 6 }, () => ({ childElementCount: 900 })),
    renderRows: (start: number, end: number) => {
      for (let row = start; row <= end; ++row) drawn.push(row)
    },
  }
  const term = {
    refresh: (start: number, end: number) => wanted.push([start, end]),
    _core: { _renderService: { _renderer: { value: renderer } } },
  }
  boundDrawing(term as unknown as Terminal)
  const frame = (start: number, end: number) => {
    renderer.renderRows(start, end)
    return [drawn.splice(0), wanted.splice(0)]
  }

  expect(frame(0, 5)).toEqual([[0, 1, 2], [[3, 5]]])
  expect(frame(0, 5)).toEqual([[3, 4, 5], [[0, 2]]]) // all rows have changed again
  expect(frame(0, 2)).toEqual([[0, 1, 2], []])
  expect(frame(4, 4)).toEqual([[4], []])
})

test('a row is drawn with the elements that it had, and with nothing of their style', async () => {
  const term = new Terminal({ cols: 20, rows: 2 })
  term.open(document.createElement('div'))
  reuseElements(term)
  const renderer = rendererOf(term)
  const draw = async (text: string) => {
    await new Promise<void>(written => term.write(`\x1b[H\x1b[2J${text}`, written))
    renderer.renderRows(0, 1)
    return [...renderer._rowElements[0]!.children]
  }
  const first = await draw('\x1b[1;4;38;2;1;2;3ma\x1b[32mb\x1b[41mc\x1b[m')
  expect(first[0]!.outerHTML).toContain('style="color:#010203;"')
  const second = await draw('de')
  expect(second.map(element => first.indexOf(element))).toEqual([0, 1])
  expect(second[0]!.outerHTML).toBe('<span>de</span>')
  term.dispose()
})
