import { useState } from 'react'

import { ConfirmDialog } from '@/ui/confirm-dialog'
import { listed } from '@/ui/words'

import { removeEntries, useVault, type EntryType } from '@/features/records/vault-store'
import { useUsers } from '@/features/hosts/users'

const nouns = { 'ssh-key': ['key', 'keys'], identity: ['identity', 'identities'] }

export function DeleteDialog({
  type,
  ids,
  onClose,
}: {
  type: EntryType
  ids: string[]
  onClose: () => void
}) {
  const [seen] = useState(() => useVault.getState().entries)
  const name = seen.get(ids[0] ?? '')?.label
  const { hosts, identities } = useUsers(ids)
  const isOne = ids.length === 1
  const noun = nouns[type][isOne ? 0 : 1]
  const users = [
    identities.length > 0 && `the ${nouns.identity[identities.length > 1 ? 1 : 0]} ${listed(identities)}`,
    hosts.length > 0 && `the ${hosts.length > 1 ? 'hosts' : 'host'} ${listed(hosts)}`,
  ].filter(Boolean)
  const warning =
    users.length > 0 ? `${isOne ? 'It is' : 'They are'} used by ${users.join(', and by ')}. ` : ''
  return (
    <ConfirmDialog
      title={
        isOne ? (
          <>
            Delete <bdi>{name ?? `this ${noun}`}</bdi>?
          </>
        ) : (
          `Delete ${ids.length} ${noun}?`
        )
      }
      description={`${warning}This can't be undone.`}
      action={`Delete ${noun}`}
      onConfirm={() => removeEntries(type, ids, seen)}
      onClose={onClose}
    />
  )
}
