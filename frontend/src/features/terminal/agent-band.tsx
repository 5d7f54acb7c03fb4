import { Bot } from 'lucide-react'
import { create } from 'zustand'

import { callCommand, listenEvent, paced, useSubscription } from '@/bridge'
import { Band } from '@/ui/band'
import { focusPage } from '@/ui/focus'
import { reportFailure } from '@/ui/notices'

import { focusPane } from '../session/focus'

/**
 * The name of the agent that uses each session's terminal. It is kept while the terminal is hidden: when that shows
 * again, the band above it is there at once, and the terminal has its final size.
 */
const useAgentNames = create<Record<string, string | undefined>>(() => ({}))

export const useAgentOf = (sessionId: string) => useAgentNames(names => names[sessionId])

export const agentNameOf = (sessionId: string | null) => useAgentNames.getState()[sessionId ?? '']

export const takeOver = (sessionId: string) =>
  void callCommand('agents_terminal_take_over', { sessionId }).then(
    focusPage,
    reportFailure('Could not take the terminal over'),
  )

/** Says that an agent reads this terminal and types into it, for as long as one does. */
export function AgentBand({ sessionId, paneId }: { sessionId: string; paneId: string }) {
  const name = useAgentOf(sessionId)
  useSubscription(async () => {
    const read = paced(async () => {
      const info = await callCommand('agents_terminal_info', { sessionId })
      useAgentNames.setState({ [sessionId]: info && !info.takenOver ? info.agentName : undefined })
    })
    const release = await listenEvent('agents://changed', read)
    read()
    return release
  }, [sessionId])
  if (name === undefined) return null

  const take = () => {
    focusPane(paneId) // what is typed next is meant for this terminal
    takeOver(sessionId)
  }
  return (
    <Band look="agent" icon={Bot} actions={{ 'Take over': take }}>
      <bdi>{name}</bdi> is using this terminal
    </Band>
  )
}
