// The second half of a round: the server's vault takes the place of the synced rows.
import { callCommand } from '@/bridge'

import { teamOf } from '../account/team-store'
import { kinds, recordJson, recordTables, type RecordTable } from '../records/kinds'
import { eachOf, pickSealed, query, statement, type SealedRow } from '../records/records'
import { UnreachableError } from '../server/request'
import { inspect } from './kept-copies'
import { isInSameVault, type Rows } from './rows'
import type { SyncRun } from './run'
import { useSyncStatus } from './status'
import { ask, failureOf, readSnapshot, type ServerRecord, type Snapshot } from './wire'

const longestPull = 600_000

/** Fetches the server's snapshot, or gives nothing when the server has nothing new. */
export async function pull(run: SyncRun): Promise<Snapshot | undefined> {
  const { cursor, pullTimeout: timeout } = run
  const path = `/api/sync${cursor === undefined ? '' : `?cursor=${cursor}`}`
  const answer = await ask(run.userId, path, { timeout }).catch(failure => {
    // On a slow line a large vault takes its time, and with the same limit no try would ever get it.
    if (failure instanceof UnreachableError && failure.timedOut)
      run.pullTimeout = Math.min(2 * timeout, longestPull)
    throw failure
  })
  if (answer.status === 204 && cursor !== undefined) return
  if (answer.status !== 200) throw new Error(failureOf(answer))
  return readSnapshot(answer.body)
}

/** Called within `withRecordsAlone`. */
export async function apply(run: SyncRun, snapshot: Snapshot, rows: Rows): Promise<void> {
  const { userId } = run
  const waiting = await query<{ entityId: string }>(
    `SELECT DISTINCT "entityId" FROM sync_queue WHERE "cacheOwnerUserId" = ?1`,
    [userId],
  )
  // The server may mend a record that can't be read, and until then this device's version of it stays.
  const { unreadable } = snapshot
  const kept = new Set([...waiting.map(({ entityId }) => entityId), ...unreadable])
  if (unreadable.length > 0)
    console.warn("[Sync] The server's records of these entries can't be read:", unreadable.slice(0, 100))
  const deleted = new Set(snapshot.deletedIds)
  leaveStrangeFolders(snapshot, rows)
  const now = Date.now()
  const parked = []

  for (const table of recordTables) {
    const { list } = kinds[table]
    // Only a verified team's records are taken. A team that was refused keeps the rows that it had.
    snapshot[list] = snapshot[list].filter(
      ({ teamId }) => !teamId || (teamOf(teamId) && !teamOf(teamId)!.refusal),
    )
    const served = new Map(
      snapshot[list].filter(record => isWanted(table, record, userId)).map(record => [record.id, record]),
    )
    const synced = rows[table].filter(({ source }) => source === 'cloud')
    for (const { id, teamId, syncedAt, lastUsedAt } of synced) {
      const record = served.get(id)
      if (record) record.lastUsedAt = lastUsedAt ?? null
      if ((syncedAt === null && !record) || teamOf(teamId)?.refusal) kept.add(id)
    }
    // A server that was set back to an old backup, or whose disk is damaged, lacks the newest versions. This device
    // keeps copies of its own before the snapshot replaces them.
    const statements = await eachOf(synced, 8, async row => {
      const { id, teamId, syncedAt } = row
      const record = served.get(id)
      // No copies are kept of a team's entries, unless the server has the entry in another vault: it may have been
      // moved to the team after the backup.
      const isTeams = teamId !== null && (!record || record.teamId === teamId)
      if (!syncedAt || isTeams || kept.has(id)) return []
      if (record ? await follows(table, record, row) : deleted.has(id)) return []
      return statement(parking(table, 'server_behind', `"id" = ?2`, now), userId, id)
    })
    parked.push(...statements.flat())
  }

  await run.write(parked)
  run.check()
  await callCommand('cache_apply_full_sync_snapshot', {
    snapshot: {
      userId,
      teamId: null,
      syncTimestamp: now,
      snapshotCursor: snapshot.cursor,
      syncHealth: 'healthy',
      vaultKeys: snapshot.vaultKeys,
      identities: snapshot.identities,
      hosts: snapshot.hosts,
      folders: snapshot.folders,
      fingerprints: snapshot.fingerprints,
      // The command replaces the cached team keys by these. They are never taken from the server's answer, so it gets
      // the keys that the cache has already.
      teamKeys: await query(`SELECT * FROM cache_team_keys WHERE "cacheOwnerUserId" = ?1`, [userId]),
      keepLocalIds: [...kept].sort(),
    },
  }).catch(async failure => {
    // The snapshot wasn't applied, so the rows are still there, and copies of them would only alarm.
    const justParked = `"cacheOwnerUserId" = ?1 AND "reason" = 'server_behind' AND "quarantinedAt" = ?2`
    await run.write([statement(`DELETE FROM sync_quarantine WHERE ${justParked}`, userId, now)])
    throw failure
  })
  run.cursor = kept.size === 0 ? snapshot.cursor : undefined
  run.settings = snapshot.settings
  useSyncStatus.setState({ unreadable: unreadable.length })
}

/**
 * Takes records out of folders of other vaults. A teammate's host could otherwise lie in somebody's own folder, and be
 * changed or moved along with it.
 */
function leaveStrangeFolders({ hosts, folders }: Snapshot, rows: Rows) {
  const vaultOf = ({ teamId }: { teamId?: string | null }) => teamId || null
  const vaults = new Map(
    [...folders, ...rows.cache_encrypted_folder].map(folder => [folder.id, vaultOf(folder)]),
  )
  const isStrange = (id: string | null | undefined, record: ServerRecord) =>
    id && vaults.has(id) && vaults.get(id) !== vaultOf(record)
  for (const host of hosts) if (isStrange(host.folderId, host)) host.folderId = null
  for (const folder of folders) if (isStrange(folder.parentId, folder)) folder.parentId = null
}

/** Whether the cache takes the server's record: it skips other people's, and host keys without a valid address hash. */
const isWanted = (table: RecordTable, { teamId, userId, hostnameHash }: ServerRecord, owner: string) =>
  Boolean(teamId || userId === owner) &&
  (table !== 'cache_encrypted_fingerprint' || /^[0-9a-f]{64}$/.test(hostnameHash ?? ''))

/** Whether the server's record is this row, or a later version of it that can be opened. */
async function follows(table: RecordTable, record: ServerRecord, row: SealedRow): Promise<boolean> {
  if ((record.syncedAt ?? 0) < row.syncedAt!) return false
  if (JSON.stringify(pickSealed(record)) === JSON.stringify(pickSealed(row)))
    return isInSameVault(record, row)
  const { entityType } = kinds[table]
  return inspect({ entityType, entityId: row.id, payload: JSON.stringify(record) }).then(
    () => true,
    () => false,
  )
}

/** Copies the rows of the account ?1 that meet the condition to the kept copies, each version once. */
export const parking = (
  table: RecordTable,
  reason: 'conflict' | 'server_behind',
  condition: string,
  now = Date.now(),
) =>
  `INSERT INTO sync_quarantine ("cacheOwnerUserId", "userId", "operation", "entityType", "entityId", "payload", "reason", "createdAt", "quarantinedAt", "updatedAt")
   SELECT ?1, ?1, 'put', '${kinds[table].entityType}', "id", ${recordJson(table)}, '${reason}', "updatedAt", ${now}, ${now}
   FROM ${table} WHERE "cacheOwnerUserId" = ?1 AND ${condition} AND ${recordJson(table)} NOT IN
   (SELECT "payload" FROM sync_quarantine WHERE "cacheOwnerUserId" = ?1 AND "entityId" = ${table}."id" AND "payload" IS NOT NULL AND "status" <> 'moving')`
