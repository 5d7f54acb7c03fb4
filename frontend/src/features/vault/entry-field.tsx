import { Plus } from 'lucide-react'
import { useState } from 'react'

import { Button } from '@/ui/button'
import { Field } from '@/ui/field'
import { Select, type Option } from '@/ui/select'
import { Tooltip } from '@/ui/tooltip'

import { useEntryOptions, type Entry } from '../records/vault-store'
import { IdentityDialog } from './identity-dialog'
import { NewKeyDialog } from './new-key-dialog'

const kinds = {
  'ssh-key': { label: 'SSH key', create: 'New key' },
  'security-key': { label: 'Security key', create: 'New security key' },
  identity: { label: 'Identity', create: 'New identity' },
} as const

/** Chooses a key or an identity, or makes one without leaving the form. */
export function EntryField({
  entryType,
  vault,
  value,
  onChange,
  none,
  error,
}: {
  entryType: keyof typeof kinds
  /** Whose entries it offers, and where a new one goes. */
  vault: string | null
  value: string
  onChange: (id: string) => void
  /** The option for no entry, in a form that can do without one. */
  none?: Option<string>
  error?: string | undefined
}) {
  const { label, create } = kinds[entryType]
  const securityKeys = useEntryOptions('security-key', vault)
  // An identity that was stored after a sign-in with a security key holds that key. So the identity's form, which else
  // offers only SSH keys, offers this one too.
  const held = none ? securityKeys.filter(option => option.value === value) : []
  const options = [...useEntryOptions(entryType, vault), ...held]
  const [isCreating, setCreating] = useState(false)
  const isKnown = options.some(option => option.value === value)
  const isEmpty = options.length === 0
  const dialog = {
    vault,
    onAdded: ({ entryId }: Entry) => onChange(entryId),
    onClose: () => setCreating(false),
  }
  return (
    <>
      <Field label={label} error={error}>
        <div className="flex gap-2">
          {!isEmpty && (
            <Select
              className="min-w-0"
              value={isKnown ? value : (none?.value ?? '')}
              // The select reports an empty choice when it is given a value whose option is just arriving.
              onChange={id => id && onChange(id)}
              options={none ? [none, ...options] : options}
              placeholder={value ? 'One that was deleted' : 'Choose'}
            />
          )}
          <Tooltip text={create} showsIf={() => !isEmpty}>
            <Button
              icon={Plus}
              aria-label={create}
              className={isEmpty ? 'grow' : 'w-8 px-0!'}
              onClick={() => setCreating(true)}
            >
              {isEmpty && `${create}…`}
            </Button>
          </Tooltip>
        </div>
      </Field>
      {isCreating &&
        (entryType === 'identity' ? (
          <IdentityDialog {...dialog} />
        ) : (
          <NewKeyDialog only={entryType} {...dialog} />
        ))}
    </>
  )
}
