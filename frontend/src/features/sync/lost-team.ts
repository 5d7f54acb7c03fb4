// When the account loses a team, it keeps the entries that the server hasn't taken there yet: what was moved there goes
// back, and what was made there goes into the account's own vault.
import { folderTable, hostTable } from '../hosts/store'
import { kinds, recordTables, type RecordTable } from '../records/kinds'
import {
  eachOf,
  findAll,
  inserting,
  overridesTable,
  query,
  resealedFor,
  statement,
  type SealedRow,
  type Statement,
} from '../records/records'
import { removingLoginsOfCopies } from './followers'
import { inspect, nameOf } from './kept-copies'
import { notingNames } from './lost-names'
import { emptyingQueue, takingBack } from './moves'
import type { SyncRun } from './run'
import { isWaiting, ofEntry, type Queued } from './waiting'

export interface Rescue {
  statements: Statement[]
  /** Of the entries that the person has in their own vault from now on. */
  names: string[]
}

/** Called within `withRecordsAlone`, before the team's rows and its key are dropped. */
export async function rescuingFrom(run: SyncRun, teamId: string): Promise<Rescue> {
  const goesThere = `"cacheOwnerUserId" = ?1 AND json_extract("payload", '$.teamId')`
  const moved = await query<Queued>(
    `SELECT * FROM sync_queue WHERE ${goesThere} = ?2 AND "entityId" IN
     (SELECT "entityId" FROM sync_quarantine WHERE ${goesThere} IS NOT ?2 AND ${isWaiting})
     AND "entityId" NOT IN (${madeThere}) GROUP BY "entityId"`,
    [run.userId, teamId],
  )
  const untaken = moved.map(queued => ({ queued, refusal: 'You are no longer in this team.' }))
  const { statements, names } = await rescuingNew(run, teamId)
  const notes = await notingNames(run, teamId)
  return { statements: [...(await takingBack(run, untaken)), ...statements, ...notes], names }
}

/** The entries that have left the team ?2 of the account ?1 before any server had them. They may be there again. */
const madeThere = `SELECT "entityId" FROM sync_quarantine WHERE "cacheOwnerUserId" = ?1 AND ${isWaiting}
  AND json_extract("payload", '$.teamId') = ?2 AND json_extract("payload", '$.syncedAt') IS NULL`

/**
 * The entries that were made in the team and that the server hasn't taken, by id. The value is the id of the original
 * for a copy, and else null.
 */
async function findNew({ userId }: SyncRun, teamId: string): Promise<Map<string, string | null>> {
  const waiting = ['sync_queue', 'dead_letter_queue'].map(queue =>
    query<{ entityId: string; original: string | null }>(
      `SELECT "entityId", max(CASE WHEN "source" LIKE 'copy:%' THEN substr("source", 6) END) AS "original"
       FROM ${queue} WHERE "cacheOwnerUserId" = ?1 AND json_extract("payload", '$.teamId') = ?2
       AND json_extract("payload", '$.syncedAt') IS NULL AND "entityType" <> 'fingerprint'
       AND ("entityId" IN (${madeThere}) OR "entityId" NOT IN
       (SELECT "entityId" FROM sync_quarantine WHERE "cacheOwnerUserId" = ?1 AND "status" = 'moving'))
       GROUP BY "entityId"`,
      [userId, teamId],
    ),
  )
  return new Map((await Promise.all(waiting)).flat().map(({ entityId, original }) => [entityId, original]))
}

/**
 * An entry that was made in the team comes into one's own vault. A copy that waits for the team takes the place of its
 * original if that is gone. If the original is there, the copy is kept beside it only when it was changed.
 */
async function rescuingNew(run: SyncRun, teamId: string): Promise<Rescue> {
  const originals = await findNew(run, teamId)
  const ids = [...originals].flatMap(([id, original]) => [id, ...(original ? [original] : [])])
  const tables = await eachOf(recordTables, 2, async table => ({ table, rows: await findAll(table, ids) }))
  const present = new Set(tables.flatMap(({ rows }) => rows.map(({ id }) => id)))
  const newIds = new Map<string, string>()
  const spareHosts: string[] = []
  const coming = tables.flatMap(({ table, rows }) =>
    rows.flatMap(row => {
      const { id, createdAt, updatedAt } = row
      const original = originals.get(id)
      // Copied folders aren't needed: the originals come back together with the entries that were moved out of them.
      if (row.teamId !== teamId || original === undefined || (original && table === folderTable)) return []
      if (original && present.has(original) && updatedAt === createdAt) {
        if (table === hostTable) spareHosts.push(id)
        return []
      }
      newIds.set(id, original && !present.has(original) ? original : crypto.randomUUID())
      return { table, row }
    }),
  )
  const idMappings = new Map(newIds)
  for (const [id, original] of originals) if (original) idMappings.set(id, original)
  const rescued = await eachOf(coming, 8, async ({ table, row }) => {
    try {
      const statements = await rescuing(run, table, row, newIds, idMappings)
      return [{ name: await shownName(table, row), statements }]
    } catch (failure) {
      run.warn('[Sync] An entry of a lost team could not be opened:')(failure)
      return []
    }
  })
  return {
    statements: [
      ...(await removingLoginsOfCopies(run, spareHosts)),
      ...rescued.flat().flatMap(({ statements }) => statements),
    ],
    names: rescued.flat().flatMap(({ name }) => name ?? []),
  }
}

async function shownName(table: RecordTable, row: SealedRow): Promise<string | undefined> {
  if (table === folderTable) return undefined
  const payload = JSON.stringify(row)
  return nameOf(await inspect({ entityType: kinds[table].entityType, entityId: row.id, payload }))
}

async function rescuing(
  run: SyncRun,
  table: RecordTable,
  row: SealedRow,
  newIds: ReadonlyMap<string, string>,
  idMappings: ReadonlyMap<string, string>,
): Promise<Statement[]> {
  const id = newIds.get(row.id)!
  const sealed = await resealedFor(null, table, row, {
    newEntryId: id,
    idMappings: Object.fromEntries(idMappings),
    onlyMappedIds: true,
  })
  return [
    inserting(table, id, sealed, {
      teamId: null,
      ...(table === hostTable && { folderId: newIds.get(row.folderId ?? '') ?? null }),
      ...(table === folderTable && { parentId: newIds.get(row.parentId ?? '') ?? null }),
    }),
    statement(
      `UPDATE ${overridesTable} SET "hostId" = ?3 WHERE "cacheOwnerUserId" = ?1 AND "hostId" = ?2 AND NOT EXISTS
       (SELECT 1 FROM ${overridesTable} WHERE "cacheOwnerUserId" = ?1 AND "hostId" = ?3)`,
      ...[run.userId, row.id, id],
    ),
    ...emptyingQueue(run, row.id),
    statement(`DELETE FROM dead_letter_queue WHERE ${ofEntry}`, run.userId, row.id),
  ]
}
