// What hosts and identities don't work without.
import type { Host } from '../hosts/types'
import type { Known } from './known'
import { idOf, isEntry, vaultOf, type Stored } from './stored'
import type { Vault } from './rights'

/** The key or identity that the host's record names. */
export function signInOf({ authType, sshKeyId, fido2KeyId, identityId }: Host): string | undefined {
  if (authType === 'publicKey') return sshKeyId
  if (authType === 'fido2Key') return fido2KeyId
  return authType === 'identity' ? identityId : undefined
}

const dependenciesOf = (record: Stored, { logins }: Known) =>
  isEntry(record)
    ? [record.sshKeyId]
    : [signInOf(record), logins.get(record.id), ...(record.jumpHostIds ?? [])]

/** Those of the entries that can go to that vault without another one missing them that stays elsewhere. */
export function freeToGo(ids: readonly string[], to: Vault, known: Known): Set<string> {
  const free = new Set(ids)
  const staying = [...known.hosts.values(), ...known.entries.values()].filter(
    record => !free.has(idOf(record)) && vaultOf(record) !== to,
  )
  // The list grows while it is walked: what is needed has needs of its own.
  for (const record of staying)
    for (const id of dependenciesOf(record, known))
      if (id && free.delete(id)) staying.push((known.hosts.get(id) ?? known.entries.get(id))!)
  return free
}
