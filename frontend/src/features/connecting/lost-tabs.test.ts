import { expect, test, vi } from 'vitest'

import { useHosts } from '../hosts/store'
import type { Host } from '../hosts/types'
import { agentTabs } from '../session/agent-tabs'
import { useConnectionStore } from '../session/connections'
import { useSessionStore } from '../session/store'
import { setTabContents } from '../session/tab-actions'
import type { Tab } from '../session/types'
import { reconnectAll } from './lost-tabs'

test('a host that never answers holds up the other tabs for half a minute, and those of agents are left', async () => {
  vi.useFakeTimers()
  const names = ['stuck', 'web']
  const lost = { type: 'ssh', status: 'disconnected', metadata: { errorMessage: 'Connection lost' } }
  const tabIds = ['opened', ...names]
  const tabs = Object.fromEntries(
    tabIds.map(id => [id, { id, hostId: id, panes: null, sshSessionId: id, ...lost }]),
  )
  agentTabs.set('opened', { agentName: 'Bot', sessionId: 'opened' })
  const windows = { main: { tabIds, activeTabId: 'stuck' } }
  useSessionStore.setState({ state: { windows, tabs, version: 1 } as never })
  useHosts.setState({ hosts: new Map(tabIds.map(id => [id, { id, name: id } as Host])) })
  const tried: string[] = []
  const reconnect = ({ id }: Tab) => {
    tried.push(id)
    const step = { hostId: id, hostName: id, hostname: id, port: 22, stage: 'verified' as const }
    useConnectionStore.getState().putConnection(id, { connectionId: id, jumpRoute: [step] })
    return id === 'stuck' ? new Promise(() => {}) : Promise.resolve()
  }
  setTabContents({ reconnect } as never)
  void reconnectAll()
  await vi.advanceTimersByTimeAsync(29_000)
  expect(tried).toEqual(['stuck'])
  await vi.advanceTimersByTimeAsync(2000)
  expect(tried).toEqual(names)
})
