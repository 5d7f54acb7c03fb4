import { expect, test, vi } from 'vitest'

import { fakeShell } from '@/bridge/fake-shell'

import { useTeamStore, type Team } from '../account/team-store'
import { followPolicies } from './policy'

test('what a team has taken back is never overtaken by what it allowed before', async () => {
  const answers: ((value: null) => void)[] = []
  const shell = fakeShell(command =>
    command === 'agents_set_team_policy' ? new Promise(answer => answers.push(answer)) : null,
  )
  const sent = () =>
    shell.calls.flatMap(({ command, args }) => (command === 'agents_set_team_policy' ? [args] : []))
  const show = (agents: object | null) =>
    useTeamStore.setState({ teams: [{ id: 't', policy: { sessionLogs: true, agents } } as Team] })

  followPolicies()
  show({})
  show(null)
  await vi.waitFor(() => expect(sent()).toEqual([{ teams: [{ id: 't' }] }]))
  answers[0]!(null)
  await vi.waitFor(() => expect(sent()).toEqual([{ teams: [{ id: 't' }] }, { teams: [] }]))
})
