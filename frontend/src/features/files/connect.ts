import { callCommand } from '@/bridge'
import { toast } from '@/ui/notices'

import { useAccount } from '../account/store'
import { cancelAttempt } from '../connecting/attempts'
import { connectorOf, hostTab, type Attempt } from '../connecting/connector'
import { followSession as editorsFollow } from '../editor/store'
import type { Host } from '../hosts/types'
import { useConnectionStore } from '../session/connections'
import { focusPane } from '../session/focus'
import { useSessionStore } from '../session/store'
import type { Tab } from '../session/types'
import { cancelUnfinished, followSession as transfersFollow } from '../transfers/store'
import { browseSession, closeAllBrowsers } from './browsers'
import { closeSession, getSession, putSession, restoreSession, useFileSessions } from './store'

export const filesConnector = connectorOf({ type: 'sftp', open, end })

/** Opens a host's files in a tab of their own. */
export async function openFiles(host: Host, localCurrentDirectory?: string): Promise<void> {
  const sessions = useSessionStore.getState()
  const tab = await sessions.createTab({ ...hostTab('sftp', host), localCurrentDirectory })
  await Promise.all([sessions.setActiveTab(tab.id), filesConnector.connect(tab.id, host)])
}

export async function openFilesBeside(pane: Tab, host: Host): Promise<void> {
  const created = await useSessionStore.getState().splitPane(pane.id, 'row', hostTab('sftp', host))
  focusPane(created.id)
  await filesConnector.connect(created.id, host)
}

async function open({ tabId, host, input, isWanted }: Attempt): Promise<void> {
  const { getTab, updateTab } = useSessionStore.getState()
  // With this id a page that is loaded again can end the attempt.
  await updateTab(tabId, { sshSessionId: input.connectionId })
  if (!isWanted()) return
  const info = await callCommand('sftp_open_session', { input })
  const { sessionId, remoteHome, hostname, username, port, privilegeMode } = info
  const tab = getTab(tabId)
  if (!isWanted() || !tab) return closeSession(sessionId)

  const session = { info, hostId: host.id, hostName: host.name, tabId, isLost: false }
  const currentDirectory = tab.metadata.currentDirectory ?? remoteHome
  putSession(session)
  browseSession(session, currentDirectory)
  try {
    await updateTab(tabId, {
      status: 'connected',
      sftpSessionId: sessionId,
      metadata: { remoteHome, currentDirectory, hostname, username, port, privilegeMode },
    })
  } catch (failure) {
    closeSession(sessionId)
    throw failure
  }
  if (!isWanted()) return closeSession(sessionId)
  const before = tab.sftpSessionId
  if (!before) return
  transfersFollow(before, sessionId)
  editorsFollow(before, sessionId)
  closeSession(before)
}

function end({ sftpSessionId }: Tab) {
  // In this order the jobs end as cancelled, not as failed.
  if (sftpSessionId) void cancelUnfinished(sftpSessionId).finally(() => closeSession(sftpSessionId))
}

/** After the page was loaded again: its file sessions went on without it. */
export async function followFileSessions() {
  const sessions = useSessionStore.getState()
  await sessions.initialize()
  for (const tab of sessions.getWindowSessionTabs(sessions.getCurrentWindowId())) {
    if (tab.type !== 'sftp' || useConnectionStore.getState().getConnectionId(tab.id)) continue
    if (tab.status === 'connecting') {
      // Nobody is left to hear the questions and the answer of its attempt.
      if (tab.sshSessionId) cancelAttempt(tab.sshSessionId)
      await sessions.updateTab(tab.id, { status: 'error' })
    }
    if (!tab.sftpSessionId || getSession(tab.sftpSessionId)) continue
    restoreSession(tab)
    const session = getSession(tab.sftpSessionId)
    if (session) browseSession(session, tab.metadata.currentDirectory ?? session.info.remoteHome)
  }
}

// No name of one account's files stays for the next, not in a notice either.
// The back end closes the sessions by itself.
useAccount.subscribe(({ account }, { account: before }) => {
  if (!before || account?.userId === before.userId) return
  toast.dismiss()
  closeAllBrowsers()
  useFileSessions.setState({ sessions: {} })
})
