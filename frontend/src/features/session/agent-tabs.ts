import type { Tab } from './types'

/** The tabs that agents have opened, with the session that the agent has there: none until it has connected. */
export const agentTabs = new Map<string, string | undefined>()

/** Whether an agent has the tab's terminal, and not a person who took it over or connected the tab anew. */
export const belongsToAgent = ({ id, sshSessionId }: Tab) =>
  agentTabs.has(id) && (agentTabs.get(id) ?? sshSessionId) === sshSessionId
