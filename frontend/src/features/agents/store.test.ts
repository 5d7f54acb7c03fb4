import { expect, test } from 'vitest'

import { fakeShell } from '@/bridge/fake-shell'
import type { AgentsSnapshot } from '@/bridge/commands.gen'

import { useAccount } from '../account/store'
import { chosenIdentity, loadLogin } from '../connecting/logins'
import { useHosts } from '../hosts/store'
import type { Host } from '../hosts/types'
import { agentTabs } from '../session/agent-tabs'
import { applyChange, followState } from './store'

test("what somebody has typed for agents ends with the share of its host, and stays the person's", async () => {
  fakeShell(command => {
    if (command === 'vm_get_entry_data') return { metadata: { username: 'root' } }
    if (command === 'agents_get_state') return new Promise(() => {})
    return command === 'km_create_vault_entry' ? {} : { rows: [] }
  })
  useAccount.setState({ account: { userId: 'u' } as never })
  const host = { id: 'web', name: 'web', username: 'ada', authType: 'none', loginDigest: '1' } as Host
  useHosts.setState({ hosts: new Map([['web', host]]) })
  agentTabs.set('tab', { agentName: 'Bot' })
  const login = { host, target: host, others: [], username: 'root', password: 'secret', keep: false }
  await loadLogin('tab', { ...login, storedIn: undefined })
  const { stop } = followState()
  const change = (resolved: object) =>
    applyChange(Promise.resolve({ enabled: true, approvals: [], resolved } as unknown as AgentsSnapshot))
  await change({ web: {} })
  expect(await chosenIdentity(host, true)).toBe('once:web')
  await change({})
  expect(await chosenIdentity(host, true)).toBeUndefined()
  expect(await chosenIdentity(host)).toBe('once:web')
  stop()
})
