import { callCommand, errorText, listenEvent, type Release } from '@/bridge'

import { placeHosts, updateHost, useHosts } from '../hosts/store'
import type { Host } from '../hosts/types'
import { askAboutKey, dropQuestions } from '../prompts/host-key-store'
import { useConnectionStore } from '../session/connections'
import { useSessionStore } from '../session/store'
import type { Tab } from '../session/types'
import {
  askForLogin,
  chosenIdentity,
  forgetLogin,
  forgetOnce,
  identityFor,
  needsLogin,
  type Login,
} from './logins'
import { closeScreen, screenOf } from './screen'

const ignore = () => {}

/** Opens a terminal in a tab of its own. */
export async function openTerminal(host: Host): Promise<void> {
  const sessions = useSessionStore.getState()
  const tab = await sessions.createTab(tabFor(host))
  await sessions.setActiveTab(tab.id)
  await connect(tab.id, host)
}

export const tabFor = (host: Host) => ({
  title: useSessionStore.getState().generateUniqueTitle(host.name, host.id),
  type: 'ssh' as const,
  status: 'connecting' as const,
  hostId: host.id,
  hostname: host.host,
  username: host.username,
  port: host.port,
})

/** Connects the tab to the host. What goes wrong stands in the tab. */
export async function connect(tabId: string, host: Host): Promise<void> {
  const identityId = await chosenIdentity(host)
  if (identityId || !needsLogin(host)) return connectAs(tabId, host, identityId)
  askForLogin(tabId, host.username, false)
}

/** With what somebody has typed or chosen in the tab. */
export async function signIn(tabId: string, host: Host, login: Login): Promise<void> {
  const identityId = await identityFor(host, login)
  forgetLogin(tabId)
  await connectAs(tabId, host, identityId)
}

async function connectAs(tabId: string, host: Host, overrideIdentityId: string | undefined): Promise<void> {
  const { updateTab } = useSessionStore.getState()
  const connections = useConnectionStore.getState()
  const connectionId = crypto.randomUUID()
  const sessionId = crypto.randomUUID()
  const screen = screenOf(sessionId)
  screen.begin()
  connections.setConnectionId(tabId, connectionId)
  connections.setJumpRoute(tabId, undefined)
  const listeners = listenToConnection(tabId, connectionId, host)
  const release = () => {
    for (const listener of listeners) void listener.then(release => release()).catch(ignore)
    dropQuestions(connectionId)
  }
  try {
    await updateTab(tabId, { status: 'connecting', metadata: { errorMessage: null } })
    await Promise.all([screen.ready(), ...listeners])
    const ended = followEnd(tabId, sessionId)
    await ended.ready
    await callCommand('ssh_connect_with_vault_entry', {
      input: {
        hostEntryId: host.id,
        connectionId,
        sessionId,
        jumpOverrideIdentityIds: {},
        hardwareKeyTeamIds: [],
        sessionLogAllowedTeamIds: [],
        ...(overrideIdentityId && { overrideIdentityId }),
      },
    })
    // The tab was closed, or tried again, meanwhile.
    if (connections.getConnectionId(tabId) !== connectionId) {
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
    const text = errorText(failure)
    if (connections.getConnectionId(tabId) !== connectionId) return
    if (text.endsWith('Authentication failed')) {
      const { username } = useSessionStore.getState().getTab(tabId)?.metadata ?? {}
      return askForLogin(tabId, username ?? host.username, true)
    }
    await updateTab(tabId, { status: 'error', metadata: { errorMessage: text } }).catch(ignore)
  } finally {
    release()
  }
}

function listenToConnection(tabId: string, connectionId: string, host: Host): Promise<Release>[] {
  const connections = useConnectionStore.getState()
  return [
    listenEvent('ssh-jump-progress', ({ payload: step }) => {
      if (step.connectionId !== connectionId) return
      const route = useConnectionStore.getState().getJumpRoute(tabId) ?? []
      const at = route.findIndex(({ hostId }) => hostId === step.hostId)
      connections.setJumpRoute(tabId, at < 0 ? [...route, step] : route.with(at, step))
    }),
    listenEvent(`ssh-fingerprint-question-${connectionId}`, ({ payload }) => askAboutKey(payload)),
    listenEvent(`ssh-fingerprint-mismatch-${connectionId}`, ({ payload }) => askAboutKey(payload)),
    ...[host.id, ...(host.jumpHostIds ?? [])].flatMap(id => [
      listenEvent(`ssh-fingerprint-saved-${id}`, () => void storeTrustedKey(id)),
      listenEvent(`ssh-fingerprint-updated-${id}`, () => void storeTrustedKey(id)),
    ]),
  ]
}

/** The back end knows the key by now; the host's record keeps it for other devices. */
const storeTrustedKey = (id: string) =>
  updateHost(id, {}).catch(failure => console.error('[Terminal] Could not keep the host key:', failure))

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
  placeHosts([host.id], { lastUsedAt: Date.now() }).catch(ignore)
  if (host.os) return
  callCommand('ssh_detect_os', { sessionId })
    .then(os => updateHost(host.id, { os: os ?? { id: 'unknown' } }))
    .catch(failure => console.error('[Terminal] Could not learn the system:', failure))
}

/** Ends whatever the tab is connected to or connecting to; a dead host takes its time, so nobody waits. */
function hangUp(tab: Tab) {
  const connections = useConnectionStore.getState()
  const connectionId = connections.getConnectionId(tab.id)
  connections.clearTab(tab.id)
  forgetLogin(tab.id)
  if (connectionId) {
    dropQuestions(connectionId)
    void callCommand('ssh_cancel_connection', { connectionId }).catch(ignore)
  }
  if (tab.sshSessionId) {
    const sessionId = tab.sshSessionId
    void callCommand('ssh_disconnect', { sessionId }).catch(ignore)
    closeScreen(sessionId)
  }
}

/** For a tab that closes. A login that was typed in for its host goes with the host's last tab. */
export function disconnect(tab: Tab) {
  hangUp(tab)
  const { hostId } = tab
  const others = useSessionStore
    .getState()
    .getTabs()
    .filter(({ id }) => id !== tab.id)
  if (hostId && !others.some(other => other.hostId === hostId)) void forgetOnce(hostId)
}

export async function reconnect(tab: Tab): Promise<void> {
  const host = tab.hostId ? useHosts.getState().hosts.get(tab.hostId) : undefined
  if (!host) throw new Error('The host of this tab is no longer in the vault')
  hangUp(tab)
  await connect(tab.id, host)
}
