import { callCommand, listenEvent } from '@/bridge'

import { connectorOf, hostTab, type Attempt } from '../connecting/connector'
import { updateHost } from '../hosts/store'
import type { Host } from '../hosts/types'
import { useSessionStore } from '../session/store'
import type { Tab } from '../session/types'
import { closeScreen, screenOf } from './screen'

const ignore = () => {}

export const terminalConnector = connectorOf({ open, end })
export const { connect } = terminalConnector

/** Opens a terminal in a tab of its own. */
export async function openTerminal(host: Host): Promise<void> {
  const sessions = useSessionStore.getState()
  const tab = await sessions.createTab(tabFor(host))
  await sessions.setActiveTab(tab.id)
  await connect(tab.id, host)
}

export const tabFor = (host: Host) => hostTab('ssh', host)

async function open({ tabId, host, input, isWanted }: Attempt): Promise<void> {
  const { getTab, updateTab } = useSessionStore.getState()
  const before = getTab(tabId)
  if (before) end(before)
  const sessionId = crypto.randomUUID()
  const screen = screenOf(sessionId)
  screen.begin()
  try {
    const ended = followEnd(tabId, sessionId)
    await Promise.all([screen.ready(), ended.ready])
    await callCommand('ssh_connect_with_vault_entry', {
      input: { ...input, sessionId, sessionLogAllowedTeamIds: [] },
    })
    if (!isWanted()) {
      closeScreen(sessionId)
      return void callCommand('ssh_disconnect', { sessionId }).catch(ignore)
    }
    screen.start()
    await updateTab(tabId, {
      status: ended.hasEnded() ? 'disconnected' : 'connected',
      sshSessionId: sessionId,
    })
    afterConnect(host, sessionId)
  } catch (failure) {
    closeScreen(sessionId)
    throw failure
  }
}

/** A dead host takes its time, so nobody waits. */
function end({ sshSessionId: sessionId }: Tab) {
  if (!sessionId) return
  void callCommand('ssh_disconnect', { sessionId }).catch(ignore)
  closeScreen(sessionId)
}

/** The end of a session can come before the answer of its connect. */
function followEnd(tabId: string, sessionId: string) {
  let ended = false
  const listener = listenEvent(`ssh-disconnected-${sessionId}`, ({ payload }) => {
    ended = true
    void listener.then(release => release()).catch(ignore)
    const tab = useSessionStore.getState().getTab(tabId)
    if (!tab || (tab.sshSessionId && tab.sshSessionId !== sessionId)) return
    void useSessionStore
      .getState()
      .updateTab(tabId, { status: 'disconnected', metadata: { errorMessage: endText(payload) } })
      .catch(ignore)
  })
  return { ready: listener, hasEnded: () => ended }
}

/** After the page was loaded again: its terminals went on without it. */
export async function followRunningSessions() {
  const sessions = useSessionStore.getState()
  await sessions.initialize()
  for (const { id, status, sshSessionId } of sessions.getWindowSessionTabs(sessions.getCurrentWindowId()))
    if (sshSessionId && status === 'connected') void followEnd(id, sshSessionId).ready.catch(ignore)
}

interface SessionEnd {
  exitStatus: number | null
  lost: { kind: string; message?: string } | null
}

const losses: Record<string, string> = {
  timedOut: 'The host stopped responding',
  unreachable: "The host can't be reached",
  reset: 'The connection was reset',
  ended: 'The host closed the connection',
}

export function endText(end: SessionEnd | null): string {
  const { lost, exitStatus } = end ?? { lost: null, exitStatus: null }
  if (lost) return losses[lost.kind] ?? lost.message ?? 'The connection was lost'
  return exitStatus ? `Session ended with status ${exitStatus}` : 'Session ended'
}

function afterConnect(host: Host, sessionId: string) {
  if (host.os) return
  callCommand('ssh_detect_os', { sessionId })
    .then(os => updateHost(host.id, { os: os ?? { id: 'unknown' } }))
    .catch(failure => console.error('[Terminal] Could not learn the system:', failure))
}
