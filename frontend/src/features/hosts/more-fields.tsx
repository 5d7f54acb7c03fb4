import { useEffect, useState } from 'react'

import { callCommand, errorText } from '@/bridge'
import { Button } from '@/ui/button'
import { Field, TextArea, TextInput } from '@/ui/field'
import { toast } from '@/ui/notices'
import { Select } from '@/ui/select'
import { useDialogState } from '@/ui/use-dialog-state'
import { ErrorLine } from '@/ui/error-line'

import { addressText } from './address'
import { ForwardFields } from './forward-fields'
import { JumpFields } from './jump-fields'
import type { DraftProps } from './sign-in-fields'
import { forgetHostKey } from './store'
import type { Host } from './types'

/** What most hosts do without. */
export function MoreFields(props: DraftProps) {
  const { host, draft, change } = props
  return (
    <>
      <JumpFields {...props} />
      <ForwardFields {...props} />
      <div className="grid grid-cols-2 gap-3">
        <Field label="Tags">
          <TextInput
            value={draft.tags}
            placeholder="nginx, eu"
            onChange={event => change({ tags: event.target.value })}
          />
        </Field>
        <Field label="Session log">
          <Select
            value={draft.sessionLog ?? 'settings'}
            onChange={choice => change({ sessionLog: choice === 'settings' ? undefined : choice })}
            options={[
              { value: 'settings', label: 'As in the settings' },
              { value: 'on', label: 'On' },
              { value: 'off', label: 'Off' },
            ]}
          />
        </Field>
      </div>
      <NotesField {...props} />
      {host && <ForgetHostKey host={host} />}
    </>
  )
}

function NotesField({ host, draft, change }: DraftProps) {
  const [stored, setStored] = useState<{ notes?: string; error?: string }>({})
  const hostId = host?.id
  useEffect(() => {
    if (!hostId) return
    callCommand('host_get_data', { hostId, includePassword: false }).then(
      ({ notes = '' }) => setStored({ notes }),
      failure => setStored({ error: errorText(failure) }),
    )
  }, [hostId])
  const text = draft.notes ?? stored.notes
  return (
    <Field label="Notes" error={stored.error}>
      <TextArea
        value={text ?? ''}
        disabled={text === undefined}
        onChange={event => change({ notes: event.target.value, seenNotes: draft.seenNotes ?? stored.notes })}
      />
    </Field>
  )
}

function ForgetHostKey({ host }: { host: Host }) {
  const { saving, error, handleSubmit } = useDialogState({ isOpen: true })
  const forget = async () => {
    await forgetHostKey(host, host.id)
    toast.success('Host key forgotten', { description: addressText({ ...host, username: '' }) })
  }
  return (
    <>
      <div className="flex items-center gap-3">
        <Button busy={saving} onClick={() => handleSubmit(forget)}>
          Forget host key
        </Button>
        <p className="grow text-sm text-muted-foreground">
          For a server that was set up anew.{host.teamId && ' The key that its team has saved stays.'}
        </p>
      </div>
      <ErrorLine>{error}</ErrorLine>
    </>
  )
}
