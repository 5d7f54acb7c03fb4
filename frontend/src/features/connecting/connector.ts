import { errorText, holdKeys } from '@/bridge'
import type { Address } from '@/bridge/commands.gen'
import { wasGivenUp } from '@/bridge/failure-texts'

import { fullName } from '../hosts/full-name'
import { iconIdOf } from '../hosts/icon-id'
import { addressesTo, destinationText, movedText } from '../hosts/route'
import { useHosts } from '../hosts/store'
import type { Host } from '../hosts/types'
import { agentOpening, agentTabs } from '../session/agent-tabs'
import { useConnectionStore, type JumpStep } from '../session/connections'
import { useSessionStore } from '../session/store'
import type { Tab } from '../session/types'
import { fileSessionOf } from '../session/tab-actions'
import { ensureMandatoryUpdateGateAllows } from '../updates/state'
import { attend, cancelAttempt, connectInput, questionAfter, recordUse, type Found } from './attempts'
import { askForLogin, dropQuestion, keepLogin, saveLogin, useLogins, type Login } from './logins'

const ignore = () => {}

export interface Attempt {
  tabId: string
  host: Host
  input: Found['input'] & { destination: Address[] }
  /** False once the tab was closed, or tried again. */
  isWanted: () => boolean
}

/** What differs between a terminal and a file session. */
interface SessionKind {
  type: 'ssh' | 'sftp'
  /**
   * Opens a session and gives it to the tab, in place of the one that the tab had. Tells whether it leads to another
   * machine than that one, if there was one.
   */
  open: (attempt: Attempt) => Promise<boolean | undefined>
  /** Ends the session of a tab that closes. */
  end: (tab: Tab) => void
  /** Ends the session of an attempt, and leaves the tab the one that it had before. */
  abandon?: (tab: Tab) => Promise<void>
}

export type Connector = ReturnType<typeof connectorOf>

/**
 * Connects tabs to hosts, by way of their jump hosts, with the questions to the person and the sign-in. The tab shows
 * what goes wrong.
 */
export function connectorOf(kind: SessionKind) {
  const connect = (tabId: string, host: Host) => connectTab(kind, tabId, host)
  return {
    connect,

    /** Turns a new tab or pane into a terminal or a file tab, and connects it to the host. */
    async takeOver(tabId: string, host: Host): Promise<void> {
      const { title, type: tabType, status, hostId, ...metadata } = hostTab(kind.type, host)
      await holdKeys(
        useSessionStore.getState().updateTab(tabId, { title, tabType, status, hostId, metadata }),
      )
      await connect(tabId, host)
    },

    /** Connects with what somebody has typed or chosen in the tab. */
    signIn: (tabId: string, login: Login) =>
      connectTab(kind, tabId, login.target, login, useLogins.getState().asked[tabId]?.destination),

    async reconnect(tab: Tab): Promise<void> {
      const host = tab.hostId ? useHosts.getState().hosts.get(tab.hostId) : undefined
      if (!host) throw new Error('The host of this tab is no longer in the vault')
      agentTabs.delete(tab.id) // the person's from now on, also if this attempt fails
      await connectTab(kind, tab.id, host)
    },

    /**
     * Ends the attempt of a tab that stays, as somebody has cancelled it or the page that shows its questions closes.
     */
    async abandon(tab: Tab): Promise<void> {
      giveUp(tab.id)
      if (tab.sshSessionId) cancelAttempt(tab.sshSessionId)
      await kind.abandon?.(tab)
      await useSessionStore.getState().updateTab(tab.id, { status: 'error' })
    },

    /** For a tab that closes. */
    disconnect(tab: Tab) {
      giveUp(tab.id)
      kind.end(tab)
    },
  }
}

/** A tab that is about to connect to the host. */
export function hostTab(type: SessionKind['type'], host: Host) {
  return {
    title: useSessionStore.getState().generateUniqueTitle(fullName(host), host.id),
    type,
    status: 'connecting' as const,
    hostId: host.id,
    hostname: host.host,
    username: host.username,
    port: host.port,
  }
}

const connecting = (tab: Tab, host: Host) => ({
  status: 'connecting' as const,
  metadata: {
    errorMessage: null,
    connectionNotice: null,
    hostIcon: iconIdOf(host),
    // A page that is loaded again before the new session has its id finds the text of the last one by this.
    followedSessionId: tab.metadata.followedSessionId ?? tab.sshSessionId ?? null,
  },
})

async function connectTab(
  kind: SessionKind,
  tabId: string,
  host: Host,
  login?: Login,
  destination = addressesTo(host, useHosts.getState().hosts),
) {
  const { getTab, updateTab } = useSessionStore.getState()
  const connections = useConnectionStore.getState()
  const tab = getTab(tabId)
  if (!tab) return
  giveUp(tabId)
  const connectionId = crypto.randomUUID()
  connections.setConnectionId(tabId, connectionId)
  const isWanted = () => connections.getConnectionId(tabId) === connectionId
  let found: Found | undefined
  try {
    await holdKeys(updateTab(tabId, connecting(tab, host)))
    // The update waits for what is unsaved in a lost file session, and only a new one can save it.
    if (!fileSessionOf(tab))
      ensureMandatoryUpdateGateAllows(kind.type === 'ssh' ? 'SSH session' : 'SFTP session')
    if (login) await keepLogin(login)
    found = await connectInput(host, connectionId, agentOpening(tabId) !== undefined)
    if (!isWanted()) return
    if (found.lacking) return await askForLogin(tabId, { host: found.lacking, target: host }, destination)
    await openSession(kind, { tabId, host, input: { ...found.input, destination }, isWanted })
    if (isWanted()) found.typed.forEach(saveLogin)
  } catch (failure) {
    if (!isWanted()) return
    const text = errorText(failure)
    const question = questionAfter(host, text, found)
    if (question) return askForLogin(tabId, question, destination)
    const errorMessage = wasGivenUp(text) ? null : text
    await updateTab(tabId, { status: 'error', metadata: { errorMessage } }).catch(ignore)
  }
}

async function openSession(kind: SessionKind, attempt: Attempt) {
  const { tabId, host, input, isWanted } = attempt
  const notices: string[] = []
  const isOtherMachine = await attend(
    host,
    input.connectionId,
    async () => (isWanted() ? kind.open(attempt) : undefined),
    {
      step: step => noteStep(tabId, step),
      passwordServed(text) {
        notices.push(text)
        const metadata = { connectionNotice: notices.join(' ') }
        useSessionStore.getState().updateTab(tabId, { metadata }).catch(ignore)
      },
    },
  )
  if (!isWanted()) return
  noteDestination(tabId, host.name, notices, isOtherMachine)
  recordUse(host, input.overrideIdentityId)
}

/**
 * Tells when the tab leads elsewhere than its last session did. Somebody else can have changed the host meanwhile, and
 * the person would take another machine for the one that they have worked on. Until they have dismissed the notice, the
 * tab keeps the destination that they know, so that each further connection tells them again.
 */
function noteDestination(
  tabId: string,
  hostName: string,
  notices: readonly string[],
  isOtherMachine: boolean | undefined,
) {
  const { getTab, updateTab } = useSessionStore.getState()
  const { destination: last, knownDestination } = getTab(tabId)?.metadata ?? {}
  // The host can have been changed once more while this connection was being made.
  const destination = destinationText(useConnectionStore.getState().getJumpRoute(tabId) ?? [])
  if (!destination || (destination === last && !knownDestination)) return
  const known = knownDestination ?? (isOtherMachine === false ? undefined : last)
  if (!known || destination === known)
    return void updateTab(tabId, { metadata: { destination, knownDestination: null } }).catch(ignore)
  const connectionNotice = [movedText(hostName, known, destination), ...notices].join(' ')
  updateTab(tabId, { metadata: { destination, knownDestination: known, connectionNotice } }).catch(ignore)
}

function noteStep(tabId: string, step: JumpStep) {
  const connections = useConnectionStore.getState()
  const passed = connections.getJumpRoute(tabId)?.filter(({ hostId }) => hostId !== step.hostId) ?? []
  connections.setJumpRoute(tabId, [...passed, step])
}

/** Cancels whatever the tab is connecting to, and drops its questions. */
function giveUp(tabId: string) {
  const connections = useConnectionStore.getState()
  const connectionId = connections.getConnectionId(tabId)
  connections.clearTab(tabId)
  dropQuestion(tabId)
  if (connectionId) cancelAttempt(connectionId)
}
