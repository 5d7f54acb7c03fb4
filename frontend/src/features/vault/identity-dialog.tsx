import { useEffect, useState } from 'react'

import { callCommand } from '@/bridge'
import { Button } from '@/ui/button'
import { Dialog } from '@/ui/dialog'
import { Field, PasswordInput, TextArea, TextInput } from '@/ui/field'
import { Select } from '@/ui/select'
import { useSubmission } from '@/ui/use-submission'

import { createEntry, updateEntry, useEntryOptions, type Entry } from './store'

const noKey = '-'

export function IdentityDialog({ entry, onClose }: { entry: Entry | undefined; onClose: () => void }) {
  const keys = useEntryOptions('ssh-key')
  const [isLoaded, setLoaded] = useState(!entry)
  const [draft, setDraft] = useState({
    label: '',
    username: '',
    password: '',
    sshKeyId: noKey,
    notes: '',
    tags: '',
  })
  const { busy, error, submit } = useSubmission(onClose)
  const change = (part: Partial<typeof draft>) => setDraft(draft => ({ ...draft, ...part }))

  useEffect(() => {
    if (!entry) return
    void callCommand('vm_get_entry_data', { entryId: entry.entryId, includeSensitive: true }).then(data => {
      change({
        label: data.metadata.label,
        username: data.metadata.username ?? '',
        password: data.password ?? '',
        sshKeyId: data.sshKeyId || noKey,
        notes: data.notes ?? '',
        tags: data.tags?.join(', ') ?? '',
      })
      setLoaded(true)
    })
  }, [entry])

  const isComplete = draft.username.trim() !== '' && (draft.password !== '' || draft.sshKeyId !== noKey)
  const save = () => {
    if (!isComplete || !isLoaded) return
    const tags = draft.tags
      .split(',')
      .map(tag => tag.trim())
      .filter(Boolean)
    const payload = {
      label: draft.label.trim() || draft.username.trim(),
      username: draft.username.trim(),
      password: draft.password || null,
      sshKeyId: draft.sshKeyId === noKey ? null : draft.sshKeyId,
      notes: draft.notes || null,
      tags: tags.length > 0 ? tags : null,
    }
    submit(() =>
      entry
        ? updateEntry(entry, payload)
        : createEntry(
            'identity',
            Object.fromEntries(Object.entries(payload).filter(([, value]) => value !== null)) as never,
          ),
    )
  }

  return (
    <Dialog
      open
      onOpenChange={onClose}
      title={entry ? `Edit ${entry.label}` : 'New identity'}
      error={error}
      onSubmit={save}
      buttons={
        <>
          <Button onClick={onClose}>Cancel</Button>
          <Button type="submit" variant="primary" busy={busy} disabled={!isComplete || !isLoaded}>
            {entry ? 'Save' : 'Add identity'}
          </Button>
        </>
      }
    >
      <Field label="Name">
        <TextInput
          value={draft.label}
          placeholder={draft.username}
          onChange={event => change({ label: event.target.value })}
        />
      </Field>
      <Field label="User">
        <TextInput value={draft.username} onChange={event => change({ username: event.target.value })} />
      </Field>
      <Field label="Password" hint="A password, a key, or both.">
        <PasswordInput value={draft.password} onChange={event => change({ password: event.target.value })} />
      </Field>
      <Field label="SSH key">
        <Select
          value={draft.sshKeyId}
          onChange={sshKeyId => change({ sshKeyId })}
          options={[{ value: noKey, label: 'None' }, ...keys]}
        />
      </Field>
      <Field label="Tags" hint="Separated by commas.">
        <TextInput value={draft.tags} onChange={event => change({ tags: event.target.value })} />
      </Field>
      <Field label="Notes">
        <TextArea value={draft.notes} onChange={event => change({ notes: event.target.value })} />
      </Field>
    </Dialog>
  )
}
