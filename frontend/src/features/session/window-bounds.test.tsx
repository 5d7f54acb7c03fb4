import { act, useRef } from 'react'
import { createRoot } from 'react-dom/client'
import { expect, test, vi } from 'vitest'

import { fakeShell } from '@/bridge/fake-shell'

import { useWindowBounds } from './window-bounds'

vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true)

test('a strip that was scrolled is reported again, since its tabs lie elsewhere', async () => {
  const { calls } = fakeShell(command => (command.endsWith('scale_factor') ? 1 : { x: 0, y: 0 }))
  function Strip() {
    const strip = useRef<HTMLDivElement>(null)
    useWindowBounds(strip, null, 'a')
    return (
      <div ref={strip}>
        <div role="tablist" />
      </div>
    )
  }
  const root = createRoot(document.body.appendChild(document.createElement('div')))
  await act(async () => root.render(<Strip />))
  const reports = () => calls.filter(({ command }) => command === 'session_register_window_bounds').length
  const before = reports()
  document.querySelector('[role=tablist]')!.dispatchEvent(new Event('scroll'))
  await vi.waitFor(() => expect(reports()).toBe(before + 1))
  act(() => root.unmount())
})
