// Moves to another vault that the server does not take: the entry goes back to where it was, and the person is told.
import { toast } from '@/ui/notices'
import { listed } from '@/ui/words'

import { teamOf, vaultName } from '../account/team-store'
import { columnNames, columnValues, followersOfMove, tableOf, type RecordTable } from '../records/kinds'
import {
  eachOf,
  findAnywhere,
  pickSealed,
  query,
  resealedFor,
  statement,
  type SealedRow,
  type Statement,
} from '../records/records'
import { returningFollowers } from './followers'
import { namesOf } from './kept-copies'
import { changeRows } from './rows'
import type { SyncRun } from './run'
import { findDeletion, findFormer, isWaiting, ofEntry, undoing, type Former, type Queued } from './waiting'

export interface Untaken {
  queued: Queued
  /** In the server's words. There is none when the entry was changed elsewhere first. */
  refusal: string | undefined
}

interface Target {
  teamId: string | null
  vault: string
  /** The version from before the move is among the kept copies already. */
  isKept: boolean
}

/**
 * Called when the server has taken a change. An entry's version from before a move is kept until the server has taken
 * the move: this drops the versions that aren't needed any more, and gives the others the server's new stamp.
 */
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

/** Deletes all changes of the entry that wait for the server. */
export const emptyingQueue = (run: SyncRun, entityId: string) => [
  statement(`DELETE FROM sync_queue WHERE ${ofEntry}`, run.userId, entityId),
  statement(`DELETE FROM sync_quarantine WHERE ${ofEntry} AND ${isWaiting}`, run.userId, entityId),
]

export const takeBack = (run: SyncRun, untaken: Untaken[]) =>
  changeRows(run, async () => run.write(await takingBack(run, untaken)))

export async function takingBack(run: SyncRun, untaken: Untaken[]): Promise<Statement[]> {
  const formers = await Promise.all(untaken.map(({ queued }) => findFormer(run, queued.entityId)))
  const neverThere = formers.map((former, i) => former && wasNeverThere(former, untaken[i]!))
  const folderIds = formers.map((former, i) =>
    former && !neverThere[i] ? JSON.parse(former.payload).folderId : null,
  )
  const returning = untaken.filter((_, i) => !neverThere[i])
  return [
    ...formers.flatMap((former, i) => (former && neverThere[i] ? beginningWithMove(run, former) : [])),
    ...(await restoringFolders(run, folderIds)),
    ...(await eachOf(returning, 8, one => takingOneBack(run, one))).flat(),
  ]
}

/** Whether a team refuses an entry that was made there and has moved on since. It can't go back there. */
function wasNeverThere({ payload, originalQueueId }: Former, { queued, refusal }: Untaken) {
  const { teamId, syncedAt }: SealedRow = JSON.parse(payload)
  return refusal !== undefined && teamId !== null && syncedAt === null && queued.id <= originalQueueId
}

/** The server gets the entry as if it was made where it was moved to. */
const beginningWithMove = ({ userId }: SyncRun, { id, entityId, originalQueueId }: Former) => [
  statement(`DELETE FROM sync_queue WHERE ${ofEntry} AND "id" <= ?3`, userId, entityId, originalQueueId),
  statement(`DELETE FROM sync_quarantine WHERE "id" = ?1`, id),
]

/**
 * A folder is deleted when everything in it moves to another vault. An entry that comes back needs its folder again,
 * and the folders around that.
 */
async function restoringFolders(run: SyncRun, ids: readonly (string | null | undefined)[]) {
  const statements: Statement[] = []
  const seen = new Set<unknown>([null, undefined])
  const wanted = [...ids]
  for (const id of wanted) {
    if (seen.has(id)) continue
    seen.add(id)
    const deletion = await findDeletion(run, id!)
    if (!deletion) continue
    wanted.push(JSON.parse(deletion.payload).parentId)
    statements.push(...undoing(deletion))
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
  // The entry was also edited before the move, and the server hasn't taken that edit either.
  const wasEdited = changes[0] !== move
  const since = changes.slice(changes.indexOf(move)).map(({ payload }): SealedRow => JSON.parse(payload))
  // Edits made after the move are kept, unless the entry came from a team that the account has lost since: the entry
  // still belongs to that team, so no copy of it may stay.
  const isEdited = !isLost(before.teamId) && since.some((record, i) => i > 0 && isEdit(since[i - 1]!, record))
  const latest = since.at(-1)!
  const forEntry = (sql: string, ...more: Statement['params']) =>
    statement(sql, run.userId, entityId, ...more)

  // The entry was deleted since, or moved on to a third vault. Only that last change is sent then, as if from the old
  // vault.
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
       VALUES (?1, ?1, 'put', ?3, ?2, json_remove(?4, ${followersOfMove}), ?5, ?6, ?7, ?7, ?7)`,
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
    // Another device changed the entry first, and the next snapshot brings its version. By the row's stamp the pull
    // sees whether that version is older.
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

/** Whether the content was edited. A change of vault seals the record anew too, but changes nothing in it. */
const isEdit = (before: SealedRow, after: SealedRow) =>
  before.teamId === after.teamId && before.encryptedPayload !== after.encryptedPayload

/** Seals an edit that was made after the move for the old vault, as the person may lose the key of the new one. */
async function editFor(before: SealedRow, table: RecordTable, latest: SealedRow): Promise<string> {
  const sealed = await resealedFor(before.teamId, table, latest).catch(() => undefined)
  return JSON.stringify(sealed ? { ...before, ...pickSealed(sealed) } : latest)
}

/**
 * Called after a snapshot, which has brought back what the server has. Tells the person which moves the server refused,
 * and gives whether there were any.
 */
export async function tellOfUntakenMoves(run: SyncRun): Promise<boolean> {
  const formers = await query<Former>(
    `SELECT * FROM sync_quarantine WHERE "cacheOwnerUserId" = ?1 AND "status" = 'moving' AND "recoveryAction" IS NOT NULL`,
    [run.userId],
  )
  if (formers.length === 0) return false
  const ids = formers.map(({ entityId }) => entityId)
  const rows = await findAnywhere(ids)
  const present = new Map(rows.map(row => [row.id, row]))
  const untaken = new Map<string, Former[]>()
  const statements = formers.map(former => {
    const { teamId }: SealedRow = JSON.parse(former.payload)
    const target: Target = JSON.parse(former.recoveryAction!)
    const row = present.get(former.entityId)
    // The server may have taken the move and its answer been lost: then there is nothing to tell.
    if (row?.teamId !== target.teamId) {
      const outcome = JSON.stringify([target.vault, former.lastError])
      untaken.set(outcome, [...(untaken.get(outcome) ?? []), former])
    }
    return !row && !target.isKept && !isLost(teamId)
      ? statement(
          `UPDATE sync_quarantine SET "status" = 'pending_manual_review', "recoveryAction" = NULL,
           "payload" = json_remove("payload", ${followersOfMove}) WHERE "id" = ?1`,
          former.id,
        )
      : statement(`DELETE FROM sync_quarantine WHERE "id" = ?1`, former.id)
  })
  const back = formers.filter(
    ({ entityId, payload }) => present.get(entityId)?.teamId === JSON.parse(payload).teamId,
  )
  const following = await returningFollowers(run, back)
  const notices = await Promise.all([...untaken].map(([outcome, formers]) => noticeOf(outcome, formers)))
  await run.write([...following, ...statements])
  for (const [title, description] of notices) toast.warning(title, { description, duration: 15_000 })
  return true
}

async function noticeOf(outcome: string, formers: Former[]): Promise<[string, string | undefined]> {
  const [vault, refusal]: [string, string | null] = JSON.parse(outcome)
  const names = await namesOf(formers)
  const verb = names.length === 1 ? 'was' : 'were'
  return refusal === null
    ? [`${listed(names)} ${verb} changed elsewhere first and ${verb} not moved to ${vault}`, undefined]
    : [`${listed(names)} ${verb} not moved to ${vault}`, refusal]
}
