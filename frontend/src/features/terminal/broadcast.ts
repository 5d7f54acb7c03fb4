import type { IDisposable, Terminal } from '@xterm/xterm'

import { paneTabIds } from '../session/pane-tree'
import { useSessionStore } from '../session/store'
import type { Tab } from '../session/types'
import { agentNameOf } from './agent-band'

/**
 * Whether the pane takes part in its tab's broadcast, by which all panes get what is typed into one of them. An agent's
 * doesn't: it would read the passwords too.
 */
export const isInBroadcast = (pane: Tab, owner: Tab | undefined) =>
  owner?.panes?.broadcast === true &&
  pane.type === 'ssh' &&
  pane.status === 'connected' &&
  !agentNameOf(pane.sshSessionId)

export const connectedSessions = () =>
  new Set(
    useSessionStore
      .getState()
      .getTabs()
      .map(({ status, sshSessionId }) => status === 'connected' && sshSessionId),
  )

/** The other sessions that get what is typed into a session's terminal. Undefined when it is in no broadcast. */
export function listenersOf(sessionId: string): string[] | undefined {
  const { getTab, getTabs, getPaneRoot } = useSessionStore.getState()
  const pane = getTabs().find(tab => tab.type === 'ssh' && tab.sshSessionId === sessionId)
  const owner = pane && getPaneRoot(pane.id)
  if (!owner || !isInBroadcast(pane, owner)) return undefined
  return paneTabIds(owner)
    .flatMap(id => getTab(id) ?? [])
    .filter(other => other !== pane && isInBroadcast(other, owner))
    .flatMap(other => other.sshSessionId ?? [])
}

type Shown = Pick<Terminal, 'modes' | 'buffer'>

function beforeCursor({ buffer: { active } }: Pick<Shown, 'buffer'>): string {
  const line = active.getLine(active.baseY + active.cursorY)
  return line?.translateToString(true, 0, active.cursorX).trimEnd() ?? ''
}

const showsQuestion = (term: Shown) => /[:：]$/.test(beforeCursor(term))

/**
 * Whether a program asks for a line and the cursor stands behind its question, as sudo does for a password. Shells turn on
 * the marks around pastes while they wait for a command.
 */
export const asksForAnswer = (term: Shown): boolean => !term.modes.bracketedPasteMode && showsQuestion(term)

/** Programs that read their answers as a shell does, such as fdisk, turn the marks on too. */
export const waitsForCommand = (term: Shown): boolean =>
  term.modes.bracketedPasteMode && term.buffer.active.type === 'normal' && !showsQuestion(term)

/** Older shells, such as bash 5.0, don't turn the marks on. The sign that ends their prompt tells that they wait. */
export const showsOldPrompt = (term: Shown): boolean =>
  !term.modes.bracketedPasteMode && term.buffer.active.type === 'normal' && /[$#>]$/.test(beforeCursor(term))

/**
 * Whether a shell whose prompt has just come shows some of the text that was typed before. Then the text is the start of
 * its line, while a pager keeps its keys for itself.
 */
export function hasTaken(term: Pick<Shown, 'buffer'>, typed: string): boolean {
  const last = beforeCursor(term).at(-1)
  return last !== undefined && typed.includes(last)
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
  const { coreService } = (term as unknown as { _core: Core })._core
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

interface Core {
  coreService: { onUserInput(listener: () => void): IDisposable }
}
