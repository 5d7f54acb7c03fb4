import type { Terminal } from '@xterm/xterm'
import { expect, test, vi } from 'vitest'

import { boundMeasuring } from './measuring'

test('a frame measures only some of many new letters, later ones the others, and all are drawn once after that', () => {
  let now = 0
  vi.spyOn(performance, 'now').mockImplementation(() => now)
  const frames: (() => void)[] = []
  vi.stubGlobal('requestAnimationFrame', (frame: () => void) => frames.push(frame))
  const measure = vi.fn((_: string, _variant: number) => ((now += 20), 8))
  const cache = {
    _holey: new Map(),
    _measure: measure,
    get: (text: string, isBold: number, isItalic: number) => cache._measure(text, isBold | isItalic),
  }
  const term = {
    cols: 10,
    rows: 5,
    refresh: vi.fn(),
    _core: { _renderService: { _renderer: { value: { _widthCache: cache } } } },
  }
  boundMeasuring(term as unknown as Terminal)

  const letters = ['a\u0301', '字', 'é', 'x', '文', 'b\u0301', 'W', '一', '二', '三', '四']
  const widths = letters.map(text => cache._measure(text, 3))
  expect(widths).toEqual([8, 8, 8, 8, 8, NaN, 8, NaN, NaN, NaN, NaN])
  expect(frames.length).toBe(1)
  frames[0]!()
  expect(term.refresh).not.toHaveBeenCalled()
  frames[1]!()
  expect(term.refresh).toHaveBeenCalledExactlyOnceWith(0, 4)
  expect(measure.mock.calls.slice(-5)).toEqual(['b\u0301', '一', '二', '三', '四'].map(text => [text, 3]))
  frames[2]!()
  expect(term.refresh).toHaveBeenCalledOnce()
  vi.restoreAllMocks()
  vi.unstubAllGlobals()
})
