import type { Terminal } from '@xterm/xterm'
import { expect, test, vi } from 'vitest'

import { boundMeasuring } from './measuring'

test('a frame measures only some of many new letters, and later ones the others', () => {
  let now = 0
  vi.spyOn(performance, 'now').mockImplementation(() => now)
  const frames: (() => void)[] = []
  vi.stubGlobal('requestAnimationFrame', (frame: () => void) => frames.push(frame))
  const measure = vi.fn((_: string) => ((now += 20), 8))
  const cache = { _holey: new Map(), _measure: measure }
  const term = {
    rows: 5,
    refresh: vi.fn(),
    _core: { _renderService: { _renderer: { value: { _widthCache: cache } } } },
  }
  boundMeasuring(term as unknown as Terminal)

  const widths = ['a\u0301', '字', 'é', 'x', '文', 'b\u0301', 'W'].map(text => cache._measure(text))
  expect(widths).toEqual([8, 8, 8, 8, 8, NaN, 8])
  expect(frames.length).toBe(1)
  frames[0]!()
  expect(term.refresh).toHaveBeenCalledExactlyOnceWith(0, 4)
  expect(cache._measure('b\u0301')).toBe(8)
  frames[1]!()
  expect(term.refresh).toHaveBeenCalledOnce()
  vi.restoreAllMocks()
  vi.unstubAllGlobals()
})
