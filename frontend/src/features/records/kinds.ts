import type { RecordType } from '@/bridge'

interface Kind {
  type: RecordType
  /** Its name in the queue of changes and among kept copies. */
  entityType: string
  /** Its route at a server. */
  route: string
  /** The columns that a server keeps for this kind, beside those that it keeps for all kinds. */
  columns: readonly string[]
}

/** The tables that keep what a person enters; each row is sealed but for its place in the lists. */
export const kinds = {
  cache_encrypted_folder: {
    type: 'folder',
    entityType: 'folder',
    route: 'folders',
    columns: ['personalWorkspaceId', 'favorite', 'parentId', 'sortOrder'],
  },
  cache_encrypted_keys: {
    type: 'ssh-key',
    entityType: 'vault_key',
    route: 'vault/keys',
    columns: ['personalWorkspaceId', 'favorite', 'folder'],
  },
  cache_encrypted_identity: {
    type: 'identity',
    entityType: 'identity',
    route: 'vault/identities',
    columns: ['personalWorkspaceId', 'favorite', 'folder'],
  },
  cache_encrypted_host: {
    type: 'host',
    entityType: 'host',
    route: 'hosts',
    columns: ['personalWorkspaceId', 'favorite', 'folderId', 'sortOrder'],
  },
  cache_encrypted_fingerprint: {
    type: 'fingerprint',
    entityType: 'fingerprint',
    route: 'fingerprints',
    columns: ['hostnameHash'],
  },
} as const satisfies Record<string, Kind>

export type RecordTable = keyof typeof kinds
export type EntityType = (typeof kinds)[RecordTable]['entityType']

export const recordTables = Object.keys(kinds) as RecordTable[]

export const tableOf = (entityType: EntityType) =>
  recordTables.find(table => kinds[table].entityType === entityType)!

const everywhere = [
  'id',
  'userId',
  'teamId',
  'encryptedCek',
  'cekNonce',
  'encryptedPayload',
  'payloadNonce',
  'payloadAad',
  'cekVersion',
  'dekVersion',
  'schemaVersion',
  'createdAt',
  'updatedAt',
  'syncedAt',
]

export const syncedColumns = (table: RecordTable): string[] => [...everywhere, ...kinds[table].columns]

/** An SQL expression: the row as the JSON text of a server's record. */
export function recordJson(table: RecordTable): string {
  const value = (name: string) =>
    name === 'favorite' ? `json(CASE WHEN "favorite" THEN 'true' ELSE 'false' END)` : `"${name}"`
  return `json_object(${syncedColumns(table)
    .map(name => `'${name}', ${value(name)}`)
    .join(', ')})`
}

export const columnNames = (table: RecordTable) =>
  syncedColumns(table)
    .map(name => `"${name}"`)
    .join(', ')

/**
 * SQL expressions: the values of the columns in `columnNames`, from the payload of a queue's row, which `recordJson`
 * made.
 */
export const columnValues = (table: RecordTable) =>
  syncedColumns(table)
    .map(name => `json_extract("payload", '$.${name}')`)
    .join(', ')

/**
 * Queues the rows of the account ?1 that meet the condition, as they are at that moment. `source` is an SQL expression
 * for their source in the queue.
 */
export const queueing = (
  table: RecordTable,
  operation: 'put' | 'delete',
  condition: string,
  source = `'cloud'`,
) =>
  `INSERT INTO sync_queue ("cacheOwnerUserId", "userId", "source", "operation", "entityType", "entityId", "payload", "createdAt")
   SELECT ?1, ?1, ${source}, '${operation}', '${kinds[table].entityType}', "id", ${recordJson(table)}, ${Date.now()}
   FROM ${table} WHERE "cacheOwnerUserId" = ?1 AND ${condition}`

/** The JSON paths of what `keepingFormer` adds to the record that it keeps. */
export const followersOfMove = `'$.followers', '$.remembered'`

/**
 * Keeps the row ?2 of the account ?1 as it is before it moves to another vault, for the case that the server refuses
 * the move. The move is the entry's first change in the queue after `originalQueueId`. The login that this device
 * remembers for a host is kept with it, and `followers` will hold the ids of other records that the move makes or
 * removes.
 */
export const keepingFormer = (table: RecordTable) =>
  `INSERT INTO sync_quarantine ("cacheOwnerUserId", "userId", "source", "operation", "entityType", "entityId", "payload", "reason", "status", "originalQueueId", "createdAt", "quarantinedAt", "updatedAt")
   SELECT ?1, ?1, "source", 'put', '${kinds[table].entityType}', "id", json_set(${recordJson(table)}, '$.followers', json('[]'), '$.remembered', json(
     (SELECT json_object('identityId', "identityId", 'addressHash', "addressHash", 'beforeStored', "beforeStored", 'updatedAt', "updatedAt")
      FROM cache_user_host_auth_overrides WHERE "cacheOwnerUserId" = ?1 AND "hostId" = ?2 AND "source" = 'device'))), 'moving', 'moving',
   (SELECT coalesce(max("id"), 0) FROM sync_queue), "updatedAt", ${Date.now()}, ${Date.now()}
   FROM ${table} WHERE "cacheOwnerUserId" = ?1 AND "id" = ?2`

/** The metadata key for whether the account's new entries sync. Its value is "synced" or "device". */
export const syncModeKey = (userId: string) => `personal_sync_mode:${userId}`
