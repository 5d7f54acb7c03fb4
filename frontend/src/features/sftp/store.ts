import { create } from 'zustand'

import { callCommand, emitEvent, errorText, listenEvent } from '@/bridge'
import type { SftpSessionInfo } from '@/bridge/commands.gen'
import { meansLost } from '@/bridge/failure-texts'

import { fullName } from '../hosts/full-name'
import { useHosts } from '../hosts/store'
import { useSessionStore } from '../session/store'
import { fileSessionOf } from '../session/tab-actions'
import type { Tab } from '../session/types'

export interface FileSession {
  info: SftpSessionInfo
  hostId: string
  hostName: string
  /** The tab or pane that shows it. */
  tabId: string
  isLost: boolean
}

/** The file sessions of this window, by their ids. */
export const useFileSessions = create<{ sessions: Readonly<Record<string, FileSession>> }>(() => ({
  sessions: {},
}))

const ignore = () => {}

export const putSession = (session: FileSession) =>
  useFileSessions.setState(({ sessions }) => ({
    sessions: { ...sessions, [session.info.sessionId]: session },
  }))

export const getSession = (sessionId: string): FileSession | undefined =>
  useFileSessions.getState().sessions[sessionId]

/** Learns of a session from its tab's record, which outlives the page. */
export function restoreSession({ id, title, status, hostId, sftpSessionId, metadata }: Tab) {
  if (!sftpSessionId || !hostId || getSession(sftpSessionId)) return
  const host = useHosts.getState().hosts.get(hostId)
  putSession({
    info: {
      sessionId: sftpSessionId,
      remoteHome: metadata.remoteHome ?? '/',
      hostname: metadata.hostname ?? '',
      username: metadata.username ?? '',
      port: metadata.port ?? 22,
      privilegeMode: metadata.privilegeMode === 'elevated' ? 'elevated' : 'standard',
      elevatedVia: (['sudo', 'doas'] as const).find(tool => tool === metadata.elevatedVia),
    },
    hostId,
    hostName: host ? fullName(host) : title,
    tabId: id,
    isLost: status !== 'connected',
  })
}

const tabsOf = (sessionId: string) =>
  useSessionStore
    .getState()
    .getTabs()
    .filter(tab => fileSessionOf(tab) === sessionId)

/** The host of a session whose tabs can be in other windows. */
export function hostOf(sessionId: string) {
  const [tab] = tabsOf(sessionId)
  const host = useHosts.getState().hosts.get(tab?.hostId ?? '')
  return {
    host,
    name: host ? fullName(host) : (tab?.metadata.hostname ?? ''),
    username: tab?.metadata.username,
  }
}

/**
 * Notes in the records of the session's tabs, editors among them, whether it is root: a page that is loaded again reads
 * it there, and so do editors in other windows.
 */
export function keepPrivilege(
  sessionId: string,
  { privilegeMode, elevatedVia }: Pick<SftpSessionInfo, 'privilegeMode' | 'elevatedVia'>,
) {
  const metadata = { privilegeMode, elevatedVia: elevatedVia ?? null }
  const { updateTab } = useSessionStore.getState()
  return Promise.all(tabsOf(sessionId).map(({ id }) => updateTab(id, { metadata })))
}

/** For a session whose file tab can be in another window, or closed. */
export async function announcePrivilege(info: SftpSessionInfo) {
  await keepPrivilege(info.sessionId, info)
  await emitEvent('sftp://privilege-switched', info)
}

/** Forgets the session in this window. It stays open for another one. */
export const dropSession = (sessionId: string) =>
  useFileSessions.setState(({ sessions: { [sessionId]: _, ...sessions } }) => ({ sessions }))

/**
 * Closes the session. A dead host takes its time, so nobody waits. What other programs have open through it goes on
 * through the next one, if there is one.
 */
export function closeSession(sessionId: string, nextSessionId: string | null = null) {
  dropSession(sessionId)
  void callCommand('sftp_close_session', { sessionId, nextSessionId }).catch(ignore)
}

function noteLoss(sessionId: string) {
  const session = getSession(sessionId)
  if (!session || session.isLost) return
  putSession({ ...session, isLost: true })
  void useSessionStore.getState().updateTab(session.tabId, { status: 'disconnected' }).catch(ignore)
}

/** Notes the loss of sessions that are idle: on others a failed request tells of it. */
export const followLosses = () => listenEvent('sftp-session-lost', ({ payload }) => noteLoss(payload))

/** A failed request can tell sooner than the event above that the session is gone. */
export function noteFailure(sessionId: string, text: string) {
  if (meansLost(text)) noteLoss(sessionId)
}

/** Passes a server's answer on. A failure may be the first sign that the session is lost, and that is noted. */
export async function askServer<T>(sessionId: string, answer: Promise<T>): Promise<T> {
  try {
    return await answer
  } catch (failure) {
    noteFailure(sessionId, errorText(failure))
    throw failure
  }
}

type Reconnect = (session: FileSession) => Promise<void>

let reconnect: Reconnect = async () => {}

/** Called by the feature that opens sessions: this file can't import it, since it imports this one. */
export const setReconnect = (way: Reconnect) => void (reconnect = way)

const returning = new Map<string, Promise<void>>()

export const isReturning = (sessionId: string) => returning.has(sessionId)

/**
 * Reconnects a lost session, for example to upload a save again. The session may still be lost afterwards, and its tab
 * then says why.
 */
export async function bringBack(sessionId: string): Promise<void> {
  const session = getSession(sessionId)
  if (!session?.isLost) return
  if (!returning.has(sessionId))
    returning.set(
      sessionId,
      reconnect(session).finally(() => returning.delete(sessionId)),
    )
  await returning.get(sessionId)
}

export type ChangedFolder = { folder: string } & ({ sessionId: string } | { local: true })

const readers = new Set<(changed: ChangedFolder) => void>()

/** Every pane that shows this folder, or one inside it, reads it again. Calls in quick succession cost little. */
export function readAgain(changed: ChangedFolder) {
  for (const reader of readers) reader(changed)
}

export function onFolderChanged(reader: (changed: ChangedFolder) => void) {
  readers.add(reader)
  return () => void readers.delete(reader)
}
