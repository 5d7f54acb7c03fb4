import { listenEvent } from '@/bridge'
import type { TerminalInfo } from '@/bridge/commands.gen'

import { useSessionStore } from './store'
import type { Tab } from './types'

export interface AgentTab {
  agentName: string
  /** None until the terminal has connected. */
  sessionId?: string
}

/** The tabs that agents have opened, by their ids. */
export const agentTabs = new Map<string, AgentTab>()

/** Notes the agents' tabs again in a page that was loaded anew. */
export async function recallAgentTabs(terminals: readonly TerminalInfo[]) {
  const { initialize, getTabs } = useSessionStore.getState()
  await initialize()
  for (const { sessionId, agentName, takenOver } of terminals) {
    const tab = getTabs().find(({ sshSessionId }) => sshSessionId === sessionId)
    if (tab && !takenOver) agentTabs.set(tab.id, { agentName, sessionId })
  }
}

/** Forgets the terminals that somebody takes over, so that their tabs stay open after their sessions have ended. */
export const forgetHandedOver = () =>
  listenEvent('agents://terminal-handed-over', ({ payload }) => {
    for (const [id, { sessionId }] of agentTabs) if (sessionId === payload) agentTabs.delete(id)
  })

/** The agent that has the tab's terminal. None once a person has taken it over or connected the tab anew. */
export function agentOf({ id, sshSessionId }: Tab): AgentTab | undefined {
  const agent = agentTabs.get(id)
  return agent && (agent.sessionId ?? sshSessionId) === sshSessionId ? agent : undefined
}

/** The name of the agent for which the tab is connecting for the first time. */
export function agentOpening(tabId: string): string | undefined {
  const agent = agentTabs.get(tabId)
  return agent && !agent.sessionId ? agent.agentName : undefined
}

/** The name of the agent for whose terminal this connection is made. */
export function agentOfConnection(connectionId: string): string | undefined {
  const tab = useSessionStore
    .getState()
    .getTabs()
    .find(({ sshSessionId }) => sshSessionId === connectionId)
  return tab && agentOf(tab)?.agentName
}
