import { act } from 'react'
import { createRoot } from 'react-dom/client'
import { expect, test, vi } from 'vitest'

import { useSessionStore } from '@/features/session/store'
import type { SessionState, Tab } from '@/features/session/types'
import { TooltipProvider } from '@/ui/tooltip'

import { TabBar } from './tab-bar'

vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true)

const drawn = vi.hoisted(() => [] as string[])
vi.mock('@/features/session/status-mark', async importOriginal => ({
  ...(await importOriginal<object>()),
  StatusMark: ({ status }: { status: string }) => void drawn.push(status),
}))

test('what happens to one tab draws no other again, however many there are', async () => {
  const tab = (id: string, status: string) =>
    ({ id, title: id, type: 'ssh', status, metadata: {}, panes: null }) as unknown as Tab
  const tabs = { a: tab('a', 'connected'), b: tab('b', 'connected'), c: tab('c', 'error') }
  const windows = { main: { id: null, tabIds: ['a', 'b', 'c'], activeTabId: 'a' } }
  const show = (more: object) =>
    useSessionStore.setState({ state: { windows, tabs, version: 1, ...more } as unknown as SessionState })
  show({})
  const root = createRoot(document.body.appendChild(document.createElement('div')))
  await act(async () =>
    root.render(
      <TooltipProvider>
        <TabBar windowId={null} />
      </TooltipProvider>,
    ),
  )
  expect(drawn).toEqual(['connected', 'connected', 'error'])

  drawn.length = 0
  await act(async () => show({ tabs: { ...tabs, b: tab('b', 'disconnected') } }))
  expect(drawn).toEqual(['disconnected'])
  act(() => root.unmount())
})
