import { memberOf } from '@/bridge/readers'
import { counted, listed } from '@/ui/words'

import { vaultName } from '../account/team-store'
import type { RecordTable } from '../records/kinds'
import { headOf } from '../teams/chain'
import { useTeamDetails } from '../teams/store'
import type { PlannedEntry } from './plan'
import type { Vault } from './rights'

const nouns: readonly (readonly [RecordTable, string, string])[] = [
  ['cache_encrypted_host', 'host', 'hosts'],
  ['cache_encrypted_keys', 'key', 'keys'],
  ['cache_encrypted_identity', 'identity', 'identities'],
]

/** "12 hosts, 3 keys and 2 identities". Folders count only where nothing else does. */
export function amountOf(entries: readonly PlannedEntry[]): string {
  const amounts = nouns.flatMap(([table, one, many]) => {
    const count = entries.filter(entry => entry.table === table).length
    return count > 0 ? counted(count, one, many) : []
  })
  return listed(amounts.length > 0 ? amounts : [counted(entries.length, 'folder')])
}

/** Whoever is invited counts. Nothing while that isn't known. */
export function memberCountOf(teamId: string): number | undefined {
  const chain = memberOf(useTeamDetails.getState().chains, teamId)
  return chain && headOf(chain).members.length
}

/** Who will be able to read what goes there. Whoever is invited has the key already. */
export function readersOf(vault: Vault, isOne: boolean): string {
  const them = isOne ? 'it' : 'them'
  if (!vault) return `Only you can read ${them}.`
  const count = memberCountOf(vault)
  if (count === 1) return `Only you can read ${them} until ${vaultName(vault)} gets another member.`
  const all = count === 2 ? 'Both' : ['All', count].filter(Boolean).join(' ')
  return `${all} members of ${vaultName(vault)} can read ${them}.`
}
