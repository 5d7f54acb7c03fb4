import { callCommand } from '@/bridge'
import type { SessionLogStatus } from '@/bridge/commands.gen'

import { cancelAttempt } from '../connecting/attempts'
import { connectorOf, hostTab, type Attempt } from '../connecting/connector'
import { updateHost } from '../hosts/store'
import type { Host } from '../hosts/types'
import { useSessionStore } from '../session/store'
import type { Tab } from '../session/types'
import { sessionLogOf } from '../settings/host-choices'
import { startStickyForwards } from '../tunnels/store'
import { endText } from './end-text'
import type { TerminalScreen } from './screen'
import { closeScreen, openScreen } from './screens'
import { followSessionLogs, tellLogFailure } from './session-logs'

const ignore = () => {}
const sessions = () => useSessionStore.getState()

export const terminalConnector = connectorOf({ type: 'ssh', open, end })

/** Opens a terminal in a tab of its own. */
export async function openTerminal(host: Host): Promise<void> {
  const tab = await sessions().createTab(hostTab('ssh', host))
  await Promise.all([sessions().setActiveTab(tab.id), terminalConnector.connect(tab.id, host)])
}

async function open({ tabId, host, input, isWanted }: Attempt): Promise<void> {
  const before = sessions().getTab(tabId)
  if (before) end(before)
  // One id for both, kept in the tab from the start: with it a page that is loaded again can end the attempt.
  const sessionId = input.connectionId
  const screen = await openScreen(sessionId)
  try {
    await Promise.all([screen.ready(), sessions().updateTab(tabId, { sshSessionId: sessionId })])
    if (!isWanted()) return closeScreen(sessionId)
    const sessionLog = sessionLogOf(host.id)
    const answer = await callCommand('ssh_connect_with_vault_entry', {
      input: { ...input, sessionId, sessionLogAllowedTeamIds: [], ...(sessionLog && { sessionLog }) },
    })
    if (!isWanted()) return end({ sshSessionId: sessionId })
    screen.start()
    tellLogFailure((JSON.parse(answer) as { sessionLog: SessionLogStatus | null }).sessionLog)
    if (!screen.hasEnded) await sessions().updateTab(tabId, { status: 'connected' })
  } catch (failure) {
    closeScreen(sessionId)
    throw failure
  }
  showEnd(tabId, screen)
  if (screen.hasEnded) return
  startStickyForwards(host, sessionId)
  void detectSystem(host, sessionId)
}

/** A dead host takes its time, so nobody waits. */
function end({ sshSessionId: sessionId }: Pick<Tab, 'sshSessionId'>) {
  if (!sessionId) return
  closeScreen(sessionId)
  callCommand('ssh_disconnect', { sessionId }).catch(ignore)
}

function showEnd(tabId: string, screen: TerminalScreen) {
  screen.ended
    .then(end =>
      sessions().updateTab(tabId, { status: 'disconnected', metadata: { errorMessage: endText(end) } }),
    )
    .catch(ignore)
}

const detecting = new Set<string>()

async function detectSystem({ id, os }: Host, sessionId: string) {
  if (os || detecting.has(id)) return
  detecting.add(id)
  try {
    await updateHost(id, { os: (await callCommand('ssh_detect_os', { sessionId })) ?? { id: 'unknown' } })
  } catch (failure) {
    console.error('[Terminal] Could not learn the system:', failure)
  }
  detecting.delete(id)
}

let following: Promise<void> | undefined

/** Once a page: after it was loaded again, its terminals have gone on without it. */
export const followRunningSessions = () => (following ??= follow())

async function follow() {
  await sessions().initialize()
  const tabs = sessions().getWindowSessionTabs(sessions().getCurrentWindowId())
  await Promise.all([followSessionLogs(), ...tabs.filter(({ type }) => type === 'ssh').map(takeOver)])
}

async function takeOver(tab: Tab) {
  const { id, status, sshSessionId } = tab
  if (status === 'connecting') {
    if (sshSessionId) cancelAttempt(sshSessionId)
    end(tab)
    await sessions().updateTab(id, { status: 'error' })
  } else if (sshSessionId && status !== 'error') {
    const screen = await openScreen(sshSessionId)
    if (status === 'connected') showEnd(id, screen)
    await screen.attach()
  }
}
