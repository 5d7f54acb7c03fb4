// What is typed into a terminal of a broadcast goes to all others whose band says so. One that is left out neither gets
// nor gives.
//
// The band says so where the terminal was connected when the broadcast was switched on, or where the person has included
// it since.
import type { IDisposable, Terminal } from '@xterm/xterm'

import { paneTabIds } from '../session/pane-tree'
import { useSessionStore } from '../session/store'
import type { Tab } from '../session/types'
import { agentNameOf } from './agent-band'
import { coreOf } from './internals'

/**
 * How the pane takes part in its tab's broadcast. An agent's terminal never does: the agent would read the passwords too.
 */
export function partInBroadcast(pane: Tab, owner: Tab | undefined): 'included' | 'left out' | undefined {
  const { type, status, sshSessionId, metadata } = pane
  if (!owner?.panes?.broadcast || type !== 'ssh' || status !== 'connected' || agentNameOf(sshSessionId))
    return undefined
  return metadata.broadcastSession === sshSessionId ? 'included' : 'left out'
}

/** The other sessions that get what is typed into a session's terminal. */
export function listenersOf(sessionId: string): string[] {
  const { getTab, getTabs, getPaneRoot } = useSessionStore.getState()
  const pane = getTabs().find(tab => tab.type === 'ssh' && tab.sshSessionId === sessionId)
  const owner = pane && getPaneRoot(pane.id)
  if (!owner || partInBroadcast(pane, owner) !== 'included') return []
  return paneTabIds(owner)
    .flatMap(id => getTab(id) ?? [])
    .filter(other => other !== pane && partInBroadcast(other, owner) === 'included')
    .flatMap(other => other.sshSessionId ?? [])
}

const paste = /^\x1b\[200~([^]*)\x1b\[201~$/

/**
 * What a terminal gets of the text that was typed or pasted into another one. A shell that has asked for it gets a paste
 * between two marks (DECSET 2004). To another they would be a part of the first and the last line: "cd" would fail, and
 * the lines after it would run in the wrong folder.
 */
export const asSentTo = ({ modes }: Pick<Terminal, 'modes'>, text: string) =>
  modes.bracketedPasteMode ? text : text.replace(paste, '$1')

/** A press or a move of the mouse in a program that has asked for them (SGR encoding). */
const mouseReport = /^\x1b\[<[\d;]+[mM]$/

/**
 * Tells typing from reports: what a terminal reports to its own program, such as the cursor's place, comes the same
 * way, and can have the same text as a key (Shift+F3). In another shell a report would be rubbish. So would the arrow
 * keys as which "less" gets the wheel: there they call up old commands.
 */
export function listenToInput(
  term: Terminal,
  listener: (text: string, isReport: boolean) => void,
): IDisposable {
  let isTyped = false
  const { coreService } = coreOf(term)
  const listeners = [
    coreService.onUserInput(() => (isTyped = true)), // this comes just before the typed text
    term.onData(text => {
      const isReport = !isTyped || mouseReport.test(text) || window.event?.type === 'wheel'
      isTyped = false
      listener(text, isReport)
    }),
  ]
  return { dispose: () => listeners.forEach(one => one.dispose()) }
}
