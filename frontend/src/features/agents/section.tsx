import { Ban, Bot, CircleAlert, Folder, Plus, Server } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'

import { callCommand, errorText } from '@/bridge'
import type { AgentsSnapshot, KeyInfo } from '@/bridge/commands.gen'
import { memberOf } from '@/bridge/readers'
import { Button } from '@/ui/button'
import { EmptyState, Loading } from '@/ui/empty-state'
import { FieldRow, TextInput } from '@/ui/field'
import { Switch } from '@/ui/switch'
import { timeAgo } from '@/ui/time'
import { useDialogState } from '@/ui/use-dialog-state'
import { ErrorLine } from '@/ui/error-line'
import { byName } from '@/ui/words'

import { useHosts } from '../hosts/store'
import { Group } from '../settings/section'
import { Activity } from './activity'
import { Line, listLook, Nothing, Part } from './lines'
import { endpointOf, NewAgentDialog } from './new-agent-dialog'
import { RevokeDialog } from './revoke-dialog'
import { shareOf } from './shares'
import { applyChange, editShare, readState, useAgents, type ShareTarget } from './store'
import { tellTakenPort } from './taken-port'
import { rightsText } from './words'

export default function AgentsSection() {
  const { state, error } = useAgents()
  // No event tells of a key's last use, so the state is read whenever this section opens.
  useEffect(readState, [])
  if (error)
    return (
      <EmptyState
        icon={CircleAlert}
        title="Could not read the agents' settings"
        text={error}
        action={<Button onClick={readState}>Try again</Button>}
      />
    )
  if (!state) return <Loading />
  return (
    <>
      <Endpoint state={state} />
      <Keys state={state} />
      <Shares state={state} />
      <Activity />
    </>
  )
}

function Endpoint({ state: { enabled, port, running, listenError } }: { state: AgentsSnapshot }) {
  const switching = useDialogState({ isOpen: true })
  const [typed, setTyped] = useState<string>()
  const [refusal, setRefusal] = useState('')
  const field = useRef<HTMLInputElement>(null)
  useEffect(() => {
    if (listenError) field.current?.focus()
  }, [listenError])

  async function switchTo(enabled: boolean) {
    const state = await callCommand('agents_set_enabled', { enabled })
    tellTakenPort(state)
    return state
  }

  async function savePort() {
    if (typed === undefined) return
    try {
      if (!/^\d+$/.test(typed.trim()) || Number(typed) > 65535)
        throw new Error('Pick a port from 1024 to 65535.')
      await applyChange(callCommand('agents_set_port', { port: Number(typed) }))
      setTyped(now => (now === typed ? undefined : now))
      setRefusal('')
    } catch (failure) {
      setRefusal(errorText(failure))
    }
  }

  return (
    <Group>
      <FieldRow
        label="Let AI agents connect"
        hint="Agents on this computer reach the servers that you share. They never see a password or a key."
        error={switching.error}
        className="*:last:w-auto"
      >
        <Switch
          checked={enabled}
          onChange={enabled => void switching.handleSubmit(() => applyChange(switchTo(enabled)))}
        />
      </FieldRow>
      <FieldRow
        label="Port"
        hint={
          running ? <span className="select-text">Listening on {endpointOf(port)}</span> : 'Not listening'
        }
        error={refusal || listenError}
        className="*:last:w-20"
      >
        <TextInput
          ref={field}
          inputMode="numeric"
          className="tabular-nums"
          value={typed ?? port}
          onChange={event => setTyped(event.target.value)}
          onBlur={() => void savePort()}
          onKeyDown={event => event.key === 'Enter' && void savePort()}
        />
      </FieldRow>
    </Group>
  )
}

function Keys({ state: { keys, port } }: { state: AgentsSnapshot }) {
  const [asking, ask] = useState<'new' | KeyInfo>()
  const close = () => ask(undefined)
  return (
    <Part
      title="Agents"
      actions={
        <Button icon={Plus} onClick={() => ask('new')}>
          New agent
        </Button>
      }
    >
      {keys.length === 0 ? (
        <Nothing title="No agent can connect yet" />
      ) : (
        <ul className={listLook}>
          {keys.map(key => (
            <Line
              key={key.id}
              icon={Bot}
              name={key.name}
              detail={key.lastUsedAt ? `Last used ${timeAgo(key.lastUsedAt)}` : 'Never used'}
            >
              <Button variant="ghost" aria-description={key.name} onClick={() => ask(key)}>
                Revoke
              </Button>
            </Line>
          ))}
        </ul>
      )}
      {asking === 'new' && <NewAgentDialog port={port} onClose={close} />}
      {typeof asking === 'object' && <RevokeDialog id={asking.id} name={asking.name} onClose={close} />}
    </Part>
  )
}

function Shares({ state }: { state: AgentsSnapshot }) {
  const { status } = useHosts() // the servers' names come from there
  const { error, handleSubmit } = useDialogState({ isOpen: true })
  const listed = (kind: ShareTarget['kind'], ids: Iterable<string>) =>
    [...new Set(ids)]
      .map(id => ({ kind, id, ...shareOf(state, { kind, id }) }))
      .sort((a, b) => byName(a.name, b.name))
  const waits = (id: string) => {
    const share = memberOf(state.resolved, id)
    return share?.provisional || share?.leadsTo
  }
  const waiting = Object.keys(state.resolved).filter(waits)
  const shares = [
    ...listed('folder', Object.keys(state.folders)),
    ...listed('host', [...Object.keys(state.hosts), ...state.blockedHosts, ...waiting]),
  ]
  return (
    <Part title="Shared with agents">
      {status === 'loading' ? (
        <Loading />
      ) : shares.length === 0 ? (
        <Nothing title="Nothing is shared" text="Right-click a server or folder › AI agent" />
      ) : (
        <ul className={listLook}>
          {shares.map(({ kind, id, name, isGone, isBlocked, own, stop }) => {
            const rights = isBlocked
              ? 'Blocked'
              : own && !waits(id)
                ? rightsText(own)
                : 'Waits for your confirmation'
            return (
              <Line
                key={id}
                icon={isBlocked ? Ban : kind === 'host' ? Server : Folder}
                name={name}
                detail={isGone ? `No longer in velith · ${rights}` : rights}
              >
                <Button
                  variant="ghost"
                  aria-description={name}
                  onClick={() => (isGone ? void handleSubmit(stop) : editShare({ kind, id }))}
                >
                  {!isGone ? 'Change' : isBlocked ? 'Unblock' : 'Stop sharing'}
                </Button>
              </Line>
            )
          })}
        </ul>
      )}
      <ErrorLine>{error}</ErrorLine>
    </Part>
  )
}
