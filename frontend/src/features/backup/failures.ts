import { errorText } from '@/bridge'

import { useFingerprints } from '../fingerprints/store'
import { useHosts } from '../hosts/store'
import { useVault } from '../records/vault-store'

const wrongAccountPassword = [
  'Wrong password',
  'Your password could not be confirmed',
  'This vault is protected by a password',
]

/** A handler that passes on a refusal of the back end in words that a person can act on. */
export function reworded(failure: unknown): never {
  const text = errorText(failure)
  if (wrongAccountPassword.includes(text)) throw new Error('Your account password is incorrect.')
  const [, id] = /^Entry (.+) could not be read$/.exec(text) ?? []
  const which = id && describe(id)
  throw which ? new Error(`${text}\n${which}`) : failure
}

function describe(id: string): string | undefined {
  const { hosts, folders, unreadable: unreadHosts } = useHosts.getState()
  const { entries, unreadable: unreadEntries } = useVault.getState()
  const { fingerprints, unreadable: unreadFingerprints } = useFingerprints.getState()

  const name = hosts.get(id)?.name ?? folders.get(id)?.name ?? entries.get(id)?.label
  if (name !== undefined) return `Its name is “${name}”.`
  const fingerprint = fingerprints.get(id)
  if (fingerprint) return `It is the fingerprint of ${fingerprint.hostname}.`

  const isIt = (record: { id: string }) => record.id === id
  const entryType = unreadEntries.find(isIt)?.entryType
  const list = unreadHosts.some(isIt)
    ? 'Hosts'
    : entryType && (entryType === 'ssh-key' ? 'Vault › SSH keys' : 'Vault › Identities')
  if (list) return `It stands in ${list} as “Can't be read”.`
  return unreadFingerprints.some(isIt) ? 'It is a stored fingerprint.' : undefined
}
