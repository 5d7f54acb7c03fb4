// The three kinds of entries that can be shared, as their stores hold them.
import { reopenHosts, renewHostKey, useHosts } from '../hosts/store'
import { announceRecords } from '../records/changes'
import type { RecordTable } from '../records/kinds'
import { renewEntryKey, reopenEntries, useVault } from '../records/vault-store'
import type { SharedType } from './store'

export const sharedTables = {
  host: 'cache_encrypted_host',
  'ssh-key': 'cache_encrypted_keys',
  identity: 'cache_encrypted_identity',
} as const satisfies Record<SharedType, RecordTable>

export const nameOf = (id: string) =>
  useHosts.getState().hosts.get(id)?.name ?? useVault.getState().entries.get(id)?.label

/** Seals the entry under a new content key, which people who had the old one don't know. */
export const renewKey = (type: SharedType, id: string) =>
  type === 'host' ? renewHostKey(id) : renewEntryKey(type, id)

export async function reopen(type: SharedType, changed: string[], gone: string[]) {
  await (type === 'host' ? reopenHosts(changed, gone) : reopenEntries(type, changed, gone))
  announceRecords(type, [...gone, ...changed], true)
}
