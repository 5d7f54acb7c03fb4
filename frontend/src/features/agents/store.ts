import { create } from 'zustand'

import { callCommand, errorText, listenEvent, paced, type Release } from '@/bridge'
import type { AgentsSnapshot } from '@/bridge/commands.gen'

import { recallAgentTabs } from '../session/agent-tabs'
import { tellTakenPort } from './taken-port'

export interface ShareTarget {
  kind: 'host' | 'folder'
  id: string
}

/** The main window's copy of what the back end holds about agents. */
export const useAgents = create(() => ({
  state: undefined as AgentsSnapshot | undefined,
  /** Why the last reading failed. */
  error: '',
  /** What the share dialog is open for. */
  sharing: undefined as ShareTarget | undefined,
}))

export const editShare = (sharing: ShareTarget | undefined) => useAgents.setState({ sharing })

/** A new object for each time that an account is open. An answer that comes after that time is dropped. */
let following: { closedQuestions: Set<string> } | undefined

function show(state: AgentsSnapshot) {
  const approvals = state.approvals
    .filter(({ id }) => !following?.closedQuestions.has(id))
    .sort((a, b) => a.createdAt - b.createdAt || a.id.localeCompare(b.id))
  useAgents.setState({ state: { ...state, approvals }, error: '' })
}

/** Reads the state from the back end. The first reading for an account also lets agents connect. */
export const readState = paced(async () => {
  const during = following
  if (!during) return
  try {
    const state = await callCommand('agents_get_state')
    if (during !== following) return
    if (!useAgents.getState().state) {
      tellTakenPort(state)
      await recallAgentTabs(state.terminals)
      if (during !== following) return
    }
    show(state)
  } catch (failure) {
    if (during === following) useAgents.setState({ error: errorText(failure) })
  }
})

/**
 * Shows the state with which the back end answers a change. Meanwhile a reading may have shown a newer state, so the
 * state is read once more.
 */
export async function applyChange(change: Promise<AgentsSnapshot>): Promise<void> {
  const during = following
  const state = await change
  if (during === following) show(state)
  readState()
}

/** Removes a question from the screen at once. A reading that was under way doesn't bring it back. */
export function closeQuestion(id: string) {
  following?.closedQuestions.add(id)
  const { state } = useAgents.getState()
  if (state) show(state)
  readState()
}

export function followState(): { listeners: Promise<Release>[]; stop: () => void } {
  following = { closedQuestions: new Set() }
  return {
    listeners: [
      listenEvent('agents://changed', readState),
      listenEvent('agents://approval-requested', readState),
      listenEvent('agents://approval-resolved', ({ payload }) => closeQuestion(payload.id)),
    ],
    stop() {
      following = undefined
      useAgents.setState(useAgents.getInitialState())
    },
  }
}
