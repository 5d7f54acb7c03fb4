import { useState } from 'react'

import { callCommand } from '@/bridge'
import { Field, PasswordInput } from '@/ui/field'
import { Select, type Option } from '@/ui/select'
import type { LeftFields } from '@/ui/use-left-fields'

import { useEntryOptions } from '../vault/store'
import { faultsOf, type Draft } from './host-draft'
import type { Host, SignIn } from './types'

/** What each part of the host dialog works with. */
export interface DraftProps {
  /** As it is stored, unless it is new. */
  host: Host | undefined
  draft: Draft
  change: (part: Partial<Draft>) => void
  fields: LeftFields
}

const ways: Option<SignIn>[] = [
  { value: 'password', label: 'Password' },
  { value: 'publicKey', label: 'SSH key' },
  { value: 'identity', label: 'Identity' },
  { value: 'none', label: 'Ask when connecting' },
]

export function SignInFields(props: DraftProps) {
  const { draft, change } = props
  return (
    <div className="grid grid-cols-2 gap-3">
      <Field label="Sign in with">
        <Select value={draft.authType} onChange={authType => change({ authType })} options={ways} />
      </Field>
      {draft.authType === 'password' && <PasswordField {...props} />}
      {draft.authType === 'publicKey' && <EntryField {...props} member="sshKeyId" />}
      {draft.authType === 'identity' && <EntryField {...props} member="identityId" />}
    </div>
  )
}

const dot = '•'

/** A stored password stays in the back end until somebody wants to see it. */
function PasswordField({ host, draft, change }: DraftProps) {
  const [revealed, setRevealed] = useState<string>()
  const text = draft.password ?? revealed
  const reveal = async () => {
    if (!host || text !== undefined) return
    const { password = '' } = await callCommand('host_get_data', { hostId: host.id, includePassword: true })
    setRevealed(password)
  }
  return (
    <Field label="Password">
      <PasswordInput
        value={text ?? dot.repeat(host?.passwordLength ?? 0)}
        placeholder="Ask when connecting"
        // The dots only stand for it: whoever types begins anew.
        onChange={({ target: { value } }) =>
          change({ password: text === undefined ? value.replaceAll(dot, '') : value })
        }
        reveal={reveal}
      />
    </Field>
  )
}

const entries = {
  sshKeyId: { label: 'SSH key', entryType: 'ssh-key' },
  identityId: { label: 'Identity', entryType: 'identity' },
} as const

function EntryField({ member, draft, change, fields }: DraftProps & { member: keyof typeof entries }) {
  const { label, entryType } = entries[member]
  const options = useEntryOptions(entryType)
  const isKnown = options.some(({ value }) => value === draft[member])
  const fault = faultsOf(draft)[member]
  return (
    <Field
      label={label}
      error={fields.shown(member, fault && (options.length > 0 ? fault : none))}
      hint={options.length === 0 && none}
    >
      <Select
        value={isKnown ? draft[member] : ''}
        onChange={id => change({ [member]: id })}
        options={options}
        placeholder={draft[member] ? 'One that was deleted' : 'Choose'}
        disabled={options.length === 0}
      />
    </Field>
  )
}

const none = 'Add one on the Vault page first.'
