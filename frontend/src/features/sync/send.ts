// The first step of a round: the queue goes to the server. A change leaves it only for the server or a kept copy.
import { AccountChangedError, callCommand, errorText } from '@/bridge'

import { teamOf } from '../account/team-store'
import { useHosts } from '../hosts/store'
import { withRecords } from '../records/lock'
import { kinds, tableOf, type EntityType } from '../records/kinds'
import { eachOf, overridesTable, query, statement, type Statement } from '../records/records'
import { UnreachableError, type Answer } from '../server/request'
import { arriving, emptyingQueue, takeBack, type Untaken } from './moves'
import type { SyncRun } from './run'
import { useSyncStatus } from './status'
import { findFormer, ofEntry, movesUnderWay, type Queued } from './waiting'
import { deleteRecord, failureOf, isConflict, putRecord, stampOf, type ServerRecord } from './wire'

const atOnce = 4

// In the statements below ?1 is the account and ?2 the entry. They look for the entry's changes only when they run: an
// edit may have been queued while the server was asked.
const newest = `"id" = (SELECT max("id") FROM sync_queue WHERE ${ofEntry})`
const carried = `"cacheOwnerUserId", "userId", "source", "operation", "entityType", "entityId", "payload", "retryCount", "createdAt"`

const oldestOfEachEntry = (userId: string) =>
  query<Queued>(
    `SELECT * FROM sync_queue WHERE "id" IN
     (SELECT min("id") FROM sync_queue WHERE "cacheOwnerUserId" = ?1 GROUP BY "entityId") ORDER BY "id"`,
    [userId],
  )

const sentFirst: EntityType[] = ['vault_key', 'identity', 'folder', 'host']

/**
 * What other entries need goes first. Else colleagues could get a host without its key when the connection breaks off.
 */
function nextToSend(waiting: Queued[]): Queued[] {
  const putsOf = (type: EntityType) =>
    waiting.filter(({ operation, entityType }) => operation === 'put' && entityType === type)
  const puts = sentFirst.map(putsOf).find(({ length }) => length > 0)
  if (puts?.[0]!.entityType !== 'host') return puts ?? waiting
  const { hosts } = useHosts.getState()
  const ids = new Set(puts.map(({ entityId }) => entityId))
  const free = puts.filter(({ entityId }) => !hosts.get(entityId)?.jumpHostIds?.some(id => ids.has(id)))
  return free.length > 0 ? free : puts // they are each other's jump hosts
}

async function readyToSend(run: SyncRun): Promise<Queued[]> {
  const moving = await movesUnderWay(run)
  return (await oldestOfEachEntry(run.userId)).filter(({ operation, entityType, entityId, payload }) => {
    const { teamId }: ServerRecord = JSON.parse(payload)
    // What a host needs is deleted once the moves out of its vault are through: the host may have to stay.
    const mayBeNeeded =
      operation === 'delete' &&
      entityType !== 'host' &&
      moving.vaults.has(teamId ?? null) &&
      !moving.entries.has(entityId)
    return !mayBeNeeded && !teamOf(teamId)?.refusal
  })
}

/** Gives the reason for which changes stay in the queue, if any do. */
export async function sendQueue(run: SyncRun): Promise<string | undefined> {
  const staying = new Map<string, string>()
  let untaken: Untaken[] = []
  let isInVain = false

  async function send(queued: Queued) {
    if (isInVain) return
    run.check()
    const { answer, thrown } = await tryToWrite(run, queued)
    if (
      answer &&
      isDecidedAgainst(answer) &&
      queued.operation === 'put' &&
      (await findFormer(run, queued.entityId))
    )
      return void untaken.push({ queued, refusal: isConflict(answer) ? undefined : failureOf(answer) })
    const settling = answer && (await settle(run, queued, answer))
    if (settling) {
      await run.write(settling)
      return useSyncStatus.setState(({ pending }) => ({ pending: Math.max(0, pending - 1) }))
    }
    const failure = answer ? failureOf(answer) : errorText(thrown)
    isInVain ||= thrown instanceof UnreachableError || answer?.status === 401
    staying.set(queued.entityId, failure)
    const again = `UPDATE sync_queue SET "retryCount" = "retryCount" + 1, "lastError" = ?2 WHERE "id" = ?1`
    await run.write([statement(again, queued.id, failure)])
  }

  while (!isInVain) {
    const next = nextToSend((await readyToSend(run)).filter(({ entityId }) => !staying.has(entityId)))
    if (next.length === 0) break
    run.cursor = undefined
    // All sends are waited for, even if one fails: one that went on after its round would run beside the next round's.
    const ends = await eachOf(next, atOnce, queued =>
      send(queued).then(
        () => [],
        thrown => ((isInVain = true), [thrown]),
      ),
    )
    for (const thrown of ends.flat()) throw thrown
    if (untaken.length > 0) await takeBack(run, untaken)
    untaken = []
  }
  return [...staying.values()][0]
}

async function tryToWrite(run: SyncRun, queued: Queued): Promise<{ answer?: Answer; thrown?: unknown }> {
  try {
    const answer = await write(run, queued)
    if (answer.body?.code === 'TEAM_KEY_CHANGED') run.hasOldTeamKey = true
    return { answer }
  } catch (thrown) {
    if (thrown instanceof AccountChangedError) throw thrown
    return { thrown }
  }
}

async function write(run: SyncRun, queued: Queued): Promise<Answer> {
  const { route } = kinds[tableOf(queued.entityType)]
  const record: ServerRecord = JSON.parse(queued.payload)
  if (queued.operation === 'delete') return deleteRecord(run.userId, route, record)
  // If the account has lost the team, the record is sent as it is. The server refuses it, and it becomes a kept copy.
  const team = teamOf(record.teamId)
  return putRecord(run.userId, route, team ? await boundToTeamKey(run, queued.id, team.id) : record)
}

/**
 * The queued record under its team's current key. The lock makes this wait while that key is being replaced, since the
 * server could still refuse the new one.
 */
const boundToTeamKey = (run: SyncRun, queueId: number, teamId: string) =>
  withRecords(async () => {
    const [queued] = await query<Queued>(`SELECT "payload" FROM sync_queue WHERE "id" = ?1`, [queueId])
    const record: ServerRecord = JSON.parse(queued!.payload)
    const { tekVersion, encryptedCek, cekNonce } = await callCommand('tm_bind_team_write', {
      teamId,
      encryptedCek: record.encryptedCek,
      cekNonce: record.cekNonce,
      expectedUserId: run.userId,
    })
    if (!encryptedCek || !cekNonce) return { ...record, tekVersion }
    const bound = { ...record, encryptedCek, cekNonce }
    await run.write([
      statement(`UPDATE sync_queue SET "payload" = ?2 WHERE "id" = ?1`, queueId, JSON.stringify(bound)),
    ])
    return { ...bound, tekVersion }
  })

/** Whether the server refuses the change for good, so that another try would end the same. */
const isDecidedAgainst = (answer: Answer) =>
  isConflict(answer) || answer.status === 413 || (!answer.ok && answer.body?.code === 'REFUSED')

/**
 * What the server's answer changes in the cache. Undefined when it decides nothing, and the change stays in the queue.
 */
async function settle(run: SyncRun, queued: Queued, answer: Answer): Promise<Statement[] | undefined> {
  const table = tableOf(queued.entityType)
  const forEntry = (sql: string, ...more: Statement['params']) =>
    statement(sql, run.userId, queued.entityId, ...more)
  const stampRow = (stamp: number | null) =>
    forEntry(
      `UPDATE ${table} SET "syncedAt" = ?3 WHERE "cacheOwnerUserId" = ?1 AND "id" = ?2 AND "source" = 'cloud'`,
      stamp,
    )

  const stamp = stampOf(answer)
  if (stamp !== undefined) {
    // After a delete, the entry's next change makes a new record on the server, so that change has no stamp.
    const base = queued.operation === 'put' ? stamp : null
    return [
      statement(`DELETE FROM sync_queue WHERE "id" = ?1`, queued.id),
      ...arriving(run, queued, base),
      forEntry(
        `UPDATE sync_queue SET "payload" = json_set("payload", '$.syncedAt', ?3) WHERE ${ofEntry}`,
        base,
      ),
      stampRow(base),
      ...(queued.operation === 'delete'
        ? [
            forEntry(
              `DELETE FROM ${overridesTable} WHERE "cacheOwnerUserId" = ?1 AND ?2 IN ("hostId", "identityId")`,
            ),
          ]
        : []),
    ]
  }
  if (isConflict(answer)) {
    const [last] = await query<Queued>(`SELECT "operation" FROM sync_queue WHERE ${newest}`, [
      run.userId,
      queued.entityId,
    ])
    if (last?.operation === 'delete') run.lostDeletes.set(queued.entityId, table)
    return [
      forEntry(
        `INSERT INTO sync_quarantine ("originalQueueId", ${carried}, "reason", "quarantinedAt", "updatedAt")
         SELECT "id", ${carried}, 'conflict', ?3, ?3 FROM sync_queue WHERE ${newest} AND "operation" = 'put'`,
        Date.now(),
      ),
      ...emptyingQueue(run, queued.entityId),
      stampRow(0), // with this stamp the next pull replaces the row
    ]
  }
  if (isDecidedAgainst(answer))
    return [
      forEntry(
        `INSERT INTO dead_letter_queue ("originalQueueId", ${carried}, "reason", "lastError", "failedAt")
         SELECT "id", ${carried}, 'refused', ?3, ?4 FROM sync_queue WHERE ${newest}`,
        failureOf(answer),
        Date.now(),
      ),
      ...emptyingQueue(run, queued.entityId),
    ]
}
