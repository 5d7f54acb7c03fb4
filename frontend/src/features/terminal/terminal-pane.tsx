import { Check, CircleAlert, Unplug } from 'lucide-react'
import { useEffect, useRef } from 'react'

import { Button } from '@/ui/button'
import { EmptyState } from '@/ui/empty-state'
import { reportFailure } from '@/ui/notices'
import { Spinner } from '@/ui/spinner'

import { useQuietKeys } from '../prompts/quiet-keys'
import { useConnectionStore } from '../session/connections'
import { useSessionStore } from '../session/store'
import type { Tab } from '../session/types'
import { disconnect, reconnect } from './connect'
import { LoginCard } from './login-card'
import { useLogins } from './logins'
import { knownScreen, screenOf } from './screen'

const again = (tab: Tab) => void reconnect(tab).catch(reportFailure('Could not connect'))

const close = (tab: Tab) => {
  disconnect(tab)
  void useSessionStore.getState().closeTab(tab.id).catch(reportFailure('Could not close the tab'))
}

/** A terminal in every state that it can be in. */
export function TerminalPane({ tab, isFocused }: { tab: Tab; isFocused: boolean }) {
  const isAsked = useLogins(({ asked }) => tab.id in asked)
  if (isAsked) return <LoginCard tab={tab} onCancel={() => close(tab)} />
  if (tab.status === 'connecting') return <Connecting tab={tab} />
  if (tab.status === 'error')
    return (
      <EmptyState
        icon={CircleAlert}
        title={`Could not connect to ${tab.title}`}
        text={tab.metadata.errorMessage}
        action={
          <>
            <Button onClick={() => close(tab)}>Close</Button>
            <Button variant="primary" autoFocus={isFocused} onClick={() => again(tab)}>
              Try again
            </Button>
          </>
        }
      />
    )
  return (
    <div className="flex size-full flex-col">
      {tab.sshSessionId && (
        <Surface sessionId={tab.sshSessionId} isFocused={isFocused && tab.status === 'connected'} />
      )}
      {tab.status === 'disconnected' && <Ended tab={tab} isFocused={isFocused} />}
    </div>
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

function Connecting({ tab }: { tab: Tab }) {
  const route = useConnectionStore(({ connections }) => connections[tab.id]?.jumpRoute)
  const words = { connecting: 'connecting', verified: 'signing in', signedIn: 'signed in' }
  return (
    <div className="m-auto flex w-80 flex-col gap-4">
      <h2 className="text-base font-semibold">
        Connecting to <bdi>{tab.title}</bdi>
      </h2>
      <ol aria-label="Route" className="flex flex-col gap-2">
        {(route ?? [{ hostId: '', hostName: tab.title, stage: 'connecting' as const }]).map(
          ({ hostId, hostName, stage }) => (
            <li key={hostId} className="flex items-center gap-2">
              {stage === 'signedIn' ? (
                <Check size={16} className="text-success-mark" aria-hidden />
              ) : (
                <Spinner />
              )}
              <bdi className="grow truncate">{hostName}</bdi>
              <span className="text-sm text-muted-foreground">{words[stage]}</span>
            </li>
          ),
        )}
      </ol>
      <Button className="self-end" onClick={() => close(tab)}>
        Cancel
      </Button>
    </div>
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
      <Button variant="ghost" onClick={() => close(tab)}>
        Close
      </Button>
      <Button ref={button} variant="primary" onClick={() => again(tab)}>
        Reconnect
      </Button>
    </div>
  )
}
