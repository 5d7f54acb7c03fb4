import { ArrowDown, ArrowUp, ChevronRight, Plus, X } from 'lucide-react'
import { useState, type ReactNode } from 'react'

import { callCommand } from '@/bridge'
import { Button, IconButton } from '@/ui/button'
import { classes } from '@/ui/classes'
import { Dialog } from '@/ui/dialog'
import { Field, PasswordInput, TextArea, TextInput } from '@/ui/field'
import { Select } from '@/ui/select'
import { useSubmission } from '@/ui/use-submission'

import { useEntryOptions, type EntryType } from '../vault/store'
import { isPort, parseAddress } from './address'
import { byName, folderPath, inOrder } from './search'
import { createHost, placeHosts, updateHost, useHosts, type HostPayload } from './store'
import type { Host, PortForward, SignIn } from './types'

const mostJumps = 8
const mostForwards = 32
const noFolder = '-'

interface Draft {
  name: string
  host: string
  port: string
  username: string
  folderId: string
  authType: SignIn
  /** Null as long as the stored one stays. */
  password: string | null
  sshKeyId: string
  identityId: string
  tags: string
  notes: string
  jumpHostIds: string[]
  forwards: ForwardDraft[]
}

interface ForwardDraft {
  stored?: PortForward
  id: string
  name: string
  localPort: string
  target: string
}

function draftOf(host: Host | undefined, address: string | undefined, folderId: string | null): Draft {
  const given = address ? parseAddress(address) : undefined
  return {
    name: host?.name ?? '',
    host: host?.host ?? given?.host ?? '',
    port: String(host?.port ?? given?.port ?? 22),
    username: host?.username ?? given?.username ?? '',
    folderId: (host ? host.folderId : folderId) ?? noFolder,
    authType: host?.authType ?? 'password',
    password: host ? null : '',
    sshKeyId: host?.sshKeyId ?? '',
    identityId: host?.identityId ?? '',
    tags: host?.tags?.join(', ') ?? '',
    notes: '',
    jumpHostIds: host?.jumpHostIds ?? [],
    forwards: (host?.portForwards ?? []).map(stored => ({
      stored,
      id: stored.id,
      name: stored.name ?? '',
      localPort: String(stored.localPort),
      target: `${stored.targetHost}:${stored.targetPort}`,
    })),
  }
}

const portFault = (port: string) => (isPort(Number(port)) ? '' : 'A port is a whole number from 1 to 65535.')

const addressFault = (host: string) =>
  host.trim() === '' ? 'A host needs an address.' : /\s/.test(host.trim()) ? 'An address has no blanks.' : ''

function forwardOf({ stored, id, name, localPort, target }: ForwardDraft): PortForward {
  const { host, port } = parseAddress(target)
  return {
    ...stored,
    kind: 'local',
    id,
    ...(name.trim() ? { name: name.trim() } : { name: undefined }),
    localPort: Number(localPort),
    targetHost: host,
    targetPort: port ?? 0,
  } as PortForward
}

const forwardFault = ({ localPort, target }: ForwardDraft) =>
  portFault(localPort) ||
  (parseAddress(target).port ? '' : 'The target is an address with its port, like db:5432.')

function payloadOf(draft: Draft): HostPayload {
  const tags = draft.tags
    .split(',')
    .map(tag => tag.trim())
    .filter(Boolean)
  return {
    name: draft.name.trim() || draft.host.trim(),
    host: draft.host.trim(),
    port: Number(draft.port),
    username: draft.username.trim(),
    authType: draft.authType,
    sshKeyId: draft.authType === 'publicKey' ? draft.sshKeyId : null,
    identityId: draft.authType === 'identity' ? draft.identityId : null,
    tags: tags.length > 0 ? tags : null,
    jumpHostIds: draft.jumpHostIds,
    portForwards: draft.forwards.map(forwardOf),
    ...(draft.authType === 'password'
      ? draft.password === null
        ? {}
        : { password: draft.password }
      : { password: null }),
  }
}

export function HostDialog({
  host,
  address,
  folderId,
  onClose,
}: {
  host: Host | undefined
  /** What was searched for and not found: the new host's address. */
  address: string | undefined
  folderId: string | null
  onClose: () => void
}) {
  const { hosts, folders } = useHosts()
  const [draft, setDraft] = useState(() => draftOf(host, address, folderId))
  const [left, setLeft] = useState<ReadonlySet<keyof Draft>>(new Set())
  const [notes, setNotes] = useState<string | null>(host ? null : '')
  const [isMoreOpen, setMoreOpen] = useState(Boolean(host?.jumpHostIds?.length || host?.portForwards?.length))
  const { busy, error, submit } = useSubmission(onClose)

  const change = (part: Partial<Draft>) => setDraft(draft => ({ ...draft, ...part }))
  const leave = (field: keyof Draft) => () => setLeft(left => new Set(left).add(field))
  const faultOf = (field: keyof Draft, fault: string) => (left.has(field) ? fault : '')
  const missing =
    draft.authType === 'publicKey' && !draft.sshKeyId
      ? 'Choose a key.'
      : draft.authType === 'identity' && !draft.identityId
        ? 'Choose an identity.'
        : ''
  const fault =
    addressFault(draft.host) ||
    portFault(draft.port) ||
    missing ||
    draft.forwards.map(forwardFault).find(Boolean)

  const save = () => {
    if (fault) {
      setLeft(new Set(['host', 'port', 'sshKeyId', 'identityId', 'forwards']))
      if (draft.forwards.some(forwardFault)) setMoreOpen(true)
      return
    }
    const folder = draft.folderId === noFolder ? null : draft.folderId
    submit(async () => {
      const payload = payloadOf(draft)
      if (!host) return createHost({ ...payload, notes }, folder)
      await updateHost(host.id, { ...payload, ...(notes === null ? {} : { notes }) })
      if (folder !== host.folderId) await placeHosts([host.id], { folderId: folder })
    })
  }

  const takeApart = (text: string) => {
    const { host, port, username } = parseAddress(text)
    change({ host, ...(port ? { port: String(port) } : {}), ...(username ? { username } : {}) })
  }

  const openMore = async () => {
    setMoreOpen(!isMoreOpen)
    if (notes !== null || !host) return
    const data = await callCommand('host_get_data', { hostId: host.id, includePassword: false })
    setNotes(notes => notes ?? data.notes ?? '')
  }

  return (
    <Dialog
      open
      onOpenChange={onClose}
      title={host ? `Edit ${host.name}` : 'New host'}
      error={error}
      onSubmit={save}
      buttons={
        <>
          <Button onClick={onClose}>Cancel</Button>
          <Button type="submit" variant="primary" busy={busy}>
            {host ? 'Save' : 'Add host'}
          </Button>
        </>
      }
    >
      <Field label="Name">
        <TextInput
          value={draft.name}
          placeholder={draft.host}
          onChange={event => change({ name: event.target.value })}
        />
      </Field>
      <div className="grid grid-cols-[1fr_88px] gap-3">
        <Field label="Address" error={faultOf('host', addressFault(draft.host))}>
          <TextInput
            value={draft.host}
            placeholder="web1.example.com"
            onChange={event => change({ host: event.target.value })}
            onPaste={event => {
              const text = event.clipboardData.getData('text/plain')
              if (!/[@:]/.test(text)) return
              event.preventDefault()
              takeApart(text)
            }}
            onBlur={leave('host')}
          />
        </Field>
        <Field label="Port" error={faultOf('port', portFault(draft.port))}>
          <TextInput
            value={draft.port}
            inputMode="numeric"
            onChange={event => change({ port: event.target.value.trim() })}
            onBlur={leave('port')}
            className="tabular-nums"
          />
        </Field>
      </div>
      <div className="grid grid-cols-2 gap-3">
        <Field label="User">
          <TextInput
            value={draft.username}
            placeholder="root"
            onChange={event => change({ username: event.target.value })}
          />
        </Field>
        <Field label="Folder">
          <Select
            value={draft.folderId}
            onChange={folderId => change({ folderId })}
            options={[
              { value: noFolder, label: 'Hosts' },
              ...inOrder([...folders.values()]).map(({ id }) => ({
                value: id,
                label: folderPath(folders, id)
                  .map(({ name }) => name)
                  .join(' / '),
              })),
            ]}
          />
        </Field>
      </div>
      <Field label="Sign in with">
        <Select
          value={draft.authType}
          onChange={authType => change({ authType })}
          options={[
            { value: 'password', label: 'Password' },
            { value: 'publicKey', label: 'SSH key' },
            { value: 'identity', label: 'Identity' },
            { value: 'none', label: 'Ask when connecting' },
          ]}
        />
      </Field>
      {draft.authType === 'password' && (
        <Field label="Password">
          <PasswordInput
            value={draft.password ?? '•'.repeat(host?.passwordLength ?? 0)}
            onChange={event =>
              // The dots stand for the stored password: whoever types begins anew.
              change({
                password:
                  draft.password === null ? event.target.value.replaceAll('•', '') : event.target.value,
              })
            }
            reveal={async () => {
              if (draft.password !== null || !host) return
              const data = await callCommand('host_get_data', { hostId: host.id, includePassword: true })
              change({ password: data.password ?? '' })
            }}
          />
        </Field>
      )}
      {draft.authType === 'publicKey' && (
        <EntryField
          label="SSH key"
          entryType="ssh-key"
          value={draft.sshKeyId}
          error={faultOf('sshKeyId', missing)}
          onChange={sshKeyId => change({ sshKeyId })}
        />
      )}
      {draft.authType === 'identity' && (
        <EntryField
          label="Identity"
          entryType="identity"
          value={draft.identityId}
          error={faultOf('identityId', missing)}
          onChange={identityId => change({ identityId })}
        />
      )}
      <button
        type="button"
        aria-expanded={isMoreOpen}
        onClick={() => void openMore()}
        className="flex items-center gap-1 self-start rounded-sm font-medium"
      >
        <ChevronRight size={14} className={classes(isMoreOpen && 'rotate-90')} aria-hidden />
        More
      </button>
      {isMoreOpen && (
        <>
          <Jumps
            value={draft.jumpHostIds}
            onChange={jumpHostIds => change({ jumpHostIds })}
            choices={[...hosts.values()].filter(({ id }) => id !== host?.id)}
          />
          <Forwards
            value={draft.forwards}
            showFaults={left.has('forwards')}
            onChange={forwards => change({ forwards })}
          />
          <Field label="Tags" hint="Separated by commas.">
            <TextInput value={draft.tags} onChange={event => change({ tags: event.target.value })} />
          </Field>
          <Field label="Notes">
            <TextArea
              value={notes ?? ''}
              disabled={notes === null}
              onChange={event => setNotes(event.target.value)}
            />
          </Field>
        </>
      )}
    </Dialog>
  )
}

export function EntryField({
  label,
  entryType,
  value,
  error,
  onChange,
}: {
  label: string
  entryType: EntryType
  value: string
  error?: string
  onChange: (id: string) => void
}) {
  const options = useEntryOptions(entryType)
  return (
    <Field
      label={label}
      error={error}
      hint={
        options.length === 0 &&
        (entryType === 'ssh-key' ? 'Add one on the Vault page first.' : 'Add one on the Vault page first.')
      }
    >
      <Select
        value={value}
        onChange={onChange}
        options={options}
        placeholder="Choose"
        disabled={options.length === 0}
      />
    </Field>
  )
}

function Group({ title, action, children }: { title: string; action: ReactNode; children: ReactNode }) {
  return (
    <fieldset className="flex flex-col gap-2">
      <div className="flex items-center">
        <legend className="grow text-sm font-medium">{title}</legend>
        {action}
      </div>
      {children}
    </fieldset>
  )
}

function Jumps({
  value,
  onChange,
  choices,
}: {
  value: string[]
  onChange: (ids: string[]) => void
  choices: Host[]
}) {
  const rest = choices.filter(({ id }) => !value.includes(id)).toSorted((a, b) => byName(a.name, b.name))
  const swap = (i: number) => onChange(value.with(i, value[i + 1] ?? '').with(i + 1, value[i] ?? ''))
  return (
    <Group title="Connect through" action={null}>
      {value.map((id, i) => (
        <div key={id} className="flex items-center gap-1">
          <span className="w-5 text-muted-foreground tabular-nums">{i + 1}</span>
          <span className="grow truncate">
            {choices.find(host => host.id === id)?.name ?? 'A host that is gone'}
          </span>
          <IconButton label="Earlier" icon={ArrowUp} disabled={i === 0} onClick={() => swap(i - 1)} />
          <IconButton
            label="Later"
            icon={ArrowDown}
            disabled={i === value.length - 1}
            onClick={() => swap(i)}
          />
          <IconButton label="Remove" icon={X} onClick={() => onChange(value.toSpliced(i, 1))} />
        </div>
      ))}
      {value.length < mostJumps && (
        <Select
          label="Add a jump host"
          value=""
          placeholder={rest.length > 0 ? 'Add a jump host' : 'No other hosts yet'}
          disabled={rest.length === 0}
          onChange={id => onChange([...value, id])}
          options={rest.map(({ id, name }) => ({ value: id, label: name }))}
        />
      )}
    </Group>
  )
}

function Forwards({
  value,
  showFaults,
  onChange,
}: {
  value: ForwardDraft[]
  showFaults: boolean
  onChange: (forwards: ForwardDraft[]) => void
}) {
  const change = (i: number, part: Partial<ForwardDraft>) =>
    onChange(value.with(i, { ...(value[i] as ForwardDraft), ...part }))
  return (
    <Group
      title="Port forwards"
      action={
        value.length < mostForwards && (
          <IconButton
            label="Add a port forward"
            icon={Plus}
            onClick={() =>
              onChange([...value, { id: crypto.randomUUID(), name: '', localPort: '', target: '' }])
            }
          />
        )
      }
    >
      {value.map((forward, i) => (
        <div key={forward.id} className="flex flex-col gap-1">
          <div className="grid grid-cols-[72px_16px_1fr_1fr_32px] items-center gap-2">
            <TextInput
              aria-label="Local port"
              placeholder="8080"
              value={forward.localPort}
              onChange={event => change(i, { localPort: event.target.value.trim() })}
              className="tabular-nums"
            />
            <span aria-hidden>→</span>
            <TextInput
              aria-label="Target"
              placeholder="db:5432"
              value={forward.target}
              onChange={event => change(i, { target: event.target.value })}
            />
            <TextInput
              aria-label="Name"
              placeholder="Name"
              value={forward.name}
              onChange={event => change(i, { name: event.target.value })}
            />
            <IconButton label="Remove" icon={X} onClick={() => onChange(value.toSpliced(i, 1))} />
          </div>
          {showFaults && forwardFault(forward) && <p className="text-sm">{forwardFault(forward)}</p>}
        </div>
      ))}
    </Group>
  )
}
