// Hands the teams' policies to the parts of the back end that hold them in memory.
import { callCommand } from '@/bridge'

import { teamIdsWhere, teamOf, useTeamStore } from '../account/team-store'

/** Each list is sent when it differs from the last. Gives the function that ends it. */
export function followPolicies(): () => void {
  const sent = { forbidden: '[]', agents: '[]' }
  const turns: Record<keyof typeof sent, Promise<unknown>> = {
    forbidden: Promise.resolve(),
    agents: Promise.resolve(),
  }
  const send = <T>(name: keyof typeof sent, list: T[], call: (list: T[]) => Promise<unknown>) => {
    const text = JSON.stringify(list)
    if (sent[name] === text) return
    sent[name] = text
    // Calls can overtake each other, and a list that allows what was taken back must not arrive last.
    turns[name] = turns[name]
      .then(() => call(list))
      .catch(failure => console.error("[Teams] Could not apply a team's policy:", failure))
  }
  const sendAll = () => {
    send(
      'forbidden',
      teamIdsWhere(policy => !policy?.sessionLogs),
      teamIds => callCommand('ssh_session_logs_forbid', { teamIds }),
    )
    send(
      'agents',
      teamIdsWhere(policy => policy?.agents).map(id => ({ id, limits: teamOf(id)!.policy!.agents!.limits })),
      teams => callCommand('agents_set_team_policy', { teams }),
    )
  }
  // A page that was loaded again doesn't know what the one before has sent.
  if (useTeamStore.getState().teams.length > 0) sent.forbidden = sent.agents = ''
  sendAll()
  return useTeamStore.subscribe(sendAll)
}
