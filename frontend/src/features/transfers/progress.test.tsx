import { act } from 'react'
import { createRoot } from 'react-dom/client'
import { expect, test, vi } from 'vitest'

import { usePace } from './progress'
import type { Tally } from './rows'

const mega = 2 ** 20

vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true)

test('the next folder is measured by itself', () => {
  const clock = vi.spyOn(performance, 'now')
  const root = createRoot(document.createElement('div'))
  let pace: string[] = []
  function Pace(tally: Tally) {
    pace = usePace(tally)
    return null
  }
  const at = (second: number, runningDrop: number, moved: number) => {
    clock.mockReturnValue(second * 1000)
    const tally = { running: 1, queued: 0, completed: 0, left: 1e9, moved, runningDrop } as Tally
    act(() => root.render(<Pace {...tally} />))
    return pace[0]
  }
  for (const second of [0, 1, 2]) at(second, 1, second * 50 * mega)
  expect(at(3, 1, 150 * mega)).toBe('50.0 MB/s')
  at(3.5, 2, 150 * mega)
  expect(at(4, 2, 150.5 * mega)).toBe('1.0 MB/s')
  act(() => root.unmount())
})
