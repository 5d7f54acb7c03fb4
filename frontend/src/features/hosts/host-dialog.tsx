import { ChevronRight } from 'lucide-react'
import { useState } from 'react'
import { flushSync } from 'react-dom'

import { Button } from '@/ui/button'
import { classes } from '@/ui/classes'
import { Dialog } from '@/ui/dialog'
import { ErrorLine } from '@/ui/error-line'
import { Field, TextInput } from '@/ui/field'
import { Select } from '@/ui/select'
import { useLeftFields } from '@/ui/use-left-fields'
import { useDialogState } from '@/ui/use-dialog-state'

import {
  sessionLogOf,
  setSessionLog,
  setStickyForwards,
  stickyForwardsOf,
  stickyRoutesOf,
} from './host-choices'
import { inSameVault } from '../records/records'
import { useVault } from '../records/vault-store'
import {
  changesOf,
  chosenRoutes,
  draftOf,
  faultsOf,
  hasForwardFaults,
  needsUser,
  newDraft,
  newForward,
  payloadOf,
  usualUser,
  withAddress,
  type Draft,
} from './host-draft'
import { MoreFields } from './more-fields'
import { folderChoices } from './search'
import { SignInFields } from './sign-in-fields'
import { createHost, hostTable, placeHosts, updateHost } from './store'
import type { Host } from './types'
import { useFoldersOf } from './of-vault'
import { useTeamStore, vaultName } from '../account/team-store'

const topLevel = '-'

export function HostDialog({
  host,
  address = '',
  folderId = null,
  onAdded,
  onForwarded,
  onClose,
}: {
  host?: Host
  /** What a new host begins with. */
  address?: string
  folderId?: string | null
  onAdded?: (host: Host) => void
  /** The dialog opens at a new port forward, and this gets the ids of those that were added. */
  onForwarded?: (host: Host, ids: readonly string[]) => void
  onClose: () => void
}) {
  // A notice can show another vault while the dialog is open. A new host still goes where it was begun: its password was
  // perhaps not meant for a whole team.
  const [vault] = useState(() => (host ? (host.teamId ?? null) : useTeamStore.getState().currentTeamId))
  const folders = useFoldersOf(vault)
  const [first] = useState(() =>
    host
      ? draftOf(host, stickyForwardsOf(host.id), sessionLogOf(host.id))
      : withAddress(newDraft(folderId), address),
  )
  const [opened] = useState(host)
  const [draft, setDraft] = useState(() =>
    onForwarded ? { ...first, forwards: [...first.forwards, newForward()] } : first,
  )
  const [isMoreOpen, setMoreOpen] = useState(draft.jumpHostIds.length + draft.forwards.length > 0)
  const identity = useVault(({ entries }) => draft.authType === 'identity' && entries.get(draft.identityId))
  const fields = useLeftFields()
  const { saving, error, handleSubmit } = useDialogState({ isOpen: true, onDone: onClose })

  const change = (part: Partial<Draft>) => setDraft(draft => ({ ...draft, ...part }))
  const faults = faultsOf(draft)
  const [hostFault, portFault] = [fields.shown('host', faults.host), fields.shown('port', faults.port)]

  const store = async (draft: Draft) => {
    const changes = changesOf(first, draft)
    const saved = host
      ? await updateHost(host.id, changes, opened && { ...opened, notes: draft.seenNotes })
      : await createHost(payloadOf(draft), draft.folderId, { teamId: vault })
    const { id } = saved
    if (host && draft.folderId !== first.folderId) await placeHosts([id], { folderId: draft.folderId })
    await setSessionLog(id, draft.sessionLog)
    await setStickyForwards(
      id,
      draft.forwards.flatMap(forward => (forward.sticks ? forward.id : [])),
      chosenRoutes(first, draft, stickyRoutesOf(id)),
    )
    if (!host) onAdded?.(saved)
    onForwarded?.(
      saved,
      draft.forwards.flatMap(({ stored, id }) => (stored ? [] : id)),
    )
  }

  const save = () => {
    const whole = withAddress(draft, draft.host)
    setDraft(whole)
    if (hasForwardFaults(whole)) setMoreOpen(true)
    if (hasForwardFaults(whole) || Object.values(faultsOf(whole)).some(Boolean)) fields.refuse()
    else
      void handleSubmit(() =>
        host ? inSameVault(hostTable, host.id, vault, () => store(whole)) : store(whole),
      )
  }

  return (
    <Dialog
      open
      onOpenChange={onClose}
      title={
        host ? (
          <>
            Edit <bdi>{first.name}</bdi>
          </>
        ) : (
          'New host'
        )
      }
      description={
        !host &&
        vault && (
          <>
            All members of <bdi>{vaultName(vault)}</bdi> can read it.
          </>
        )
      }
      error={error}
      onSubmit={save}
      buttons={
        <>
          <Button disabled={saving} onClick={onClose}>
            Cancel
          </Button>
          <Button type="submit" variant="primary" busy={saving}>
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
      <div className="grid grid-cols-[1fr_88px] gap-x-3 gap-y-1">
        <Field label="Address" faultId={hostFault && 'address-fault'}>
          <TextInput
            value={draft.host}
            placeholder="web1.example.com"
            onChange={({ target: { value }, nativeEvent }) => {
              const isPasted = (nativeEvent as InputEvent).inputType === 'insertFromPaste'
              setDraft(isPasted ? withAddress(draft, value) : { ...draft, host: value })
            }}
            onBlur={() => {
              setDraft(withAddress(draft, draft.host))
              if (draft.host) fields.leave('host')
            }}
          />
        </Field>
        <Field label="Port" faultId={portFault && 'port-fault'}>
          <TextInput
            value={draft.port}
            inputMode="numeric"
            onChange={event => change({ port: event.target.value.trim() })}
            onBlur={() => fields.leave('port')}
            className="tabular-nums"
          />
        </Field>
        <div className="col-span-2 empty:hidden">
          <ErrorLine id="address-fault">{hostFault}</ErrorLine>
          <ErrorLine id="port-fault">{portFault}</ErrorLine>
        </div>
      </div>
      <div className="grid grid-cols-2 gap-3">
        <Field label="User">
          <TextInput
            value={identity ? identity.username : draft.username}
            disabled={Boolean(identity)}
            placeholder={needsUser(draft) ? usualUser : ''}
            onChange={event => change({ username: event.target.value })}
          />
        </Field>
        <Field label="Folder">
          <Select
            value={draft.folderId && folders.has(draft.folderId) ? draft.folderId : topLevel}
            onChange={id => change({ folderId: id === topLevel ? null : id })}
            options={[{ value: topLevel, label: 'Hosts' }, ...folderChoices(folders, draft.folderId)]}
          />
        </Field>
      </div>
      <SignInFields host={host} vault={vault} draft={draft} change={change} fields={fields} />
      <button
        type="button"
        aria-expanded={isMoreOpen}
        onClick={({ currentTarget }) => {
          flushSync(() => setMoreOpen(!isMoreOpen))
          // In a small window the fields would open out of sight.
          if (!isMoreOpen) currentTarget.scrollIntoView()
        }}
        className="flex items-center gap-1 self-start rounded-sm font-medium"
      >
        <ChevronRight size={14} className={classes(isMoreOpen && 'rotate-90')} aria-hidden />
        More
      </button>
      {isMoreOpen && <MoreFields host={host} vault={vault} draft={draft} change={change} fields={fields} />}
    </Dialog>
  )
}
