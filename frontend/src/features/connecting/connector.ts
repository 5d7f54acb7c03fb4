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

const ignore = () => {}

export interface Attempt {
  tabId: string
  host: Host
  /** What every command takes that connects to a host. */
  input: {
    hostEntryId: string
    connectionId: string
    overrideIdentityId?: string
    jumpOverrideIdentityIds: Record<string, string>
    hardwareKeyTeamIds: string[]
  }
  /** False once the tab was closed, or tried again. */
  isWanted: () => boolean
}

/** What differs between a terminal and a file session. */
interface SessionKind {
  /** Opens a session and gives it to the tab, in place of the one that the tab had. */
  open: (attempt: Attempt) => Promise<void>
  /** Ends the session of a tab that closes. */
  end: (tab: Tab) => void
}

export type Connector = ReturnType<typeof connectorOf>

/** The way to a host, with its hops, questions and sign-in. What goes wrong on it stands in the tab. */
export function connectorOf(kind: SessionKind) {
  async function connect(tabId: string, host: Host): Promise<void> {
    const identityId = await chosenIdentity(host)
    if (identityId || !needsLogin(host)) return connectAs(kind, tabId, host, identityId)
    askForLogin(tabId, host.username, false)
  }

  return {
    connect,

    /** With what somebody has typed or chosen in the tab. */
    async signIn(tabId: string, host: Host, login: Login): Promise<void> {
      const identityId = await identityFor(host, login)
      forgetLogin(tabId)
      await connectAs(kind, tabId, host, identityId)
    },

    async reconnect(tab: Tab): Promise<void> {
      const host = tab.hostId ? useHosts.getState().hosts.get(tab.hostId) : undefined
      if (!host) throw new Error('The host of this tab is no longer in the vault')
      giveUp(tab.id)
      await connect(tab.id, host)
    },

    /** For a tab that closes. A login that was typed in for its host goes with the host's last tab. */
    disconnect(tab: Tab) {
      giveUp(tab.id)
      kind.end(tab)
      const { hostId } = tab
      const others = useSessionStore
        .getState()
        .getTabs()
        .filter(({ id }) => id !== tab.id)
      if (hostId && !others.some(other => other.hostId === hostId)) void forgetOnce(hostId)
    },
  }
}

/** A tab that is about to connect to the host. */
export function hostTab(type: 'ssh' | 'sftp', host: Host) {
  return {
    title: useSessionStore.getState().generateUniqueTitle(host.name, host.id),
    type,
    status: 'connecting' as const,
    hostId: host.id,
    hostname: host.host,
    username: host.username,
    port: host.port,
  }
}

async function connectAs(kind: SessionKind, tabId: string, host: Host, identityId: string | undefined) {
  const { getTab, updateTab } = useSessionStore.getState()
  const connections = useConnectionStore.getState()
  const connectionId = crypto.randomUUID()
  const isWanted = () => connections.getConnectionId(tabId) === connectionId
  connections.setConnectionId(tabId, connectionId)
  connections.setJumpRoute(tabId, undefined)
  const listeners = listenToConnection(tabId, connectionId, host)
  try {
    await updateTab(tabId, { status: 'connecting', metadata: { errorMessage: null } })
    await Promise.all(listeners)
    if (!isWanted()) return
    const input = {
      hostEntryId: host.id,
      connectionId,
      jumpOverrideIdentityIds: {},
      hardwareKeyTeamIds: [],
      ...(identityId && { overrideIdentityId: identityId }),
    }
    await kind.open({ tabId, host, input, isWanted })
    if (isWanted()) placeHosts([host.id], { lastUsedAt: Date.now() }).catch(ignore)
  } catch (failure) {
    if (!isWanted()) return
    const text = errorText(failure)
    if (text.endsWith('Authentication failed'))
      return askForLogin(tabId, getTab(tabId)?.metadata.username ?? host.username, true)
    await updateTab(tabId, { status: 'error', metadata: { errorMessage: text } }).catch(ignore)
  } finally {
    for (const listener of listeners) void listener.then(release => release()).catch(ignore)
    dropQuestions(connectionId)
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
  updateHost(id, {}).catch(failure => console.error('[Connecting] Could not keep the host key:', failure))

/** Whatever the tab is connecting to, with the questions on the way. */
function giveUp(tabId: string) {
  const connections = useConnectionStore.getState()
  const connectionId = connections.getConnectionId(tabId)
  connections.clearTab(tabId)
  forgetLogin(tabId)
  if (!connectionId) return
  dropQuestions(connectionId)
  void callCommand('ssh_cancel_connection', { connectionId }).catch(ignore)
}
