import { AccountChangedError, callCommand } from '@/bridge'

import { currentUserId, useAccount } from '../account/store'

/** The tables that keep what a person enters; each row is sealed but for its place in the lists. */
export type RecordTable =
  'cache_encrypted_host' | 'cache_encrypted_folder' | 'cache_encrypted_keys' | 'cache_encrypted_identity'

export interface Sealed {
  encryptedCek: string
  cekNonce: string
  encryptedPayload: string
  payloadNonce: string
  payloadAad: string
}

type Value = string | number | null

/** A row as it is stored, with the columns of its own table. */
export interface SealedRow extends Sealed {
  id: string
  userId: string | null
  teamId: string | null
  personalWorkspaceId: string | null
  favorite: number
  createdAt: number
  updatedAt: number
  folderId?: string | null
  parentId?: string | null
  sortOrder?: number
  lastUsedAt?: number | null
}

type Columns = Record<string, Value>

export interface Statement {
  sql: string
  params: Value[]
  method: 'run'
}

const quoted = (name: string) => `"${name}"`

/** The same work in another account would be a mistake, so its result is thrown away. */
export async function sameAccount<T>(operation: string, work: (userId: string) => Promise<T>): Promise<T> {
  const userId = currentUserId()
  const result = await work(userId)
  if (useAccount.getState().account?.userId !== userId) throw new AccountChangedError(operation)
  return result
}

export async function query<Row>(sql: string, params: Value[] = []): Promise<Row[]> {
  const { rows } = await callCommand('cache_execute_sql', { sql, params, method: 'all' })
  return rows as Row[]
}

export const list = (table: RecordTable) =>
  query<SealedRow>(`SELECT * FROM ${table} WHERE "cacheOwnerUserId" = ?1`, [currentUserId()])

export async function find(table: RecordTable, id: string): Promise<SealedRow> {
  const owned = `SELECT * FROM ${table} WHERE "cacheOwnerUserId" = ?1 AND "id" = ?2`
  const [row] = await query<SealedRow>(owned, [currentUserId(), id])
  if (!row) throw new Error('This entry is no longer there')
  return row
}

/** All of them or none. */
export async function batch(statements: Statement[]): Promise<void> {
  if (statements.length > 0) await callCommand('cache_execute_sql_batch', { statements })
}

function inserting(table: RecordTable, id: string, sealed: Sealed, columns: Columns = {}): Statement {
  const owner = currentUserId()
  const now = Date.now()
  const row: Columns = {
    id,
    cacheOwnerUserId: owner,
    // Rows of a server may be dropped when the cache is rebuilt. These exist nowhere else.
    source: 'device',
    userId: owner,
    personalWorkspaceId: owner,
    ...pickSealed(sealed),
    cekVersion: 1,
    dekVersion: 1,
    schemaVersion: 1,
    createdAt: now,
    updatedAt: now,
    ...columns,
  }
  const names = Object.keys(row)
  return {
    sql: `INSERT INTO ${table} (${names.map(quoted).join(', ')}) VALUES (${names.map((_, i) => `?${i + 1}`).join(', ')})`,
    params: Object.values(row),
    method: 'run',
  }
}

export function updating(table: RecordTable, id: string, columns: Columns): Statement {
  const names = Object.keys(columns)
  return {
    sql: `UPDATE ${table} SET ${names.map((name, i) => `${quoted(name)} = ?${i + 3}`).join(', ')} WHERE "cacheOwnerUserId" = ?1 AND "id" = ?2 AND "source" = 'device'`,
    params: [currentUserId(), id, ...Object.values(columns)],
    method: 'run',
  }
}

/** A changed record: all five sealed columns go together, or it never opens again. */
export const resealing = (table: RecordTable, id: string, sealed: Sealed) =>
  updating(table, id, { ...pickSealed(sealed), updatedAt: Date.now() })

export const removing = (table: RecordTable, id: string): Statement => ({
  sql: `DELETE FROM ${table} WHERE "cacheOwnerUserId" = ?1 AND "id" = ?2 AND "source" = 'device'`,
  params: [currentUserId(), id],
  method: 'run',
})

/** Which identity signs in to a host that has none of its own. */
export const overridesTable = 'cache_user_host_auth_overrides'

export const removingOverrides = (column: 'hostId' | 'identityId', id: string): Statement => ({
  sql: `DELETE FROM ${overridesTable} WHERE "cacheOwnerUserId" = ?1 AND ${quoted(column)} = ?2 AND "source" = 'device'`,
  params: [currentUserId(), id],
  method: 'run',
})

export const pickSealed = (row: Sealed): Sealed & Columns => ({
  encryptedCek: row.encryptedCek,
  cekNonce: row.cekNonce,
  encryptedPayload: row.encryptedPayload,
  payloadNonce: row.payloadNonce,
  payloadAad: row.payloadAad,
})

/** A row as the commands that open it want it. */
export const envelope = (row: SealedRow) => ({
  id: row.id,
  ...pickSealed(row),
  teamId: row.teamId,
  personalWorkspaceId: row.personalWorkspaceId,
})

export async function seal(id: string, payload: object): Promise<Sealed> {
  const userId = currentUserId()
  return callCommand('km_create_vault_entry', {
    payloadJson: JSON.stringify(payload),
    entryId: id,
    expectedUserId: userId,
    personalWorkspaceId: userId,
  })
}

/** Seals a new record and stores it. Members without a value are left out. */
export async function add(
  table: RecordTable,
  id: string,
  payload: object,
  columns?: Columns,
): Promise<SealedRow> {
  const members = Object.entries(payload).filter(([, value]) => value !== null)
  const sealed = await seal(id, { ...Object.fromEntries(members), createdAt: Date.now(), schemaVersion: 1 })
  await batch([inserting(table, id, sealed, columns)])
  return find(table, id)
}

/** Changes members of a folder, key or identity; null removes one. Gives the row as it is stored now. */
export async function amend(table: RecordTable, row: SealedRow, changes: object): Promise<SealedRow> {
  const sealed = await callCommand('vm_update_entry', {
    input: {
      ...envelope(row),
      entryId: row.id,
      updatesJson: JSON.stringify(changes),
      expectedUserId: currentUserId(),
    },
  })
  await batch([resealing(table, row.id, sealed)])
  return { ...row, ...pickSealed(sealed) }
}

const queues = new Map<string, Promise<unknown>>()

/** Changes of one record wait for each other: written in another order than sealed, the later one would be lost. */
export function inTurn<T>(id: string, work: () => Promise<T>): Promise<T> {
  const turn = (queues.get(id) ?? Promise.resolve()).then(work, work)
  queues.set(id, turn)
  const leave = () => {
    if (queues.get(id) === turn) queues.delete(id)
  }
  turn.then(leave, leave)
  return turn
}

/** Does the work for each item, a few at a time, and keeps the order. */
export async function eachOf<T, R>(
  items: readonly T[],
  atOnce: number,
  work: (item: T) => Promise<R>,
): Promise<R[]> {
  const results: R[] = []
  let next = 0
  const lane = async () => {
    while (next < items.length) {
      const i = next++
      results[i] = await work(items[i] as T)
    }
  }
  await Promise.all(Array.from({ length: Math.min(atOnce, items.length) }, lane))
  return results
}
