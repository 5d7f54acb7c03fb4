import type { Terminal } from '@xterm/xterm'
import { expect, test } from 'vitest'

import { boundDrawing } from './drawing'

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
