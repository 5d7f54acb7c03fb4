// Hosts, keys and identities, which copying treats alike.
import type { Host } from '../hosts/types'
import type { RecordTable } from '../records/kinds'
import type { Entry } from '../records/vault-store'
import { sharedTables } from '../shares/entries'
import type { Vault } from './rights'

export type Stored = Host | Entry

export const isEntry = (record: Stored): record is Entry => 'entryId' in record
export const idOf = (record: Stored) => (isEntry(record) ? record.entryId : record.id)
export const nameOf = (record: Stored) => (isEntry(record) ? record.label : record.name)
export const vaultOf = ({ teamId }: { teamId?: string | null }): Vault => teamId ?? null

export const tableOf = (record: Stored): RecordTable =>
  sharedTables[isEntry(record) ? record.entryType : 'host']
