// What a move changes beside its entry: it removes the host key, and a team's key or identity, that the old vault no
// longer needs. When a host moves without its login, it stores that as an identity of the person's own. All of it is
// undone when the move fails.
import { hostTable, useHosts } from '../hosts/store'
import {
  eachOf,
  findAll,
  overridesTable,
  query,
  removing,
  removingOverrides,
  statement,
  type Statement,
} from '../records/records'
import type { SyncRun } from './run'
import { findDeletion, undoing, type Former, type Queued } from './waiting'

const identityTable = 'cache_encrypted_identity'

/**
 * Brings back the host keys and logins that the moves of these entries have removed, and removes the identities that
 * they have made. The entries themselves are back in their old vault.
 */
export async function returningFollowers(run: SyncRun, formers: readonly Former[]): Promise<Statement[]> {
  const ids = [...new Set(formers.flatMap(({ payload }): string[] => JSON.parse(payload).followers ?? []))]
  const deletions = await eachOf(ids, 8, id => findDeletion(run, id))
  return [
    ...deletions.flatMap(deletion => (deletion && !isOwnLogin(deletion) ? undoing(deletion) : [])),
    ...(await removingUnusedLogins(
      run,
      new Map(formers.map(({ entityId, quarantinedAt }) => [entityId, quarantinedAt])),
      ids,
    )),
    ...formers.flatMap(former => returningLogin(run, former)),
  ]
}

/** An identity that a move had made, and that the person has deleted since. */
const isOwnLogin = ({ entityType, payload }: Queued) =>
  entityType === 'identity' && !JSON.parse(payload).teamId

/**
 * Brings back the login that this device remembered for the host before its move, unless the person has chosen another
 * one since.
 */
const returningLogin = ({ userId }: SyncRun, { id, entityId, quarantinedAt }: Former) => [
  statement(
    `DELETE FROM ${overridesTable} WHERE "cacheOwnerUserId" = ?1 AND "hostId" = ?2 AND "source" = 'device' AND "updatedAt" <= ?3`,
    ...[userId, entityId, quarantinedAt],
  ),
  statement(
    `INSERT INTO ${overridesTable} ("cacheOwnerUserId", "hostId", "source", "identityId", "addressHash", "beforeStored", "updatedAt")
     SELECT "cacheOwnerUserId", "entityId", 'device', ${[
       'identityId',
       'addressHash',
       'beforeStored',
       'updatedAt',
     ]
       .map(name => `json_extract("payload", '$.remembered.${name}')`)
       .join(', ')}
     FROM sync_quarantine WHERE "id" = ?1 AND json_extract("payload", '$.remembered') IS NOT NULL ON CONFLICT DO NOTHING`,
    id,
  ),
]

/**
 * Removes the logins that this device remembers for copied hosts, and the identities that were made for these logins
 * when the hosts were copied.
 */
export async function removingLoginsOfCopies(run: SyncRun, hostIds: readonly string[]): Promise<Statement[]> {
  if (hostIds.length === 0) return []
  const queues = ['sync_queue', 'dead_letter_queue'].map(
    queue => `SELECT "cacheOwnerUserId", "entityId", "createdAt" FROM ${queue}`,
  )
  const made = await query<{ hostId: string; identityId: string }>(
    `SELECT login."hostId", login."identityId" FROM ${overridesTable} AS login
     JOIN ${hostTable} AS host ON host."cacheOwnerUserId" = ?1 AND host."id" = login."hostId"
     JOIN ${identityTable} AS identity ON identity."cacheOwnerUserId" = ?1 AND identity."id" = login."identityId"
     JOIN (${queues.join(' UNION ALL ')}) AS batch ON batch."cacheOwnerUserId" = ?1 AND batch."entityId" = host."id"
     WHERE login."cacheOwnerUserId" = ?1 AND identity."createdAt" BETWEEN host."createdAt" AND batch."createdAt"`,
    [run.userId],
  )
  const ids = made.flatMap(({ hostId, identityId }) => (hostIds.includes(hostId) ? identityId : []))
  return [
    ...(await removingUnusedLogins(run, new Map(hostIds.map(id => [id, Infinity])), ids)),
    ...hostIds.map(id => removingOverrides('hostId', id)),
  ]
}

/**
 * Removes the identities with these ids that nothing uses any more. A login of one of `hosts` counts as use only if it
 * was chosen after the time in the map. An identity that was edited is kept: the person wants it.
 */
async function removingUnusedLogins(
  run: SyncRun,
  hosts: ReadonlyMap<string, number>,
  ids: readonly string[],
): Promise<Statement[]> {
  const made = (await findAll(identityTable, ids)).filter(
    ({ createdAt, updatedAt }) => createdAt === updatedAt,
  )
  if (made.length === 0) return []
  const remembered = await query<{ hostId: string; identityId: string; updatedAt: number }>(
    `SELECT * FROM ${overridesTable} WHERE "cacheOwnerUserId" = ?1`,
    [run.userId],
  )
  const used = new Set([
    ...remembered
      .filter(({ hostId, updatedAt }) => updatedAt > (hosts.get(hostId) ?? 0))
      .map(({ identityId }) => identityId),
    ...[...useHosts.getState().hosts.values()].map(({ identityId }) => identityId),
  ])
  return made.flatMap(({ id }) => (used.has(id) ? [] : removing(identityTable, id)))
}
