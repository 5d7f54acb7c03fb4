import { paneTabIds } from '../session/pane-tree'
import { useSessionStore } from '../session/store'
import type { Tab } from '../session/types'

/** Whether the pane hears what is typed into the others of its tab, and they what is typed into it. */
export const isInBroadcast = (pane: Tab, owner: Tab | undefined) =>
  owner?.panes?.broadcast === true && pane.type === 'ssh' && pane.status === 'connected'

/** The other sessions that get this input of a session's terminal. */
export function listenersOf(sessionId: string, input: string): string[] {
  const { getTab, getTabs, getPaneRoot } = useSessionStore.getState()
  const pane = getTabs().find(tab => tab.type === 'ssh' && tab.sshSessionId === sessionId)
  const owner = pane && getPaneRoot(pane.id)
  if (!owner || !isInBroadcast(pane, owner) || isReport(input)) return []
  return paneTabIds(owner)
    .flatMap(id => getTab(id) ?? [])
    .filter(other => other !== pane && isInBroadcast(other, owner))
    .flatMap(other => other.sshSessionId ?? [])
}

const reports = [
  /^\x1b\[[?>]?[\d;]*(c|n|t|R|\$y)$/, // what it is, its state, its size, its cursor, a mode
  /^\x1b[\]P].*(\x07|\x1b\\)$/s, // colours and settings
  /^\x1b\[[IO]$/, // focus
  /^\x1b\[<[\d;]+[mM]$/, // the mouse
]

/** What a terminal tells its own program comes the same way as typing. In another shell it would be rubbish. */
export const isReport = (input: string) => reports.some(report => report.test(input))
