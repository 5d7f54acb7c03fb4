import { create } from 'zustand'

import { isAboutLogin, ownEnd } from '@/bridge/failure-texts'

import { reportFailure } from '@/ui/notices'

import { routeOf } from '../hosts/route'
import { useHosts } from '../hosts/store'
import { usePrompts } from '../prompts/store'
import { agentOf } from '../session/agent-tabs'
import { useConnectionStore } from '../session/connections'
import { useSessionStore } from '../session/store'
import { isClosing, panesOf, reconnectTab } from '../session/tab-actions'
import type { Tab } from '../session/types'
import { hostOfFailure } from './attempts'
import { useLogins } from './logins'

export const hasEndedByItself = ({ type, status, metadata: { errorMessage } }: Tab) =>
  status === 'disconnected' && type !== 'sftp' && (errorMessage ?? ownEnd).startsWith(ownEnd)

/**
 * The tabs and panes of this window that the network has cut off, or that it has kept from connecting. Those in sight
 * come first. Agents' tabs aren't among them, since they would come back as the person's.
 */
export function lostTabs(): Tab[] {
  const { currentWindowId, getWindowSessionTabs, getActiveTab } = useSessionStore.getState()
  const active = getActiveTab()
  const inSight = active ? panesOf(active) : []
  const others = getWindowSessionTabs(currentWindowId).filter(tab => !inSight.includes(tab))
  return [...inSight, ...others].filter(tab => {
    const { errorMessage } = tab.metadata
    if (tab.id in useLogins.getState().asked || isClosing(tab.id) || agentOf(tab)) return false
    if (tab.status === 'error') return errorMessage !== null && !isAboutLogin(errorMessage)
    return tab.status === 'disconnected' && !hasEndedByItself(tab)
  })
}

export const useReconnecting = create(() => ({ isReconnecting: false }))

/** After this time, in ms, a host that can't be reached no longer holds up the tabs of other hosts. */
const patience = 5000
/** The same for a host that doesn't answer to the sign-in. An honest one can take this long. */
const patienceWithSignIn = 30_000

/** Resolves when the attempt has ended, or doesn't get through to its host. */
async function mayBePassed(tabId: string, attempt: Promise<void>) {
  let hasEnded = false
  void attempt.then(() => (hasEnded = true))
  const end = Date.now() + patienceWithSignIn
  const isSigningIn = () =>
    Date.now() < end && useConnectionStore.getState().getJumpRoute(tabId)?.at(-1)?.stage === 'verified'
  do await Promise.race([attempt, new Promise(resolve => setTimeout(resolve, patience))])
  while (!hasEnded && (isSigningIn() || usePrompts.getState().prompts.length > 0))
}

/**
 * Reconnects all lost tabs, each in one attempt. They begin one after the other, and none does any more once a sign-in
 * was refused or somebody has said no: many hosts may take the same password, and lock an account that comes with an old
 * one again and again. Where a host wasn't reached, the other tabs that lead through it aren't tried.
 */
export async function reconnectAll() {
  if (useReconnecting.getState().isReconnecting) return
  useReconnecting.setState({ isReconnecting: true })
  const { hosts } = useHosts.getState()
  const routeTo = ({ hostId }: Tab) => routeOf(hosts.get(hostId ?? '')!, hosts)
  const unreached = new Set<string>()
  let isOver = false
  let turn: Promise<unknown> = Promise.resolve()

  async function connect(tab: Tab) {
    if (isOver || routeTo(tab).some(id => unreached.has(id)) || !lostTabs().some(({ id }) => id === tab.id))
      return
    await reconnectTab(tab).catch(reportFailure('Could not connect'))
    const { status, metadata } = useSessionStore.getState().getTab(tab.id) ?? {}
    if (!status || status === 'connected') return
    const asked = useLogins.getState().asked[tab.id]
    const failure = metadata?.errorMessage ?? ''
    isOver ||= asked ? asked.refusal !== undefined : !failure || isAboutLogin(failure)
    unreached.add((asked?.host ?? hostOfFailure(hosts.get(tab.hostId!)!, failure)).id)
  }

  // Tabs whose ways begin at the same host wait for each other to the end, so that a question about it comes once.
  const lines = Map.groupBy(
    lostTabs().filter(({ hostId }) => hosts.has(hostId ?? '')),
    tab => routeTo(tab)[0],
  )
  const connectLine = async (line: Tab[]) => {
    for (const tab of line) {
      const attempt = turn.then(() => connect(tab))
      turn = turn.then(() => mayBePassed(tab.id, attempt))
      await attempt
    }
  }
  await Promise.all([...lines.values()].map(connectLine))
  useReconnecting.setState({ isReconnecting: false })
}
