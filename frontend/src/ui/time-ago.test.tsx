import { act } from 'react'
import { createRoot } from 'react-dom/client'
import { afterEach, expect, test, vi } from 'vitest'

import { TimeAgo } from './time-ago'

vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true)
afterEach(() => vi.useRealTimers())

test('a time that stays on the screen grows older', () => {
  vi.useFakeTimers()
  const place = document.createElement('p')
  const root = createRoot(place)
  act(() => root.render(<TimeAgo time={Date.now()} />))
  expect(place.textContent).toBe('just now')
  act(() => void vi.advanceTimersByTime(180_000))
  expect(place.textContent).toBe('3 minutes ago')
  act(() => root.unmount())
})
