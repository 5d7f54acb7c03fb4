import { expect, test, vi } from 'vitest'

import { fakeShell } from '@/bridge/fake-shell'
import { toast } from '@/ui/notices'

import { followState, readState, useAgents } from './store'

test('who may have got the keys of agents is told at a start or an unlock, once for each port', async () => {
  const warn = vi.spyOn(toast, 'warning')
  const taken = {
    enabled: true,
    port: 1,
    keys: [{}],
    listenError: 'Port 1 is taken',
    approvals: [],
    terminals: [],
  }
  const starts: [state: object, notices: number][] = [
    [{ ...taken, listenError: undefined }, 0],
    [{ ...taken, keys: [] }, 0],
    [taken, 1],
    [taken, 1],
    [{ ...taken, port: 2 }, 2],
  ]
  let state = {}
  fakeShell(command => (command === 'agents_get_state' ? state : 1))
  for (const [index, [next, notices]] of starts.entries()) {
    state = next
    const { stop } = followState()
    readState()
    await vi.waitFor(() => expect(useAgents.getState().state).toBeDefined())
    expect(warn, `start ${index}`).toHaveBeenCalledTimes(notices)
    // What the person does in the settings says itself what is wrong.
    state = { ...taken, port: 3 }
    readState()
    await vi.waitFor(() => expect(useAgents.getState().state?.port).toBe(3))
    expect(warn).toHaveBeenCalledTimes(notices)
    stop()
  }
})
