import {
  ArrowRightLeft,
  ClipboardPaste,
  Copy,
  FolderOpen,
  Hand,
  Search,
  TextSelect,
  Unplug,
} from 'lucide-react'
import { useEffect, useLayoutEffect, useRef, useState } from 'react'

import { callCommand } from '@/bridge'
import { Button } from '@/ui/button'
import { classes } from '@/ui/classes'
import { CutText } from '@/ui/cut-text'
import { focusPage, isDialogOpen, keepsFocus } from '@/ui/focus'
import { ContextMenu } from '@/ui/menu'
import { reportFailure } from '@/ui/notices'
import { useAfter } from '@/ui/use-after'

import { canWrite } from '../account/team-store'
import { ConnectionStages } from '../connecting/connection-stages'
import { ConnectionBand } from '../connecting/connection-band'
import { EnterMark } from '../connecting/enter-mark'
import { ReconnectAll } from '../connecting/reconnect-all'
import { openFilesBeside } from '../files/connect'
import { useHosts } from '../hosts/store'
import { useKeepsFocus } from '../session/focus'
import { paneEntries } from '../session/pane-menu'
import { closePane } from '../session/tab-actions'
import type { Tab } from '../session/types'
import { keysFor, useShortcuts } from '../settings/shortcut-store'
import { AgentBand, takeOver, useAgentOf } from './agent-band'
import { BroadcastBand } from './broadcast-band'
import { terminalConnector } from './connect'
import { useEarlyKeys } from './early-keys'
import { FindField } from './find-field'
import { ForwardBand } from './forward-band'
import { ForwardDialog } from './forward-dialog'
import { isForProgram } from './paste'
import type { TerminalScreen } from './screen'
import { useScreen } from './screens'

interface Props {
  tab: Tab
  isFocused: boolean
}

/** A terminal in every state that it can be in. The text of a session that has ended stays until the tab closes. */
export function TerminalPane({ tab, isFocused }: Props) {
  const screen = useScreen(tab.sshSessionId)
  const agent = useAgentOf(tab.sshSessionId ?? '')
  const isUnderWay = tab.status === 'connecting' || tab.status === 'error'
  const hasText = screen !== undefined && (!isUnderWay || screen.hasEnded || screen.follows !== undefined)
  useKeepsFocus(isFocused, [screen])
  const earlyKeys = useEarlyKeys(tab, screen, isFocused)
  return (
    <div className="group/enter flex size-full flex-col">
      {tab.status === 'connected' && tab.sshSessionId && (
        <AgentBand sessionId={tab.sshSessionId} paneId={tab.id} />
      )}
      <BroadcastBand tab={tab} />
      <ConnectionBand tab={tab} />
      {tab.status === 'connected' && tab.hostId && !agent && <ForwardBand hostId={tab.hostId} />}
      {hasText && <Surface tab={tab} screen={screen} isFocused={isFocused} isUnderWay={isUnderWay} />}
      <div
        {...earlyKeys}
        className={classes(
          'flex flex-col',
          isUnderWay && hasText && 'max-h-2/3 shrink-0 overflow-y-auto border-t border-border bg-card',
          !hasText && 'min-h-0 grow',
        )}
      >
        <ConnectionStages tab={tab} connector={terminalConnector} isFocused={isFocused}>
          {tab.status === 'disconnected' && <Ended tab={tab} screen={screen} />}
        </ConnectionStages>
      </div>
    </div>
  )
}

function Surface({
  tab,
  screen,
  isFocused,
  isUnderWay,
}: Props & { screen: TerminalScreen; isUnderWay: boolean }) {
  const place = useRef<HTMLDivElement>(null)
  const findField = useRef<HTMLInputElement>(null)
  const [isFinding, setFinding] = useState(false)
  const [isForwarding, setForwarding] = useState(false)
  const [hasSelection, setHasSelection] = useState(false)
  const host = useHosts(({ hosts }) => hosts.get(tab.hostId ?? ''))
  const hasAgent = useAgentOf(screen.sessionId) !== undefined
  const { term } = screen

  useLayoutEffect(() => {
    const element = place.current!
    screen.show(element)
    return () => screen.hide(element)
  }, [screen])
  // While the tab reconnects, the sign-in questions have the keyboard, and not this terminal.
  useLayoutEffect(
    () => void term.textarea!.toggleAttribute('data-pane-focus', !isUnderWay),
    [term, isUnderWay],
  )

  const copy = () => {
    if (!term.hasSelection()) return
    callCommand('plugin:clipboard-manager|write_text', { text: term.getSelection() }).catch(
      reportFailure('Could not copy to the clipboard'),
    )
  }
  const paste = () => {
    screen.input
      .paste(callCommand('plugin:clipboard-manager|read_text'))
      .catch(reportFailure('Could not use the clipboard'))
  }
  const find = () => {
    setFinding(true)
    findField.current?.focus()
  }
  useShortcuts(isFocused ? { copy, paste, find } : {})

  return (
    <div className="relative min-h-0 grow basis-0 overflow-hidden">
      <ContextMenu
        onClosed={() => (findField.current && !isDialogOpen() ? findField.current.focus() : focusPage())}
        entries={() => [
          { label: 'Copy', icon: Copy, shortcut: keysFor('copy'), disabled: !hasSelection, onSelect: copy },
          { label: 'Paste', icon: ClipboardPaste, shortcut: keysFor('paste'), onSelect: paste },
          { label: 'Select all', icon: TextSelect, onSelect: () => term.selectAll() },
          { label: 'Find', icon: Search, shortcut: keysFor('find'), onSelect: find },
          'line',
          // The band above has this button too, but no key leads there: Tab is the shell's.
          hasAgent && { label: 'Take over', icon: Hand, onSelect: () => takeOver(screen.sessionId) },
          host && {
            label: 'Open files',
            icon: FolderOpen,
            onSelect: () => openFilesBeside(tab, host).catch(reportFailure('Could not open the files')),
          },
          host &&
            canWrite(host.teamId) && {
              label: 'Forward a port…',
              icon: ArrowRightLeft,
              onSelect: () => setForwarding(true),
            },
          ...paneEntries(tab),
        ]}
      >
        <div
          ref={place}
          onMouseDown={event => {
            event.preventDefault() // a click on the margin around the text also focuses the terminal
            term.focus()
          }}
          onContextMenu={event => {
            if (isForProgram(term, event)) event.preventDefault()
            setHasSelection(term.hasSelection())
          }}
          className="absolute inset-0 p-2 pr-0"
        />
      </ContextMenu>
      {isForwarding && host && <ForwardDialog host={host} onClose={() => setForwarding(false)} />}
      {isFinding && (
        <FindField
          ref={findField}
          screen={screen}
          onClose={() => {
            setFinding(false)
            term.focus()
          }}
        />
      )}
    </div>
  )
}

/** An Enter that comes sooner after another key, in ms, ends a line that somebody types without looking. */
const pauseBeforeEnter = 500

function Ended({ tab, screen }: { tab: Tab; screen: TerminalScreen | undefined }) {
  const takesEnter = useAfter(pauseBeforeEnter)
  // The terminal keeps the keyboard, since its text can still be scrolled, searched and copied.
  useEffect(() => {
    let lastKey = performance.now()
    const keys = screen?.term.onKey(({ key, domEvent: { timeStamp } }) => {
      if (key === '\r' && timeStamp - lastKey >= pauseBeforeEnter) reconnect(tab)
      lastKey = timeStamp
    })
    return () => keys?.dispose()
  }, [screen])
  const text = tab.metadata.errorMessage ?? 'Session ended'
  return (
    <div
      role="status"
      data-toast-avoid
      className="flex shrink-0 flex-wrap items-center justify-end gap-2 border-t border-border bg-card px-3 py-2 text-card-foreground"
    >
      <Unplug size={16} className="shrink-0 text-muted-foreground" aria-hidden />
      <CutText className="grow select-text">{text}</CutText>
      <Button variant="ghost" {...keepsFocus} onClick={() => closePane(tab)}>
        Close
      </Button>
      <ReconnectAll />
      <Button
        variant="primary"
        aria-keyshortcuts={takesEnter ? 'Enter' : undefined}
        onClick={() => reconnect(tab)}
      >
        Reconnect
        <EnterMark isEarly={!takesEnter} />
      </Button>
    </div>
  )
}

const reconnect = (tab: Tab) =>
  void terminalConnector.reconnect(tab).catch(reportFailure('Could not connect'))
