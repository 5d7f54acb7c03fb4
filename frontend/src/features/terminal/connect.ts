import { callCommand, holdKeys } from '@/bridge'
import type { SessionLogStatus } from '@/bridge/commands.gen'

import { connectorOf, hostTab, type Attempt } from '../connecting/connector'
import { iconIdOf } from '../hosts/icon-id'
import { updateHost, useHosts } from '../hosts/store'
import type { Host } from '../hosts/types'
import { agentOf } from '../session/agent-tabs'
import { useSessionStore } from '../session/store'
import type { Tab } from '../session/types'
import { sessionLogOf } from '../hosts/host-choices'
import { startStickyForwards } from '../tunnels/store'
import { dividerOf } from './divider'
import { endText } from './end-text'
import type { TerminalScreen, TerminalSize } from './screen'
import { closeScreen, openScreen, useScreens } from './screens'
import { tellLogFailure } from './session-logs'
import { canWrite, teamIdsWhere } from '../account/team-store'

const ignore = () => {}
const sessions = () => useSessionStore.getState()

export const terminalConnector = connectorOf({ type: 'ssh', open, end, abandon })

/** The commands that new terminals begin with, by their tabs, until they are connected for the first time. */
const firstCommands = new Map<string, string>()

/** Opens a terminal for each host, in tabs of their own, and shows the last. */
export async function openTerminals(hosts: Host[], command?: string): Promise<void> {
  const open = async (host: Host) => {
    const tab = sessions().createTab(hostTab('ssh', host))
    const shown = tab.then(({ id }) => host === hosts.at(-1) && sessions().setActiveTab(id))
    const connected = tab.then(({ id }) => {
      if (command) firstCommands.set(id, command)
      return terminalConnector.connect(id, host)
    })
    await Promise.all([holdKeys(shown), connected])
  }
  await Promise.all(hosts.map(open))
}

async function open({ tabId, host, input, isWanted }: Attempt) {
  // The attempt's id is also the session's. The tab stores it before the attempt begins, so that the page can still end
  // the attempt after it was loaded again.
  const sessionId = input.connectionId
  const screen = await openScreen(sessionId, sessions().getTab(tabId)?.sshSessionId ?? '')
  const { follows } = screen
  let isOtherMachine: boolean | undefined
  try {
    // If the page is loaded again meanwhile, it finds the text of the last session by `followedSessionId`.
    const metadata = { followedSessionId: follows ?? null }
    await Promise.all([screen.ready(), sessions().updateTab(tabId, { sshSessionId: sessionId, metadata })])
    if (!isWanted()) return void closeScreen(sessionId)
    const sessionLog = sessionLogOf(host.id)
    const answer = await callCommand('ssh_connect_with_vault_entry', {
      input: {
        ...input,
        sessionId,
        sessionLogAllowedTeamIds: teamIdsWhere(policy => policy?.sessionLogs),
        ...(sessionLog && { sessionLog }),
        ...(follows && { continues: { sessionId: follows, divider: dividerOf(screen.term) } }),
      },
    })
    if (!isWanted()) return void end({ sshSessionId: sessionId })
    screen.start(firstCommands.get(tabId))
    firstCommands.delete(tabId)
    if (follows) forget(follows)
    const connected = JSON.parse(answer) as {
      sessionLog: SessionLogStatus | null
      isOtherMachine?: boolean
    }
    isOtherMachine = connected.isOtherMachine
    tellLogFailure(connected.sessionLog)
    if (!screen.hasEnded)
      await sessions().updateTab(tabId, { status: 'connected', metadata: { followedSessionId: null } })
  } catch (failure) {
    if (!follows) closeScreen(sessionId)
    else if (isWanted()) await returnTo(follows, tabId, sessionId)
    throw failure
  }
  showEnd(tabId, screen)
  if (screen.hasEnded) return isOtherMachine
  const tab = sessions().getTab(tabId)
  if (tab && !agentOf(tab)) startStickyForwards(host.id, sessionId)
  void screen.latestCommand.hasShell.then(() => detectSystem(host, tabId, sessionId))
  return isOtherMachine
}

/**
 * Gives the tab its last session back when no new one came about. Every page that shows the tab then finds the text of
 * that session, and the next session goes on below it.
 */
async function returnTo(follows: string, tabId: string, failedId: string) {
  if (failedId in useScreens.getState().screens) await openScreen(follows, failedId, true)
  await sessions().updateTab(tabId, { sshSessionId: follows }).catch(ignore)
}

const followedBy = (sessionId: string) => useScreens.getState().screens[sessionId]?.follows

async function abandon({ id, sshSessionId: sessionId, metadata }: Tab) {
  const follows = sessionId && metadata.followedSessionId
  if (!follows) return end({ sshSessionId: sessionId })
  if (follows === sessionId) return // the attempt has no session yet, or had failed
  forget(sessionId)
  await returnTo(follows, id, sessionId)
}

/** Closes the screen, and the session in the back end. It doesn't wait for that, as a dead host takes its time. */
function end({ sshSessionId: sessionId }: Pick<Tab, 'sshSessionId'>) {
  if (!sessionId) return
  const follows = followedBy(sessionId)
  closeScreen(sessionId)
  for (const id of new Set([sessionId, follows])) if (id) forget(id)
}

const forget = (sessionId: string) => void callCommand('ssh_disconnect', { sessionId }).catch(ignore)

function showEnd(tabId: string, screen: TerminalScreen) {
  screen.ended
    .then(end => {
      const metadata = { errorMessage: endText(end), followedSessionId: null }
      return sessions().updateTab(tabId, { status: 'disconnected', metadata })
    })
    .catch(ignore)
}

const detecting = new Set<string>()

/** Runs a command on the host. Where that always runs the same one, it would run a second time beside the terminal's. */
async function detectSystem({ id, host, port }: Host, tabId: string, sessionId: string) {
  const present = useHosts.getState().hosts.get(id)
  const isSame = present?.host === host && present.port === port
  if (!isSame || present.os || !canWrite(present.teamId) || detecting.has(id)) return
  detecting.add(id)
  try {
    const found = await callCommand('ssh_detect_os', { sessionId })
    const hostIcon = iconIdOf(await updateHost(id, { os: found ?? { id: 'unknown' } }))
    if (sessions().getTab(tabId)) await sessions().updateTab(tabId, { metadata: { hostIcon } })
  } catch (failure) {
    console.error('[Terminal] Could not learn the system:', failure)
  }
  detecting.delete(id)
}

/** For a tab whose session has run on without this page: in another window, or before the page was loaded again. */
export async function takeOverTerminal(tab: Tab, size: TerminalSize | undefined, isHere: () => boolean) {
  const { id, status, sshSessionId } = tab
  if (!sshSessionId || status === 'connecting') return
  const screen = await openScreen(sshSessionId, '', status === 'error')
  if (!isHere()) return closeScreen(sshSessionId)
  if (status === 'connected') showEnd(id, screen)
  try {
    await screen.attach(size)
  } catch (failure) {
    // A tab whose first connection failed has no text.
    if (status === 'error') closeScreen(sshSessionId)
    else console.error('[Terminal] Could not read the history:', failure)
  }
}

/** Closes this page's screen, while the session runs on. Gives the size that its program draws for. */
export function leaveTerminal({ sshSessionId }: Tab): TerminalSize | undefined {
  const term = useScreens.getState().screens[sshSessionId ?? '']?.term
  if (sshSessionId) closeScreen(sshSessionId)
  return term && { cols: term.cols, rows: term.rows }
}
