// Moves to another vault that the server does not take: the entry goes back to where it was, and the person is told.
import { toast } from '@/ui/notices'
import { listed } from '@/ui/words'

import { teamOf, vaultName } from '../account/team-store'
import {
  columnNames,
  columnValues,
  recordTables,
  tableOf,
  type EntityType,
  type RecordTable,
} from '../records/kinds'
import {
  eachOf,
  findAll,
  inserting,
  pickSealed,
  query,
  resealedFor,
  statement,
  type SealedRow,
  type Statement,
} from '../records/records'
import { inspect, nameOf } from './kept-copies'
import { changeRows } from './rows'
import type { SyncRun } from './run'

/** A change that waits for the server. */
export interface Queued {
  id: number
  operation: 'put' | 'delete'
  entityType: EntityType
  entityId: string
  payload: string
}

export interface Untaken {
  queued: Queued
  /** In the server's words. There is none when the entry was changed elsewhere first. */
  refusal: string | undefined
}

/** The version from before a move, as `moving` has put it beside the queue. */
interface Former {
  id: number
  entityType: EntityType
  entityId: string
  payload: string
  /** The move is the first change with a higher number. */
  originalQueueId: number
  lastError: string | null
  /** Once the move has failed: its `Target` as JSON. */
  recoveryAction: string | null
}

interface Target {
  teamId: string | null
  vault: string
  /** This version lies among the kept copies already. */
  isKept: boolean
}

// In the statements below ?1 is the account and ?2 the entry.
const ofEntry = `"cacheOwnerUserId" = ?1 AND "entityId" = ?2`
const isWaiting = `"status" = 'moving' AND "recoveryAction" IS NULL`

/** The version from before the first move of the entry that the server has not answered yet. */
export async function findFormer(run: SyncRun, entityId: string) {
  const [former] = await query<Former>(
    `SELECT * FROM sync_quarantine WHERE ${ofEntry} AND ${isWaiting} ORDER BY "id" LIMIT 1`,
    [run.userId, entityId],
  )
  return former
}

/** The server has taken this change. Later moves are made on the version of that stamp. */
export const arriving = (run: SyncRun, { id, entityId }: Queued, stamp: number | null) => [
  statement(
    `DELETE FROM sync_quarantine WHERE ${ofEntry} AND ${isWaiting} AND "originalQueueId" < ?3`,
    ...[run.userId, entityId, id],
  ),
  statement(
    `UPDATE sync_quarantine SET "payload" = json_set("payload", '$.syncedAt', ?3) WHERE ${ofEntry} AND ${isWaiting}`,
    ...[run.userId, entityId, stamp],
  ),
]

/** No change of the entry waits any more. */
export const emptyingQueue = (run: SyncRun, entityId: string) => [
  statement(`DELETE FROM sync_queue WHERE ${ofEntry}`, run.userId, entityId),
  statement(`DELETE FROM sync_quarantine WHERE ${ofEntry} AND ${isWaiting}`, run.userId, entityId),
]

export const takeBack = (run: SyncRun, untaken: Untaken[]) =>
  changeRows(run, async () => run.write(await takingBack(run, untaken)))

/** For whoever holds the records alone and is about to lose the team and its key. */
export async function takingBackFrom(run: SyncRun, teamId: string): Promise<Statement[]> {
  const goesThere = `"cacheOwnerUserId" = ?1 AND json_extract("payload", '$.teamId')`
  const moved = await query<Queued>(
    `SELECT * FROM sync_queue WHERE ${goesThere} = ?2 AND "entityId" IN
     (SELECT "entityId" FROM sync_quarantine WHERE ${goesThere} IS NOT ?2 AND ${isWaiting}) GROUP BY "entityId"`,
    [run.userId, teamId],
  )
  const untaken = moved.map(queued => ({ queued, refusal: 'You are no longer in this team.' }))
  return [...(await takingBack(run, untaken)), ...(await replacingOriginals(run, teamId))]
}

/**
 * A copy that waits for the team may be all that is left of an entry. It takes the place of its original then, and
 * stands beside it when it was changed.
 */
async function replacingOriginals(run: SyncRun, teamId: string): Promise<Statement[]> {
  const waiting = ['sync_queue', 'dead_letter_queue'].map(queue =>
    query<{ entityId: string; original: string }>(
      `SELECT "entityId", substr("source", 6) AS "original" FROM ${queue}
       WHERE "cacheOwnerUserId" = ?1 AND "source" LIKE 'copy:%' AND json_extract("payload", '$.teamId') = ?2`,
      [run.userId, teamId],
    ),
  )
  const originals = new Map((await Promise.all(waiting)).flat().map(copy => [copy.entityId, copy.original]))
  const replacingIn = async (table: RecordTable) => {
    const rows = await findAll(table, [...originals.keys(), ...originals.values()])
    const present = new Set(rows.map(({ id }) => id))
    const isOnlyOne = ({ id, teamId: vault, createdAt, updatedAt }: SealedRow) =>
      vault === teamId && originals.has(id) && (!present.has(originals.get(id)!) || updatedAt !== createdAt)
    return eachOf(rows.filter(isOnlyOne), 8, async row => {
      const original = originals.get(row.id)!
      const id = present.has(original) ? crypto.randomUUID() : original
      const changes = { newEntryId: id, idMappings: Object.fromEntries(originals) }
      const sealed = await resealedFor(null, table, row, changes).catch(
        run.warn('[Sync] A copy in a lost team could not be opened:'),
      )
      return sealed ? [inserting(table, id, sealed, { teamId: null })] : []
    })
  }
  const tables = ['cache_encrypted_keys', 'cache_encrypted_identity', 'cache_encrypted_host'] as const
  return (await Promise.all(tables.map(replacingIn))).flat(2)
}

async function takingBack(run: SyncRun, untaken: Untaken[]): Promise<Statement[]> {
  const formers = await Promise.all(untaken.map(({ queued }) => findFormer(run, queued.entityId)))
  const folderIds = formers.map(former => former && JSON.parse(former.payload).folderId)
  return [
    ...(await restoringFolders(run, folderIds)),
    ...(await eachOf(untaken, 8, one => takingOneBack(run, one))).flat(),
  ]
}

/** A folder goes when all that lay in it has moved. Of such a one the server doesn't know yet: deletes are sent last. */
async function restoringFolders(run: SyncRun, ids: readonly (string | null | undefined)[]) {
  const statements: Statement[] = []
  const seen = new Set<unknown>([null, undefined])
  const wanted = [...ids]
  for (const id of wanted) {
    if (seen.has(id)) continue
    seen.add(id)
    const [deletion] = await query<Queued>(
      `SELECT * FROM sync_queue WHERE ${ofEntry} AND "entityType" = 'folder' AND "operation" = 'delete'`,
      [run.userId, id!],
    )
    if (!deletion) continue
    wanted.push(JSON.parse(deletion.payload).parentId)
    statements.push(
      statement(
        `INSERT INTO cache_encrypted_folder ("cacheOwnerUserId", "source", ${columnNames('cache_encrypted_folder')})
         SELECT "cacheOwnerUserId", "source", ${columnValues('cache_encrypted_folder')} FROM sync_queue WHERE "id" = ?1`,
        deletion.id,
      ),
      statement(`DELETE FROM sync_queue WHERE "id" = ?1`, deletion.id),
    )
  }
  return statements
}

async function takingOneBack(run: SyncRun, { queued, refusal }: Untaken): Promise<Statement[]> {
  const { entityId, entityType } = queued
  const table = tableOf(entityType)
  const former = await findFormer(run, entityId)
  const changes = await query<Queued>(`SELECT * FROM sync_queue WHERE ${ofEntry} ORDER BY "id"`, [
    run.userId,
    entityId,
  ])
  const move = changes.find(({ id }) => id > (former?.originalQueueId ?? Infinity))
  if (!former || !move) return []
  const before: SealedRow = JSON.parse(former.payload)
  // No server has an edit from before the move that is still in the queue.
  const wasEdited = changes[0] !== move
  const since = changes.slice(changes.indexOf(move)).map(({ payload }): SealedRow => JSON.parse(payload))
  // What a team doesn't let out goes with the team.
  const isEdited = !isLost(before.teamId) && since.some((record, i) => i > 0 && isEdit(since[i - 1]!, record))
  const latest = since.at(-1)!
  const forEntry = (sql: string, ...more: Statement['params']) =>
    statement(sql, run.userId, entityId, ...more)

  // It was deleted since, or moved on. That is tried from where it still is.
  const hasMovedOn = latest.teamId !== JSON.parse(queued.payload).teamId && !wasEdited && !isEdited
  const newest = changes.at(-1)!
  if (newest.operation === 'delete' || hasMovedOn)
    return [
      forEntry(`DELETE FROM sync_queue WHERE ${ofEntry} AND "id" < ?3`, newest.id),
      forEntry(`DELETE FROM sync_quarantine WHERE ${ofEntry} AND ${isWaiting} AND "id" <> ?3`, former.id),
    ]

  const reason = refusal === undefined ? 'conflict' : 'refused'
  const keeping = (payload: string) =>
    forEntry(
      `INSERT INTO sync_quarantine ("cacheOwnerUserId", "userId", "operation", "entityType", "entityId", "payload", "reason", "lastError", "createdAt", "quarantinedAt", "updatedAt")
       VALUES (?1, ?1, 'put', ?3, ?2, ?4, ?5, ?6, ?7, ?7, ?7)`,
      ...[entityType, payload, reason, refusal ?? null, Date.now()],
    )
  const target: Target = { teamId: latest.teamId, vault: vaultName(latest.teamId), isKept: wasEdited }
  const ofRow = `"cacheOwnerUserId" = ?1 AND "id" = ?2`
  return [
    forEntry(
      `UPDATE ${table} SET (${columnNames(table)}, "source") =
       (SELECT ${columnValues(table)}, "source" FROM sync_quarantine WHERE "id" = ?3) WHERE ${ofRow}`,
      former.id,
    ),
    // The newer version comes with the next snapshot. By the stamp it shows whether it is an older one.
    ...(refusal === undefined
      ? [
          forEntry(
            `UPDATE ${table} SET "syncedAt" = coalesce("syncedAt", 0), "source" = 'cloud' WHERE ${ofRow}`,
          ),
        ]
      : []),
    ...(wasEdited ? [keeping(former.payload)] : []),
    ...(isEdited ? [keeping(await editFor(before, table, latest))] : []),
    statement(
      `UPDATE sync_quarantine SET "recoveryAction" = ?2, "reason" = ?3, "lastError" = ?4 WHERE "id" = ?1`,
      ...[former.id, JSON.stringify(target), reason, refusal ?? null],
    ),
    ...emptyingQueue(run, entityId),
  ]
}

/** The account is no longer in this team. */
const isLost = (teamId: string | null) => teamId !== null && !teamOf(teamId)

/** A move seals the record anew as well, and changes nothing in it. */
const isEdit = (before: SealedRow, after: SealedRow) =>
  before.teamId === after.teamId && before.encryptedPayload !== after.encryptedPayload

/** What was edited after the move, as a record of the old vault: the key of the new one may be lost. */
async function editFor(before: SealedRow, table: RecordTable, latest: SealedRow): Promise<string> {
  const sealed = await resealedFor(before.teamId, table, latest).catch(() => undefined)
  return JSON.stringify(sealed ? { ...before, ...pickSealed(sealed) } : latest)
}

/** After a snapshot, which has brought back what the server has. */
export async function tellOfUntakenMoves(run: SyncRun) {
  const formers = await query<Former>(
    `SELECT * FROM sync_quarantine WHERE "cacheOwnerUserId" = ?1 AND "status" = 'moving' AND "recoveryAction" IS NOT NULL`,
    [run.userId],
  )
  if (formers.length === 0) return
  const ids = formers.map(({ entityId }) => entityId)
  const rows = (await Promise.all(recordTables.map(table => findAll(table, ids)))).flat()
  const present = new Map(rows.map(row => [row.id, row]))
  const untaken = new Map<string, Former[]>()
  const statements = formers.map(former => {
    const { teamId }: SealedRow = JSON.parse(former.payload)
    const target: Target = JSON.parse(former.recoveryAction!)
    const row = present.get(former.entityId)
    // The answer to a move that the server has taken may have been lost.
    if (row?.teamId !== target.teamId) {
      const outcome = JSON.stringify([target.vault, former.lastError])
      untaken.set(outcome, [...(untaken.get(outcome) ?? []), former])
    }
    return !row && !target.isKept && !isLost(teamId)
      ? statement(
          `UPDATE sync_quarantine SET "status" = 'pending_manual_review', "recoveryAction" = NULL WHERE "id" = ?1`,
          former.id,
        )
      : statement(`DELETE FROM sync_quarantine WHERE "id" = ?1`, former.id)
  })
  const notices = await Promise.all([...untaken].map(([outcome, formers]) => noticeOf(outcome, formers)))
  await run.write(statements)
  for (const [title, description] of notices) toast.warning(title, { description, duration: 15_000 })
}

async function noticeOf(outcome: string, formers: Former[]): Promise<[string, string | undefined]> {
  const [vault, refusal]: [string, string | null] = JSON.parse(outcome)
  const names = await eachOf(formers, 8, former => inspect(former).then(nameOf, () => 'an entry'))
  const verb = names.length === 1 ? 'was' : 'were'
  return refusal === null
    ? [`${listed(names)} ${verb} changed elsewhere first and ${verb} not moved to ${vault}`, undefined]
    : [`${listed(names)} ${verb} not moved to ${vault}`, refusal]
}
