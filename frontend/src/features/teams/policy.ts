// Hands the teams' policies to the parts of the back end that hold them in memory.
import { callCommand } from '@/bridge'

import { teamIdsWhere, teamOf, useTeamStore } from '../account/team-store'

/**
 * Tells the back end which teams forbid session logs and which allow agents, whenever one of these lists has changed.
 * Gives a function to stop that.
 */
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
  // If the page was loaded again, it doesn't know what it has sent before, so it sends both lists.
  if (useTeamStore.getState().teams.length > 0) sent.forbidden = sent.agents = ''
  sendAll()
  return useTeamStore.subscribe(sendAll)
}
