// The second half of a round: the server's vault takes the place of the synced rows. Its records stay in the back end.
import { callCommand } from '@/bridge'

import { useTeamStore } from '../account/team-store'
import { kinds, recordJson, type RecordTable } from '../records/kinds'
import { statement } from '../records/records'
import type { SyncRun } from './run'
import { isUndecided, useSyncStatus } from './status'
import { ask, failureOf, type ServerRecord } from './wire'

/** What the page knows of the server's vault. */
export interface Snapshot {
  cursor: number
  /** Null when the server has none, and undefined when its record can't be read. */
  settings: ServerRecord | null | undefined
  teamsStamp?: number
  /** How many entries can't be read. */
  unreadable: number
}

/** Fetches the server's snapshot into the back end, or gives nothing when the server has nothing new. */
export async function pull(run: SyncRun): Promise<Snapshot | undefined> {
  const { cursor } = run
  const path = `/api/sync${cursor === undefined ? '' : `?cursor=${cursor}`}`
  const answer = await run.patiently(timeout => ask(run.userId, path, { timeout, isPull: true }))
  if (answer.status === 204 && cursor !== undefined) return
  if (answer.status !== 200) throw new Error(failureOf(answer))
  if (!answer.body) throw new Error("The server's answer could not be read.")
  const { hasUnreadableSettings, ...snapshot }: Snapshot & { hasUnreadableSettings: boolean } = answer.body
  return hasUnreadableSettings ? { ...snapshot, settings: undefined } : snapshot
}

/** Called within `withRecordsAlone`, after `noteRows`. */
export async function apply(run: SyncRun, snapshot: Snapshot): Promise<void> {
  const { userId } = run
  const { teams } = useTeamStore.getState()
  const idsWhere = (isRefused: boolean) =>
    teams.flatMap(({ id, refusal }) => (Boolean(refusal) === isRefused ? id : []))
  const { behind, unreadable, isComplete } = await callCommand('sync_merge', {
    userId,
    verifiedTeams: idsWhere(false),
    refusedTeams: idsWhere(true),
  })

  const now = Date.now()
  await run.write(
    behind.map(({ table, id }) =>
      statement(parking(table as RecordTable, 'server_behind', `"id" = ?2`, now), userId, id),
    ),
  )
  run.check()
  await callCommand('sync_apply', { userId, syncTimestamp: now }).catch(async failure => {
    // The snapshot wasn't applied, so the rows are still there, and copies of them would only alarm.
    const justParked = `"cacheOwnerUserId" = ?1 AND "reason" = 'server_behind' AND "quarantinedAt" = ?2`
    await run.write([statement(`DELETE FROM sync_quarantine WHERE ${justParked}`, userId, now)])
    throw failure
  })
  run.cursor = isComplete ? snapshot.cursor : undefined
  run.settings = snapshot.settings
  useSyncStatus.setState({ unreadable: snapshot.unreadable + unreadable })
}

/**
 * Copies the rows of the account ?1 that meet the condition to the kept copies, each version once until somebody decides
 * about it. Only its content tells a version from others: the server can change everything else in each answer.
 */
export const parking = (
  table: RecordTable,
  reason: 'conflict' | 'server_behind' | 'replaced',
  condition: string,
  now = Date.now(),
) =>
  `INSERT INTO sync_quarantine ("cacheOwnerUserId", "userId", "operation", "entityType", "entityId", "payload", "reason", "createdAt", "quarantinedAt", "updatedAt")
   SELECT ?1, ?1, 'put', '${kinds[table].entityType}', "id", ${recordJson(table)}, '${reason}', "updatedAt", ${now}, ${now}
   FROM ${table} WHERE "cacheOwnerUserId" = ?1 AND ${condition} AND "encryptedPayload" NOT IN
   (SELECT json_extract("payload", '$.encryptedPayload') FROM sync_quarantine WHERE "cacheOwnerUserId" = ?1 AND "entityId" = ${table}."id" AND json_extract("payload", '$.encryptedPayload') IS NOT NULL AND ${isUndecided})`
