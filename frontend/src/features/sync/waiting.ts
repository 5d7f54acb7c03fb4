// What waits for the server: the queue of changes, and the versions that entries had before they moved to another
// vault.
import { columnNames, columnValues, tableOf, type EntityType } from '../records/kinds'
import { query, statement, type Statement } from '../records/records'
import type { SyncRun } from './run'

/** A change that waits for the server. */
export interface Queued {
  id: number
  operation: 'put' | 'delete'
  entityType: EntityType
  entityId: string
  payload: string
}

/** The version that an entry had before it moved to another vault, kept in case the server refuses the move. */
export interface Former {
  id: number
  entityType: EntityType
  entityId: string
  payload: string
  quarantinedAt: number
  /** The last number in the queue before the move. The move is the entry's first change with a higher one. */
  originalQueueId: number
  lastError: string | null
  /** Set when the server hasn't taken the move: where the entry was to go, as JSON (`Target` in moves.ts). */
  recoveryAction: string | null
}

// In the statements below ?1 is the account and ?2 the entry.
export const ofEntry = `"cacheOwnerUserId" = ?1 AND "entityId" = ?2`
export const isWaiting = `"status" = 'moving' AND "recoveryAction" IS NULL`

/** The entries that are moving, and the vaults that they leave. A move is over when the server has decided on it. */
export async function movesUnderWay(run: SyncRun) {
  const formers = await query<{ entityId: string; teamId: string | null }>(
    `SELECT "entityId", json_extract("payload", '$.teamId') AS "teamId" FROM sync_quarantine
     WHERE "cacheOwnerUserId" = ?1 AND "status" = 'moving'`,
    [run.userId],
  )
  return {
    entries: new Set(formers.map(({ entityId }) => entityId)),
    vaults: new Set(formers.map(({ teamId }) => teamId)),
  }
}

/** The version from before the first move of the entry that the server has not answered yet. */
export async function findFormer(run: SyncRun, entityId: string) {
  const [former] = await query<Former>(
    `SELECT * FROM sync_quarantine WHERE ${ofEntry} AND ${isWaiting} ORDER BY "id" LIMIT 1`,
    [run.userId, entityId],
  )
  return former
}

/**
 * The queued delete of a folder or host key that nothing needed any more after a move. The server hasn't heard of it
 * yet, since such deletes are sent last.
 */
export async function findDeletion(run: SyncRun, entityId: string) {
  const [deletion] = await query<Queued>(
    `SELECT * FROM sync_queue WHERE ${ofEntry} AND "operation" = 'delete'`,
    [run.userId, entityId],
  )
  return deletion
}

/**
 * Brings back a row whose delete is still queued. A host key stays deleted when the vault has another one of that
 * server by now.
 */
export function undoing({ id, entityType, entityId }: Queued): Statement[] {
  const table = tableOf(entityType)
  return [
    statement(
      `INSERT INTO ${table} ("cacheOwnerUserId", "source", ${columnNames(table)})
       SELECT "cacheOwnerUserId", "source", ${columnValues(table)} FROM sync_queue WHERE "id" = ?1 ON CONFLICT DO NOTHING`,
      id,
    ),
    statement(
      `DELETE FROM sync_queue WHERE "id" = ?1 AND EXISTS
       (SELECT 1 FROM ${table} AS "back" WHERE "back"."cacheOwnerUserId" = sync_queue."cacheOwnerUserId" AND "back"."id" = ?2)`,
      ...[id, entityId],
    ),
  ]
}
