// What hosts and identities don't work without.
import { mayUse } from '../account/team-store'
import { signInIdOf } from '../hosts/sign-in-id'
import type { Host } from '../hosts/types'
import type { Entry } from '../records/vault-store'
import type { Known } from './known'
import { idOf, isEntry, vaultOf, type Stored } from './stored'
import type { Vault } from './rights'

/** The id of the key or identity that the record names. */
export const namedIdOf = (record: Stored) => (isEntry(record) ? record.sshKeyId : signInIdOf(record))

export function signInOf(record: Stored, { entries }: Known): Entry | undefined {
  const entry = entries.get(namedIdOf(record) ?? '')
  return entry && mayUse(record, entry) ? entry : undefined
}

/** The jump hosts that the host's record names, as far as they still exist. */
export const jumpHostsOf = (host: Host, { hosts }: Known): Host[] =>
  (host.jumpHostIds ?? []).flatMap(id => hosts.get(id) ?? [])

function dependenciesOf(record: Stored, known: Known): Stored[] {
  const signIn = signInOf(record, known) ?? []
  if (isEntry(record)) return [signIn].flat()
  const remembered = known.entries.get(known.logins.get(record.id) ?? '') ?? []
  return [signIn, remembered, jumpHostsOf(record, known).filter(jumpHost => mayUse(record, jumpHost))].flat()
}

/** The keys and identities with which a team's records sign in, also through an identity. */
export function loginsOf(records: readonly Stored[], known: Known): Entry[] {
  const logins = new Set<Entry>()
  const using = records.filter(vaultOf)
  // The list grows while it is walked: an identity may have a key.
  for (const record of using) {
    const login = signInOf(record, known)
    if (!login || logins.has(login)) continue
    logins.add(login)
    using.push(login)
  }
  return [...logins]
}

/** Which of the entries can move to that vault: those that no entry staying behind needs. Without a vault, all stay. */
export function freeToGo(ids: readonly string[], to: Vault | undefined, known: Known): Set<string> {
  const free = new Set(ids)
  const staying = [...known.hosts.values(), ...known.entries.values()].filter(
    record => !free.has(idOf(record)) && vaultOf(record) !== to,
  )
  // The list grows while it is walked: what is needed has needs of its own.
  for (const record of staying)
    for (const needed of dependenciesOf(record, known)) if (free.delete(idOf(needed))) staying.push(needed)
  return free
}
