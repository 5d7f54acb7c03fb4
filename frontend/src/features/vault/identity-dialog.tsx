import { useEffect, useState } from 'react'

import { errorText } from '@/bridge'
import { Button } from '@/ui/button'
import { Dialog } from '@/ui/dialog'
import { Field, PasswordInput, TextArea, TextInput } from '@/ui/field'
import { useDialogState } from '@/ui/use-dialog-state'

import { changedMembers } from '../records/changed-members'
import { inSameVault } from '../records/records'
import { tagsIn, tagsOf, tagsText } from '../records/tags'
import { createEntry, readEntry, updateEntry, type Entry, type IdentityPayload } from '../records/vault-store'
import { EntryField } from './entry-field'

const noKey = '-'

interface Draft {
  label: string
  username: string
  sshKeyId: string
  tags: string
  password: string
  notes: string
}

const payloadOf = (draft: Draft, entry: Entry | undefined): IdentityPayload => ({
  label: draft.label.trim() || draft.username.trim(),
  username: draft.username.trim(),
  password: draft.password || null,
  sshKeyId: draft.sshKeyId === noKey ? null : draft.sshKeyId,
  notes: draft.notes || null,
  tags: tagsOf(draft.tags, entry?.otherTags),
})

const loginMembers = ['username', 'password', 'sshKeyId']

/** Stores what was edited alone: another device or a teammate may have changed the rest since the dialog opened. */
async function storeChanges(entry: Entry, before: Draft, after: Draft) {
  const old = payloadOf(before, entry)
  const changes = changedMembers(old, payloadOf(after, entry))
  const { metadata, sshKeyId, tags, ...stored } = await readEntry(entry.entryId, true)
  const now = { ...(metadata as Entry), sshKeyId, ...tagsIn(tags) } as Entry
  const elsewhere = changedMembers(old, payloadOf(draftOf(now, stored), now))
  const isLogin = (name: string) => loginMembers.includes(name)
  // A password that was typed for one user must not become another's.
  const clashes = (name: string) =>
    name in elsewhere || (isLogin(name) && Object.keys(elsewhere).some(isLogin))
  if (Object.keys(changes).some(clashes))
    throw new Error(`"${before.label}" was changed meanwhile, so nothing was saved. Look at it again.`)
  await updateEntry(entry, changes)
}

const draftOf = (
  entry: Entry | undefined,
  { password = '', notes = '' }: { password?: string; notes?: string } = {},
): Draft => ({
  label: entry?.label ?? '',
  username: entry?.username ?? '',
  sshKeyId: entry?.sshKeyId || noKey,
  tags: tagsText(entry?.tags),
  password,
  notes,
})

export function IdentityDialog({
  entry,
  vault,
  onAdded,
  onClose,
}: {
  entry?: Entry | undefined
  /** Where a new identity goes, and where the entry was when the dialog opened. */
  vault: string | null
  onAdded: (entry: Entry) => void
  onClose: () => void
}) {
  const [first, setFirst] = useState(() => draftOf(entry))
  const [draft, setDraft] = useState(first)
  const [isLoaded, setLoaded] = useState(!entry)
  const [failure, setFailure] = useState('')
  const { saving, error, handleSubmit } = useDialogState({ isOpen: true, onDone: onClose })
  const change = (part: Partial<typeof draft>) => setDraft(draft => ({ ...draft, ...part }))

  useEffect(() => {
    if (!entry) return
    readEntry(entry.entryId, true).then(
      ({ password = '', notes = '' }) => {
        setFirst(first => ({ ...first, password, notes }))
        change({ password, notes })
        setLoaded(true)
      },
      failure => setFailure(errorText(failure)),
    )
  }, [])

  const isComplete = draft.username.trim() !== '' && (draft.password !== '' || draft.sshKeyId !== noKey)
  const save = () =>
    void handleSubmit(() =>
      entry
        ? inSameVault('cache_encrypted_identity', entry.entryId, vault, () =>
            storeChanges(entry, first, draft),
          )
        : createEntry('identity', payloadOf(draft, entry), { teamId: vault }).then(onAdded),
    )

  return (
    <Dialog
      open
      onOpenChange={onClose}
      title={
        entry ? (
          <>
            Edit <bdi>{entry.label}</bdi>
          </>
        ) : (
          'New identity'
        )
      }
      error={error || failure}
      onSubmit={save}
      buttons={
        <>
          <Button disabled={saving} onClick={onClose}>
            Cancel
          </Button>
          <Button type="submit" variant="primary" busy={saving} disabled={!isComplete || !isLoaded}>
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
      <div className="grid grid-cols-2 gap-3">
        <Field label="Password" hint="A password, a key, or both.">
          <PasswordInput
            value={draft.password}
            disabled={!isLoaded}
            onChange={event => change({ password: event.target.value })}
          />
        </Field>
        <EntryField
          entryType="ssh-key"
          vault={vault}
          value={draft.sshKeyId}
          onChange={sshKeyId => change({ sshKeyId })}
          none={{ value: noKey, label: 'None' }}
        />
      </div>
      <Field label="Tags">
        <TextInput
          value={draft.tags}
          placeholder="work, eu"
          onChange={event => change({ tags: event.target.value })}
        />
      </Field>
      <Field label="Notes">
        <TextArea
          value={draft.notes}
          disabled={!isLoaded}
          onChange={event => change({ notes: event.target.value })}
        />
      </Field>
    </Dialog>
  )
}
