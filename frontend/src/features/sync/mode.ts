// Whether an account's new entries go to its server.
import { queueing, recordTables, syncModeKey } from '../records/kinds'
import { dekVersion, statement, storingMetadata } from '../records/records'
import { parking } from './pull'
import { changeRows } from './rows'
import type { SyncRun } from './run'

const onDevice = `"source" = 'device'`
const fingerprints = 'cache_encrypted_fingerprint'

/**
 * Host keys on this device of servers for which the account also syncs one. If they were to sync too, the table's
 * unique index would refuse the whole batch.
 */
const twins = `${onDevice} AND "hostnameHash" IN
  (SELECT "hostnameHash" FROM ${fingerprints} WHERE "cacheOwnerUserId" = ?1 AND "source" = 'cloud' AND "teamId" IS NULL)`

/** Every entry that is only on this device goes to the server too. */
export function syncAllEntries(run: SyncRun) {
  const { userId } = run
  const owned = `"cacheOwnerUserId" = ?1`
  return changeRows(run, () =>
    run.write([
      statement(parking(fingerprints, 'conflict', twins), userId),
      statement(`DELETE FROM ${fingerprints} WHERE ${owned} AND ${twins}`, userId),
      ...recordTables.flatMap(table => [
        statement(
          `UPDATE ${table} SET "syncedAt" = NULL, "dekVersion" = ?2 WHERE ${owned} AND ${onDevice}`,
          userId,
          dekVersion,
        ),
        statement(queueing(table, 'put', onDevice), userId),
        statement(`UPDATE ${table} SET "source" = 'cloud' WHERE ${owned} AND ${onDevice}`, userId),
      ]),
      storingMetadata(syncModeKey(userId), 'synced'),
    ]),
  )
}

/** Entries that sync already go on doing so. */
export const keepNewEntriesHere = (run: SyncRun) =>
  run.write([storingMetadata(syncModeKey(run.userId), 'device')])
