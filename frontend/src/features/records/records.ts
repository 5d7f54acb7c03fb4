import { AccountChangedError, callCommand, emitEventTo, mainWindow, type Commands } from '@/bridge'

import { currentUserId, openUserId } from '../account/store'
import { teamOf, useTeamStore } from '../account/team-store'
import {
  keepingFormer,
  kinds,
  queueing,
  recordTables,
  syncedColumns,
  syncModeKey,
  type RecordTable,
} from './kinds'
import { withRecords } from './lock'

export type { RecordTable }

/** Whether a record goes to the account's other devices. */
export type SyncMode = 'synced' | 'device'

export const sourceOf = (syncMode: SyncMode) => (syncMode === 'synced' ? 'cloud' : 'device')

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
  cekVersion: number
  createdAt: number
  updatedAt: number
  /** "device" for a row that exists nowhere else, "cloud" for one that a server has or is to get. */
  source: 'device' | 'cloud'
  /** The server's stamp of the version from which this one was made. */
  syncedAt: number | null
  folderId?: string | null
  folder?: string | null
  parentId?: string | null
  sortOrder?: number
  lastUsedAt?: number | null
}

/** What opens a record: its sealed content, and whose it is. */
export type Envelope = Pick<SealedRow, 'id' | 'teamId' | 'personalWorkspaceId' | keyof Sealed>

/** Stands for the version of the open vault's key, which `runBatch` puts in its place. */
export const dekVersion = Symbol('dekVersion')

export type Columns = Record<string, Value | typeof dekVersion>

export interface Statement {
  sql: string
  params: (Value | typeof dekVersion)[]
  method: 'run'
  /**
   * The change to queue for the server. A move is a put that names another vault. "Follow" deletes a folder or host key
   * that only moved entries used. It is queued even if the row was only on this device: from the queue it comes back
   * when the server refuses the moves.
   */
  change?: {
    table: RecordTable
    id: string
    operation: 'put' | 'delete' | 'move' | 'follow'
    /**
     * The entry that this is a copy of. While that exists, an unchanged copy needn't be saved when its vault is lost.
     */
    original?: string
  }
}

export const statement = (sql: string, ...params: Statement['params']): Statement => ({
  sql,
  params,
  method: 'run',
})

const quoted = (name: string) => `"${name}"`

/** Does the work, and fails if another account was opened meanwhile: the result belongs to the former one. */
export async function sameAccount<T>(operation: string, work: (userId: string) => Promise<T>): Promise<T> {
  const userId = currentUserId()
  const result = await work(userId)
  requireAccount(userId, operation)
  return result
}

export function requireAccount(userId: string, operation: string) {
  if (openUserId() !== userId) throw new AccountChangedError(operation)
}

export async function query<Row>(sql: string, params: Value[] = []): Promise<Row[]> {
  const { rows } = await callCommand('cache_execute_sql', { sql, params, method: 'all' })
  return rows as Row[]
}

/** The account's rows of each table, all as they were in one moment. With `teamIds` other teams' rows are left out. */
export async function snapshot(
  tables: readonly RecordTable[],
  teamIds?: readonly string[],
): Promise<SealedRow[][]> {
  const marks = teamIds?.map((_, i) => `?${i + 2}`).join(', ')
  const inVaults = teamIds ? ` AND ("teamId" IS NULL OR "teamId" IN (${marks}))` : ''
  const statements = tables.map(table => ({
    sql: `SELECT * FROM ${table} WHERE "cacheOwnerUserId" = ?1${inVaults}`,
    params: [currentUserId(), ...(teamIds ?? [])],
    method: 'all',
  }))
  return (await callCommand('cache_execute_sql_batch', { statements })).map(({ rows }) => rows as SealedRow[])
}

export async function find(table: RecordTable, id: string): Promise<SealedRow> {
  const owned = `SELECT * FROM ${table} WHERE "cacheOwnerUserId" = ?1 AND "id" = ?2`
  const [row] = await query<SealedRow>(owned, [currentUserId(), id])
  if (!row) throw new Error('This entry is no longer there')
  return row
}

/** Rows are read in groups of this size: the window would stand still while it takes 100,000 at once. */
const mostIds = 1000

/** The rows of these ids that are still there. `columns` names the wanted ones in SQL. */
export async function findAll<Row extends { id: unknown } = SealedRow>(
  table: string,
  ids: readonly string[],
  columns = '*',
): Promise<Row[]> {
  const wanted = [...new Set(ids)]
  const pieces = Array.from({ length: Math.ceil(wanted.length / mostIds) }, (_, i) =>
    wanted.slice(i * mostIds, (i + 1) * mostIds),
  )
  const rows = await eachOf(pieces, 2, piece => {
    const marks = piece.map((_, i) => `?${i + 2}`).join(', ')
    const owned = `SELECT ${columns} FROM ${table} WHERE "cacheOwnerUserId" = ?1 AND "id" IN (${marks})`
    return query<Row>(owned, [currentUserId(), ...piece])
  })
  return rows.flat()
}

/** The rows of these ids, in whichever tables they are. */
export const findAnywhere = async (ids: readonly string[]) =>
  (await Promise.all(recordTables.map(table => findAll(table, ids)))).flat()

/** Runs all of the statements or none. */
export const batch = (statements: Statement[]) => withRecords(() => runBatch(statements))

/**
 * A new copy of an entry is queued with "copy:" and the original's id as its source. While it waits there, its edits
 * are queued with the same source.
 */
const sourceOfChange = `coalesce((SELECT "source" FROM sync_queue
  WHERE "cacheOwnerUserId" = ?1 AND "entityId" = ?2 AND "source" LIKE 'copy:%'), "source")`

/**
 * Like `batch`, for callers that hold the lock on all records already, or whose statements touch no record. A change of
 * a row that syncs goes into the queue for the server in the same batch.
 */
export async function runBatch(statements: Statement[]): Promise<void> {
  if (statements.length === 0) return
  const queued = new Set<Statement>()
  const all = statements.flatMap(one => {
    if (!one.change) return one
    const { table, id, operation, original } = one.change
    const ofRow = (sql: string, ...more: Value[]) => statement(sql, one.params[0]!, id, ...more)
    const isRemoval = operation === 'delete' || operation === 'follow'
    const condition = operation === 'follow' ? `"id" = ?2` : `"id" = ?2 AND "source" = 'cloud'`
    const queueAs = (source: string) => queueing(table, isRemoval ? 'delete' : 'put', condition, source)
    const queue =
      original === undefined
        ? ofRow(queueAs(isRemoval ? `"source"` : sourceOfChange))
        : ofRow(queueAs(`'copy:' || ?3`), original)
    queued.add(queue)
    if (isRemoval) return [queue, one]
    return operation === 'move' ? [ofRow(keepingFormer(table)), one, queue] : [one, queue]
  })
  const version =
    all.some(({ params }) => params.includes(dekVersion)) && (await callCommand('km_get_dek_version'))
  const results = await callCommand('cache_execute_sql_batch', {
    statements: all.map(({ sql, params, method }) => ({
      sql,
      params: params.map(value => (value === dekVersion ? version : value)),
      method,
    })),
  })
  if (all.some((one, i) => queued.has(one) && results[i]!.rowsAffected > 0))
    emitEventTo(mainWindow, 'sync://queue-recount-request', null).catch(failure =>
      console.error('[Records] Could not tell of a queued change:', failure),
    )
}

/** Without a `source` in the columns, the account's sync mode decides if the row syncs. A team's rows always do. */
export function inserting(table: RecordTable, id: string, sealed: Sealed, columns: Columns = {}): Statement {
  const owner = currentUserId()
  const now = Date.now()
  const { source = null, ...others } = columns
  const row = {
    id,
    userId: owner,
    ...(syncedColumns(table).includes('personalWorkspaceId') && { personalWorkspaceId: owner }),
    ...pickSealed(sealed),
    cekVersion: 1,
    dekVersion,
    schemaVersion: 1,
    createdAt: now,
    updatedAt: now,
    ...others,
    ...(others.teamId && { userId: null }),
    ...(others.teamId &&
      syncedColumns(table).includes('personalWorkspaceId') && { personalWorkspaceId: null }),
  } as const
  const names = Object.keys(row)
  const byMode = `coalesce(?2, (SELECT 'cloud' FROM cache_metadata WHERE "key" = ?3 AND "value" = 'synced'), 'device')`
  return {
    sql: `INSERT INTO ${table} ("cacheOwnerUserId", "source", ${names.map(quoted).join(', ')}) VALUES (?1, ${byMode}, ${names.map((_, i) => `?${i + 4}`).join(', ')})`,
    params: [owner, others.teamId ? 'cloud' : source, syncModeKey(owner), ...Object.values(row)],
    method: 'run',
    change: { table, id, operation: 'put' },
  }
}

export function updating(table: RecordTable, id: string, columns: Columns): Statement {
  const names = Object.keys(columns)
  return {
    sql: `UPDATE ${table} SET ${names.map((name, i) => `${quoted(name)} = ?${i + 3}`).join(', ')} WHERE "cacheOwnerUserId" = ?1 AND "id" = ?2`,
    params: [currentUserId(), id, ...Object.values(columns)],
    method: 'run',
    ...(names.some(name => syncedColumns(table).includes(name)) && {
      change: { table, id, operation: 'put' },
    }),
  }
}

/** A changed record: all five sealed columns go together, or it never opens again. */
export const resealing = (table: RecordTable, id: string, sealed: Sealed, more?: Columns) =>
  updating(table, id, { ...pickSealed(sealed), ...more, updatedAt: Date.now() })

/**
 * A record goes to another vault, a team's or with null one's own, and keeps its id. The version from before waits
 * beside the queue until the server has taken the move.
 */
export const moving = (
  table: RecordTable,
  { id, cekVersion }: SealedRow,
  sealed: Sealed,
  teamId: string | null,
  columns: Columns,
): Statement => {
  const owner = teamId ? null : currentUserId()
  return {
    ...resealing(table, id, sealed, {
      ...columns,
      teamId,
      userId: owner,
      ...(syncedColumns(table).includes('personalWorkspaceId') && { personalWorkspaceId: owner }),
      cekVersion: cekVersion + 1,
      dekVersion,
      source: 'cloud',
    }),
    change: { table, id, operation: 'move' },
  }
}

export const removing = (table: RecordTable, id: string): Statement => ({
  sql: `DELETE FROM ${table} WHERE "cacheOwnerUserId" = ?1 AND "id" = ?2`,
  params: [currentUserId(), id],
  method: 'run',
  change: { table, id, operation: 'delete' },
})

/** Deletes a folder whose whole content moves to another vault, or the key of a server whose hosts all do. */
export const removingFollower = (table: RecordTable, id: string): Statement => ({
  ...removing(table, id),
  change: { table, id, operation: 'follow' },
})

/**
 * Notes that an entry's move also makes or removes the record `follower`: if the entry has to come back, that is undone
 * too. Belongs in the batch of the move.
 */
export const notingFollower = (entryId: string, follower: string) =>
  statement(
    `UPDATE sync_quarantine SET "payload" = json_insert("payload", '$.followers[#]', ?3)
     WHERE "cacheOwnerUserId" = ?1 AND "entityId" = ?2 AND "status" = 'moving' AND "recoveryAction" IS NULL`,
    ...[currentUserId(), entryId, follower],
  )

export const storingMetadata = (key: string, value: string) =>
  statement(
    'INSERT INTO cache_metadata ("key", "value") VALUES (?1, ?2) ON CONFLICT("key") DO UPDATE SET "value" = excluded."value"',
    key,
    value,
  )

/** Stores the value only if the key has none yet. */
export const storingMetadataOnce = (key: string, value: string) =>
  statement(
    'INSERT INTO cache_metadata ("key", "value") VALUES (?1, ?2) ON CONFLICT("key") DO NOTHING',
    key,
    value,
  )

/** The identities that this device remembers for hosts, in place of the sign-in in the host's record. */
export const overridesTable = 'cache_user_host_auth_overrides'

/** A host or identity that is being deleted keeps its logins until the server has agreed: it may come back. */
export const removingOverrides = (column: 'hostId' | 'identityId', id: string): Statement => ({
  sql: `DELETE FROM ${overridesTable} WHERE "cacheOwnerUserId" = ?1 AND ${quoted(column)} = ?2 AND "source" = 'device'
    AND NOT EXISTS (SELECT 1 FROM sync_queue WHERE "cacheOwnerUserId" = ?1 AND "entityId" = ?2 AND "operation" = 'delete')`,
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
export const envelope = (row: Envelope) => ({
  id: row.id,
  ...pickSealed(row),
  teamId: row.teamId,
  personalWorkspaceId: row.personalWorkspaceId,
})

export async function seal(id: string, payload: object, workspaceId?: string): Promise<Sealed> {
  const userId = currentUserId()
  return callCommand('km_create_vault_entry', {
    payloadJson: JSON.stringify(payload),
    entryId: id,
    expectedUserId: userId,
    personalWorkspaceId: workspaceId ?? userId,
  })
}

/** Seals a new record for the vault of the team, or with null for the personal one. */
async function sealFor(
  teamId: string | null,
  table: RecordTable,
  id: string,
  payload: object,
): Promise<Sealed> {
  if (!teamId) return seal(id, payload)
  // A dialog keeps the vault for which it was opened.
  if (!teamOf(teamId)) throw new Error('You are no longer in this team.')
  const entry = { teamId, entryId: id, expectedUserId: currentUserId() }
  return table === 'cache_encrypted_folder'
    ? callCommand('tm_create_vault_entry', { ...entry, payloadJson: JSON.stringify(payload) })
    : callCommand('tm_encrypt_team_entry', { ...entry, payload: JSON.stringify(payload) })
}

/** Seals a new record, and adds the members that every record has. Members that are null are left out. */
export function sealNew(teamId: string | null, table: RecordTable, id: string, payload: object) {
  const members = Object.entries(payload).filter(([, value]) => value !== null)
  return sealFor(teamId, table, id, {
    ...Object.fromEntries(members),
    createdAt: Date.now(),
    schemaVersion: 1,
  })
}

/** Seals a new record and stores it, in the vault that is shown unless the columns name one. */
export async function add(
  table: RecordTable,
  id: string,
  payload: object,
  columns?: Columns,
): Promise<SealedRow> {
  const { teamId = useTeamStore.getState().currentTeamId } = (columns ?? {}) as { teamId?: string | null }
  const userId = currentUserId()
  // The lock covers the sealing too: while a team's key is being replaced, the record could be sealed under a new key
  // that the server then refuses.
  return withRecords(async () => {
    // Another account may have been opened while the lock was awaited.
    requireAccount(userId, 'adding an entry')
    const sealed = await sealNew(teamId, table, id, payload)
    await batch([inserting(table, id, sealed, { ...columns, teamId })])
    return find(table, id)
  })
}

/** The entry type that the back end expects for a team's record. Folders have none of their own and go as hosts. */
const sealedAs = (table: RecordTable) =>
  ['host', 'folder'].includes(kinds[table].type) ? 'ssh-host' : kinds[table].type

/** Seals a record with other values for some of its members; null removes one. */
export const sealChanged = (
  table: RecordTable,
  row: Envelope,
  changes: object,
  rotateCek = false,
): Promise<Sealed> =>
  callCommand('vm_update_entry', {
    input: {
      ...envelope(row),
      entryId: row.id,
      entryType: sealedAs(table),
      updatesJson: JSON.stringify(changes),
      rotateCek,
      expectedUserId: currentUserId(),
    },
  })

/** Changes members of a folder, key or identity; null removes one. Gives the row as it is stored now. */
export async function amend(
  table: RecordTable,
  row: SealedRow,
  changes: object,
  rotateCek = false,
): Promise<SealedRow> {
  const sealed = await sealChanged(table, row, changes, rotateCek)
  await batch([resealing(table, row.id, sealed, rotateCek ? { cekVersion: row.cekVersion + 1 } : {})])
  return { ...row, ...pickSealed(sealed) }
}

/** The row's content sealed for another vault, under the same id unless the changes name a new one. */
export const resealedFor = (
  teamId: string | null,
  table: RecordTable,
  row: Envelope,
  changes: Partial<Commands['vm_reencrypt_entry']['args']['input']> = {},
): Promise<Sealed> =>
  callCommand('vm_reencrypt_entry', {
    input: {
      ...pickSealed(row),
      sourceTeamId: row.teamId,
      sourcePersonalWorkspaceId: row.personalWorkspaceId,
      sourceEntryId: row.id,
      targetTeamId: teamId,
      targetPersonalWorkspaceId: teamId ? null : currentUserId(),
      newEntryId: row.id,
      entryType: sealedAs(table),
      expectedUserId: currentUserId(),
      ...changes,
    },
  })

/**
 * Changes of one record wait for each other, in whichever windows they are made: written in another order than
 * sealed, the later one would be lost. A window that is destroyed gives up its turn.
 */
export const inTurn = async <T>(id: string, work: () => Promise<T>): Promise<T> =>
  withRecords(async () => navigator.locks.request(`record:${id}`, work))

/**
 * Does the work of an entry's dialog, but fails if the entry has moved since the dialog opened: the folders, keys and
 * jump hosts that were chosen there lie in the old vault. While the work runs, nothing can move.
 */
export const inSameVault = <T>(
  table: RecordTable,
  id: string,
  vault: string | null | undefined,
  work: () => Promise<T>,
): Promise<T> =>
  withRecords(async () => {
    if ((await find(table, id)).teamId !== (vault ?? null))
      throw new Error('This entry was moved to another vault meanwhile. Close this and open it again.')
    return work()
  })

type Places = ReadonlyMap<string, { teamId?: string | null }>

/**
 * For a deletion that somebody was asked about: fails if one of the entries has moved since, to people who would lose it.
 */
export function requireSameVaults(ids: readonly string[], seen: Places, present: Places) {
  const hasMoved = (id: string) => {
    const [before, now] = [seen.get(id), present.get(id)]
    return before && now && (before.teamId ?? null) !== (now.teamId ?? null)
  }
  if (ids.some(hasMoved))
    throw new Error('Something was moved to another vault meanwhile, so nothing was deleted.')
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
