import { act } from 'react'
import { createRoot } from 'react-dom/client'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'

import { useUnlockTiming } from './unlock-timing'

vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true)
beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

function start() {
  const root = createRoot(document.createElement('div'))
  let now: ReturnType<typeof useUnlockTiming>
  function Screen({ isGating, isMarkMoving }: { isGating: boolean; isMarkMoving: boolean }) {
    now = useUnlockTiming(isGating, isMarkMoving)
    return null
  }
  /** What shows after that long in this state. */
  return (time: number, isGating: boolean, isMarkMoving = false) => {
    act(() => root.render(<Screen isGating={isGating} isMarkMoving={isMarkMoving} />))
    for (let passed = 0; passed < time; passed += 10) act(() => void vi.advanceTimersByTime(10))
    return now.arrival === 'from' ? (now.isQuiet ? 'mark' : 'phases') : 'shell'
  }
}

test('a quick unlock shows nothing but the mark', () => {
  const after = start()
  expect([after(390, true), after(50, false)]).toEqual(['mark', 'shell'])
})

test('phases that have shown stay long enough to be read', () => {
  const after = start()
  expect([after(410, true), after(1050, false), after(20, false)]).toEqual(['phases', 'phases', 'shell'])
})

test('a long unlock lingers for a moment, and the next one begins quietly again', () => {
  const after = start()
  expect([after(3000, true), after(390, false), after(20, false)]).toEqual(['phases', 'phases', 'shell'])
  expect([after(390, true), after(20, true)]).toEqual(['mark', 'phases'])
})

test('nothing happens behind the start-up mark', () => {
  const after = start()
  expect([after(1000, true, true), after(1000, false, true), after(0, false)]).toEqual([
    'mark',
    'mark',
    'shell',
  ])
})
