import { Unplug } from 'lucide-react'
import { useEffect, useRef } from 'react'

import { Button } from '@/ui/button'
import { reportFailure } from '@/ui/notices'

import { ConnectionStages } from '../connecting/connection-stages'
import { useQuietKeys } from '../prompts/quiet-keys'
import { closePane } from '../session/tab-actions'
import type { Tab } from '../session/types'
import { terminalConnector } from './connect'
import { knownScreen, screenOf } from './screen'

const again = (tab: Tab) => void terminalConnector.reconnect(tab).catch(reportFailure('Could not connect'))

/** A terminal in every state that it can be in. */
export function TerminalPane({ tab, isFocused }: { tab: Tab; isFocused: boolean }) {
  return (
    <ConnectionStages tab={tab} connector={terminalConnector} isFocused={isFocused}>
      <div className="flex size-full flex-col">
        {tab.sshSessionId && (
          <Surface sessionId={tab.sshSessionId} isFocused={isFocused && tab.status === 'connected'} />
        )}
        {tab.status === 'disconnected' && <Ended tab={tab} isFocused={isFocused} />}
      </div>
    </ConnectionStages>
  )
}

function Surface({ sessionId, isFocused }: { sessionId: string; isFocused: boolean }) {
  const place = useRef<HTMLDivElement>(null)
  useEffect(() => {
    const element = place.current!
    const isKnown = knownScreen(sessionId) !== undefined
    const screen = screenOf(sessionId)
    screen.show(element)
    // The page was loaded again: the session went on without it.
    if (!isKnown) void screen.attach().catch(reportFailure('Could not read the terminal'))
    return () => screen.hide(element)
  }, [sessionId])
  useEffect(() => {
    if (isFocused) knownScreen(sessionId)?.focus()
  }, [sessionId, isFocused])
  return (
    <div ref={place} className="min-h-0 grow p-2 pr-0" onMouseDown={() => knownScreen(sessionId)?.focus()} />
  )
}

function Ended({ tab, isFocused }: { tab: Tab; isFocused: boolean }) {
  const button = useRef<HTMLButtonElement>(null)
  // Enter reconnects, but not the one that was still meant for the shell.
  const isQuiet = useQuietKeys(500)
  useEffect(() => {
    if (isFocused && isQuiet) button.current?.focus()
  }, [isFocused, isQuiet])
  return (
    <div
      role="status"
      className="flex shrink-0 items-center gap-2 border-t border-border bg-card px-3 py-2 text-card-foreground"
    >
      <Unplug size={16} className="shrink-0 text-muted-foreground" aria-hidden />
      <span className="grow truncate">{tab.metadata.errorMessage ?? 'Session ended'}</span>
      <Button variant="ghost" onClick={() => closePane(tab)}>
        Close
      </Button>
      <Button ref={button} variant="primary" onClick={() => again(tab)}>
        Reconnect
      </Button>
    </div>
  )
}
