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

/** Folders count only where nothing else does. */
export const countOf = (entries: readonly PlannedEntry[]) =>
  entries.filter(({ table }) => nouns.some(([named]) => named === table)).length || entries.length

/** "12 hosts, 3 keys and 2 identities", or "2 folders". */
export function amountOf(entries: readonly PlannedEntry[]): string {
  const amounts = nouns.flatMap(([table, one, many]) => {
    const count = entries.filter(entry => entry.table === table).length
    return count > 0 ? counted(count, one, many) : []
  })
  return listed(amounts.length > 0 ? amounts : [counted(entries.length, 'folder')])
}

/** What is told of entries that have gone to that vault. */
export function outcomeOf(entries: readonly PlannedEntry[], to: Vault, isOffline: boolean): string {
  const isOne = countOf(entries) === 1
  return isOffline
    ? `${amountOf(entries)} ${isOne ? 'goes' : 'go'} to ${vaultName(to)} once you are online`
    : `${amountOf(entries)} ${isOne ? 'is' : 'are'} in ${vaultName(to)} now`
}

/** The ids of the team's members, invited people included. Undefined while they aren't known. */
export function membersOf(teamId: string): ReadonlySet<string> | undefined {
  const chain = memberOf(useTeamDetails.getState().chains, teamId)
  return chain && new Set(headOf(chain).members.map(({ userId }) => userId))
}

/** Who can no longer read what goes from the team to that vault. Nothing when all of them still can. */
export function whoLoses(team: string, to: Vault): string | undefined {
  const everybodyElse = `Everybody else in ${vaultName(team)}`
  const members = membersOf(team)
  if (!members) return everybodyElse
  const staying = to ? membersOf(to) : undefined
  // The person who moves the entries is in both teams or owns the other vault, and so loses nothing.
  const losing = [...members].filter(id => !staying?.has(id)).length - (staying ? 0 : 1)
  if (losing === 0) return undefined
  return losing < members.size - 1
    ? `Everybody in ${vaultName(team)} who isn't in ${vaultName(to)}`
    : everybodyElse
}

/** Who will be able to read what goes there. Invited people count, since they have the team's key already. */
export function readersOf(vault: Vault, isOne: boolean): string {
  const them = isOne ? 'it' : 'them'
  if (!vault) return `Only you can read ${them}.`
  const count = membersOf(vault)?.size
  if (count === 1) return `Only you can read ${them} until ${vaultName(vault)} gets another member.`
  const all = count === 2 ? 'Both' : ['All', count].filter(Boolean).join(' ')
  return `${all} members of ${vaultName(vault)} can read ${them}.`
}
