import { act } from 'react'
import { createRoot } from 'react-dom/client'
import { expect, test, vi } from 'vitest'

import { Finder } from './finder'

vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true)
vi.mock('./record-list', () => ({ RecordList: () => null }))

test('Enter opens what is marked, also when the list has changed by itself just before', () => {
  const root = createRoot(document.body.appendChild(document.createElement('div')))
  const onOpen = vi.fn()
  const show = (...items: string[]) =>
    act(() =>
      root.render(
        <Finder
          {...{ label: 'Find', listLabel: 'Found', text: '', items, onOpen }}
          onText={() => {}}
          keyOf={item => item}
          render={item => item}
        >
          Nothing
        </Finder>,
      ),
    )
  const enter = () => {
    const key = new KeyboardEvent('keydown', { key: 'Enter', bubbles: true })
    act(() => void document.querySelector('input')!.dispatchEvent(key))
    return onOpen.mock.lastCall![0]
  }
  show('staging', 'production')
  show('production', 'staging')
  expect(enter()).toBe('staging')
  show('production')
  expect(enter()).toBe('production')
})
