// What only the window can do for an agent. The back end asks, and waits for one answer to each request.

import { callCommand, errorText, listenEvent, until } from '@/bridge'
import type { HostQuestion } from '@/bridge/commands.gen'
import { toast } from '@/ui/notices'

import { isShared, teamOf } from '../account/team-store'
import { connectInput } from '../connecting/attempts'
import { hostTab } from '../connecting/connector'
import { useLogins } from '../connecting/logins'
import { routeOf } from '../hosts/route'
import { useHosts } from '../hosts/store'
import type { Host } from '../hosts/types'
import { useVault } from '../records/vault-store'
import { agentOf, agentTabs, forgetHandedOver } from '../session/agent-tabs'
import { useSessionStore } from '../session/store'
import { activateTab, closePane, closeTabs } from '../session/tab-actions'
import type { Tab } from '../session/types'
import { terminalConnector } from '../terminal/connect'
import { useScreens } from '../terminal/screens'
import { useAgents } from './store'
import { tellTree } from './tree'

const sessions = () => useSessionStore.getState()

/** How many milliseconds an agent waits for its terminal to connect. */
const longestOpening = 120_000

export const answerRequests = () => [
  listenEvent('agents://prepare-host', ({ payload }) => void answer(payload, prepareHost)),
  listenEvent('agents://confirm-route', ({ payload }) => void answer(payload, confirmRoute)),
  listenEvent('agents://open-terminal', ({ payload }) => void openTerminal(payload)),
  forgetHandedOver(),
]

/**
 * Answers a request with what `work` gives, or with its failure. True if it succeeded and the back end still waited.
 */
async function answer({ requestId, hostId }: HostQuestion, work: (host: Host) => unknown): Promise<boolean> {
  try {
    await until(useHosts, ({ status }) => status !== 'loading')
    await until(useVault, ({ status }) => status !== 'loading')
    const value = await work(hostOf(hostId))
    return await callCommand('agents_bridge_answer', { requestId, value })
  } catch (failure) {
    await callCommand('agents_bridge_answer', { requestId, error: errorText(failure) }).catch(() => {})
    return false
  }
}

function hostOf(id: string): Host {
  const host = useHosts.getState().hosts.get(id)
  if (!host) throw new Error('This server is no longer in velith.')
  if (isShared(host.teamId)) throw new Error('AI agents cannot use a server that somebody else has shared.')
  return host
}

async function prepareHost(host: Host) {
  confirmRoute(host)
  const { lacking, input } = await connectInput(host, '', true)
  if (lacking)
    throw new Error(
      `The user has not signed in to "${lacking.name}" for agents. Use open_terminal, which asks them.`,
    )
  // The tree says as whom agents would sign in, and the back end decides whether they may. Before the state was read,
  // none is told.
  await until(useAgents, ({ state }) => state !== undefined)
  await tellTree()
  const { overrideIdentityId, jumpOverrideIdentityIds, loginDigests, hardwareKeyTeamIds } = input
  return { overrideIdentityId, jumpOverrideIdentityIds, loginDigests, hardwareKeyTeamIds }
}

function confirmRoute(host: Host) {
  for (const { teamId } of routeOf(host, useHosts.getState().hosts).map(hostOf))
    if (teamId && !teamOf(teamId)?.policy?.agents)
      throw new Error('A team on the way to this server does not allow AI agents.')
  return null
}

/**
 * How long an agent opens no terminal, in milliseconds, once somebody has said no to what one of its terminals needed.
 * Its questions would otherwise come again and again, and keep them from the settings.
 */
const pauseAfterNo = 60_000
/** When that was, by the agents' names. */
const refusedAt = new Map<string, number>()

async function openTerminal(request: HostQuestion) {
  const { agentName } = request
  let tabId = ''
  const isTaken = await answer(request, async host => {
    confirmRoute(host)
    if (Date.now() - (refusedAt.get(agentName) ?? 0) < pauseAfterNo)
      throw new Error('The user has just said no to one of your terminals. Ask them before you try again.')
    tabId = (await sessions().createTabBehind(hostTab('ssh', host))).id
    agentTabs.set(tabId, { agentName })
    closeOldest()
    await terminalConnector.connect(tabId, host)
    const asked = useLogins.getState().asked[tabId]
    if (asked)
      toast.info(`${agentName} waits for your sign-in to ${asked.host.name}`, {
        action: { label: 'Show', onClick: () => activateTab(tabId) },
      })
    return { sessionId: await Promise.race([sessionOf(tabId), tooLate()]) }
  })
  const tab = sessions().getTab(tabId)
  if (isTaken && tab?.sshSessionId) agentTabs.set(tabId, { agentName, sessionId: tab.sshSessionId })
  else agentTabs.delete(tabId)
  if (isTaken || !tabId) return
  if (!tab || (tab.status === 'error' && !tab.metadata.errorMessage)) refuse(agentName)
  if (!tab) return
  // Somebody may be typing a password there, or commands, if they have signed in too late. If the tab went, the rest of
  // it would go to the terminal beside it.
  if (tab.status === 'error' || !isInSight(tab)) close(tab)
  else if (tab.status === 'connecting') await terminalConnector.abandon(tab)
}

const isInSight = ({ id }: Tab) => (sessions().getPaneRoot(id)?.id ?? id) === sessions().getActiveTab()?.id

/** Somebody has said no, or closed the tab. They needn't do so for each terminal that the agent is opening. */
function refuse(agentName: string) {
  refusedAt.set(agentName, Date.now())
  for (const [id, agent] of agentTabs) {
    const tab = sessions().getTab(id)
    if (tab && agent.agentName === agentName && !agent.sessionId) close(tab)
  }
}

function close(tab: Tab) {
  if (sessions().getPaneRoot(tab.id)?.panes) closePane(tab)
  else closeTabs([tab])
}

/** How many tabs of agents' ended terminals stay open: one agent could open and close terminals without end. */
const mostEnded = 20

function closeOldest() {
  const { getTab, getActiveTab } = sessions()
  const ended: Tab[] = []
  for (const [id, { sessionId }] of agentTabs) {
    if (!sessionId) continue
    const tab = getTab(id)
    // Somebody has connected this tab anew since, and may still want to read it.
    if (!tab || !agentOf(tab)) agentTabs.delete(id)
    else if (tab.status === 'disconnected' && id !== getActiveTab()?.id) ended.push(tab)
  }
  ended.slice(0, -mostEnded).forEach(close)
}

const tooLate = () =>
  new Promise<never>((_, fail) => {
    setTimeout(() => fail(new Error('Nobody signed in to the server in time.')), longestOpening)
  })

/** Waits until the tab has connected. While its sign-in card is open, its status stays "connecting". */
async function sessionOf(tabId: string): Promise<string> {
  await until(useSessionStore, ({ getTab }) => getTab(tabId)?.status !== 'connecting')
  const tab = sessions().getTab(tabId)
  const screen = useScreens.getState().screens[tab?.sshSessionId ?? '']
  if (tab?.status !== 'connected' || !screen)
    throw new Error(tab?.metadata.errorMessage ?? 'The terminal was closed before it had connected.')
  await screen.sized
  return screen.sessionId
}
