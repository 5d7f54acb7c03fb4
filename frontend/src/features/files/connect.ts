import { callCommand } from '@/bridge'
import type { SftpSessionInfo } from '@/bridge/commands.gen'
import { reportFailure, toast } from '@/ui/notices'
import { counted } from '@/ui/words'

import { useAccount } from '../account/store'
import { connectorOf, hostTab, type Attempt } from '../connecting/connector'
import { followSession as editorsFollow, getFile, isOpening } from '../editor/store'
import { fullName } from '../hosts/full-name'
import type { Host } from '../hosts/types'
import { copiesOf, forgetCopies, handOverCopies, stopCopiesOf, takeCopies } from '../programs/copies'
import { ask } from '../prompts/store'
import { focusPane } from '../session/focus'
import { useSessionStore } from '../session/store'
import { activateTab, fileSessionOf, isClosing } from '../session/tab-actions'
import type { Tab } from '../session/types'
import { nameOf } from '../sftp/paths'
import { cancelUnfinished, followSession as transfersFollow, resumableCount } from '../transfers/store'
import { browseSession, closeAllBrowsers, remoteBrowser } from './browsers'
import { finishElevation } from './privilege'
import {
  closeSession,
  dropSession,
  getSession,
  putSession,
  restoreSession,
  setReconnect,
  useFileSessions,
} from '../sftp/store'

export const filesConnector = connectorOf({ type: 'sftp', open, end })

/** Gives an editor a session of its own when its file tab is in another window, or closed. */
export const editorConnector = connectorOf({ type: 'sftp', open: openForEditor, end })

/** Opens a host's files in a tab of their own. */
export async function openFiles(host: Host, localCurrentDirectory?: string): Promise<void> {
  const sessions = useSessionStore.getState()
  const tab = await sessions.createTab({ ...hostTab('sftp', host), localCurrentDirectory })
  await Promise.all([sessions.setActiveTab(tab.id), filesConnector.connect(tab.id, host)])
}

export async function openFilesBeside(pane: Tab, host: Host): Promise<void> {
  // If the host was edited since the terminal connected, the files say that they are another machine's.
  const tab = { ...hostTab('sftp', host), destination: pane.metadata.destination }
  const created = await useSessionStore.getState().splitPane(pane.id, 'row', tab)
  focusPane(created.id)
  await filesConnector.connect(created.id, host)
}

/** What belongs to the session and isn't done: unsaved texts, copies in other programs, and transfers. */
function openWork(sessionId: string): string[] {
  const { getTabs, getCurrentWindowTabs } = useSessionStore.getState()
  const here = getCurrentWindowTabs()
  // Only the page of an editor's own window knows whether the editor holds changes.
  const mayBeUnsaved = ({ id }: Tab) => getFile(id)?.isDirty ?? !here.some(tab => tab.id === id)
  const editors = getTabs().filter(
    tab => tab.type === 'file-editor' && fileSessionOf(tab) === sessionId && mayBeUnsaved(tab),
  )
  const transfers = resumableCount(sessionId)
  return [
    ...new Set([
      ...editors.map(({ title }) => title),
      ...copiesOf(sessionId).map(({ remotePath }) => nameOf(remotePath)),
    ]),
    ...(transfers > 0 ? [counted(transfers, 'transfer')] : []),
  ]
}

/**
 * A new session takes over the transfers, unsaved texts and copies in other programs of the tab's last one. On another
 * machine it does so only if the person wants that.
 */
async function openSession({ tabId, host, input }: Attempt): Promise<SftpSessionInfo> {
  const present = useSessionStore.getState().getTab(tabId)
  const continues = present && fileSessionOf(present)
  const info = await callCommand('sftp_open_session', {
    input: { ...input, ...(continues && { continues }) },
  })
  const work = continues && info.isOtherMachine ? openWork(continues) : []
  const question = { about: 'otherMachine', hostName: fullName(host), work } as const
  if (work.length === 0 || (await ask(input.connectionId, question))) return info
  closeSession(info.sessionId)
  throw new Error('Connection cancelled')
}

async function open(attempt: Attempt) {
  const { tabId, host, input, isWanted } = attempt
  const { getTab, updateTab } = useSessionStore.getState()
  // If the page is loaded again meanwhile, it finds this id in the tab's record and can end the attempt.
  await updateTab(tabId, { sshSessionId: input.connectionId })
  if (!isWanted()) return undefined
  const info = await openSession(attempt)
  const { sessionId, remoteHome, hostname, username, port, privilegeMode } = info
  const tab = getTab(tabId)
  if (!isWanted() || !tab) return void closeSession(sessionId)

  const session = { info, hostId: host.id, hostName: fullName(host), tabId, isLost: false }
  const currentDirectory = tab.metadata.currentDirectory ?? remoteHome
  putSession(session)
  browseSession(session, currentDirectory)
  try {
    await updateTab(tabId, {
      status: 'connected',
      sftpSessionId: sessionId,
      metadata: { remoteHome, currentDirectory, hostname, username, port, privilegeMode, elevatedVia: null },
    })
  } catch (failure) {
    closeSession(sessionId)
    throw failure
  }
  if (!isWanted()) return void closeSession(sessionId)
  const before = tab.sftpSessionId
  if (!before) return undefined
  transfersFollow(before, sessionId)
  editorsFollow(useSessionStore.getState().getTabs(), before, info)
  handOverCopies(before, sessionId)
  return info.isOtherMachine
}

async function openForEditor(attempt: Attempt) {
  const { tabId, input, isWanted } = attempt
  const { getTab, getTabs, getCurrentWindowTabs, updateTab } = useSessionStore.getState()
  await updateTab(tabId, { sshSessionId: input.connectionId })
  if (!isWanted()) return undefined
  const info = await openSession(attempt)
  const before = getTab(tabId)?.metadata.fileSessionId
  if (!isWanted() || !before) return void closeSession(info.sessionId)
  editorsFollow(getCurrentWindowTabs(), before, info)
  await updateTab(tabId, { status: 'connected' })
  if (!getTabs().some(tab => fileSessionOf(tab) === before)) closeSession(before)
  return info.isOtherMachine
}

/**
 * Reconnects a file tab, and shows it when somebody has to do something there. That can take half a minute, and whoever
 * types elsewhere by then gets a notice: what is meant for a terminal must not go to this server as a password.
 */
export async function reconnectFiles(tabId: string): Promise<void> {
  const { getTab, getPaneRoot, setActiveTab } = useSessionStore.getState()
  const tab = getTab(tabId)
  if (!tab) return
  const attempt = new AbortController()
  let hasGoneOn = false
  for (const type of ['keydown', 'mousedown'])
    addEventListener(type, () => (hasGoneOn = true), { capture: true, signal: attempt.signal })
  await filesConnector.reconnect(tab).finally(() => attempt.abort())
  const root = getPaneRoot(tabId)
  const { status, metadata } = getTab(tabId) ?? {}
  if (!root || isClosing(tabId) || status === 'connected') return
  if (status === 'error' && !metadata?.errorMessage) return // whoever has just said "Not now" knows it
  if (!hasGoneOn) return void (await setActiveTab(root.id))
  if (useSessionStore.getState().getActiveTab()?.id !== root.id)
    toast.info(`The files of ${tab.title} are not connected`, {
      action: { label: 'Show', onClick: () => activateTab(root.id) },
    })
}

setReconnect(({ tabId }) => reconnectFiles(tabId))

const ending = new Set<Promise<unknown>>()

/** Resolves once the back end was told to end the closed tabs' transfers and sessions. The page must not end before. */
export const fileSessionsEnded = () => Promise.allSettled(ending)

/** The transfers end with their file tab, the session with the last tab of any window that names it. */
function end(tab: Tab) {
  const sessionId = fileSessionOf(tab)
  if (!sessionId) return
  const tabs = useSessionStore.getState().getTabs()
  const isShared =
    isOpening(sessionId) ||
    tabs.some(other => other.id !== tab.id && !isClosing(other.id) && fileSessionOf(other) === sessionId)
  if (isShared && tab.type === 'file-editor') return
  // The transfers are cancelled before the session closes: otherwise they would end as failed.
  const ended: Promise<void> = Promise.allSettled([
    cancelUnfinished(sessionId),
    stopCopiesOf(sessionId),
  ]).then(() => {
    ending.delete(ended)
    if (isShared) dropSession(sessionId)
    else closeSession(sessionId)
  })
  ending.add(ended)
}

/** Shows the files of a tab whose session began in another window, or before this page was loaded again. */
export function takeOverFileTab(tab: Tab) {
  if (!tab.sftpSessionId || getSession(tab.sftpSessionId)) return
  restoreSession(tab)
  const session = getSession(tab.sftpSessionId)
  if (session) {
    browseSession(session, tab.metadata.currentDirectory ?? session.info.remoteHome)
    finishElevation(remoteBrowser(tab.id)!)
  }
  takeCopies(tab.sftpSessionId).catch(reportFailure('Could not read which files are open'))
}

export function leaveFileTab({ sftpSessionId }: Tab) {
  if (sftpSessionId) dropSession(sftpSessionId)
}

// When the account changes, the names of the former account's files must go from the screen, also from notices.
// The back end closes the sessions by itself.
useAccount.subscribe(({ account }, { account: before }) => {
  if (!before || account?.userId === before.userId) return
  toast.dismiss()
  forgetCopies()
  closeAllBrowsers()
  useFileSessions.setState({ sessions: {} })
})
