import { act, createElement } from 'react'
import { createRoot } from 'react-dom/client'
import { expect, test, vi } from 'vitest'

import { fakeShell } from '@/bridge/fake-shell'

import { useSessionStore } from '@/features/session/store'

import { useClosingQuestion, type Closing } from './open-work'

const state = (windows: object, tabs: object) =>
  useSessionStore.setState({ state: { windows, tabs, version: 1 } as never })

vi.mock('@/features/windows/close-others', () => ({
  closeOtherWindows: async () => state({ main: { id: null, tabIds: [] } }, {}),
}))
vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true)

test('whoever closes the vault gets the tabs that were open, also those of other windows', async () => {
  fakeShell()
  const tab = { id: 't', type: 'ssh', status: 'disconnected', panes: null, metadata: {} }
  state({ other: { id: 'other', tabIds: ['t'] } }, { t: tab })
  let ask = (_: Closing) => {}
  const Page = () => ((ask = useClosingQuestion().ask), null)
  act(() => createRoot(document.createElement('div')).render(createElement(Page)))
  const run = vi.fn()
  ask({ action: 'Lock', question: 'Lock the vault?', doing: 'Locking', failed: 'Could not lock', run })
  await vi.waitFor(() => expect(run).toHaveBeenCalledOnce())
  expect(run.mock.calls[0]![0]).toMatchObject([{ panes: [{ id: 't' }] }])
})
