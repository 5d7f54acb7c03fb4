import { expect, test } from 'vitest'

import { agentOf, agentTabs } from '@/features/session/agent-tabs'
import type { SessionState, Tab } from '@/features/session/types'

import { travel } from './tab-contents'

test("an agent's tab is still one in the window to which it was moved", async () => {
  const tab = { id: 't', type: 'ssh', status: 'disconnected', sshSessionId: 's', panes: null } as Tab
  agentTabs.set(tab.id, { agentName: 'Bot', sessionId: 's' })
  const state = travel.leave(tab, { tabs: { t: tab } } as unknown as SessionState)
  agentTabs.clear() // as in a page of its own
  await travel.arrive(tab, state, () => false)
  expect(agentOf(tab)?.agentName).toBe('Bot')
})
