// A team's key in the back end, and the rows that are wrapped under it.
import { callCommand } from '@/bridge'

import {
  eachOf,
  findAll,
  pickSealed,
  query,
  statement,
  type Sealed,
  type Statement,
} from '../records/records'
import { recordTables } from '../records/kinds'
import type { SyncRun } from '../sync/run'
import { storingTeam, type StoredTeam } from './cache'

/** Loads a team's key if its chain can be verified, and gives the team's name. It pins nothing yet. */
export async function openTeam({
  id: teamId,
  role,
  wrap,
  encryptedPayload,
  payloadNonce,
  keyChain,
}: StoredTeam) {
  const name = await callCommand('tm_load_team_and_get_name', {
    teamId,
    ...wrap,
    role,
    encryptedPayload,
    payloadNonce,
    keyChain,
  })
  await callCommand('tm_set_team_role', { teamId, role })
  return name
}

/** Opens a team with its stored key, also when the back end holds a newer one that no server has accepted. */
export async function reopenStoredTeam(team: StoredTeam) {
  const { tekVersion } = await callCommand('tm_get_team_status', { teamId: team.id })
  if ((tekVersion ?? 0) > team.wrap.tekVersion) await callCommand('tm_unload_team_key', { teamId: team.id })
  return openTeam(team)
}

/** From now on no older chain of the team is accepted, so the device must have stored this one. */
export const pinChain = (
  expectedUserId: string,
  { id: teamId, keyChain }: Pick<StoredTeam, 'id' | 'keyChain'>,
) => callCommand('tm_pin_team_chain', { teamId, keyChain, expectedUserId })

/**
 * Stores a team whose key is loaded. Called within `withRecordsAlone`. After a change of the team's key all of its rows
 * on this device move to the new key in the same batch: the back end forgets the old one when velith ends.
 */
export async function storeTeam(run: SyncRun, team: StoredTeam, before: StoredTeam | undefined) {
  const hasNewKey = before !== undefined && team.wrap.tekVersion > before.wrap.tekVersion
  if (hasNewKey)
    // This fails when the team's chain no longer reaches back to the old key. Its rows then come anew with the next
    // snapshot.
    await callCommand('tm_retire_team_key', {
      teamId: team.id,
      ...before.wrap,
      keyChain: team.keyChain,
    }).catch(run.warn('[Teams] The earlier key was not kept:'))
  await run.write([
    ...(hasNewKey ? await rewrapping(run, team, before.wrap.tekVersion) : []),
    ...storingTeam(run.userId, team),
  ])
  await pinChain(run.userId, team)
}

type Wrapped = Sealed & { id: string | number; hostnameHash?: string | null }

/** The tables that hold whole records as JSON. */
const queues = ['sync_queue', 'sync_quarantine', 'dead_letter_queue']

/**
 * The back end wraps records anew only for roles that may write. A viewer's device has to open them as well, so a
 * viewer counts as a maintainer meanwhile.
 */
async function rewrapping(
  run: SyncRun,
  { id: teamId, role }: StoredTeam,
  fromVersion: number,
): Promise<Statement[]> {
  if (role !== 'viewer') return rewrappingAll(run, teamId, fromVersion)
  await callCommand('tm_set_team_role', { teamId, role: 'maintainer' })
  return rewrappingAll(run, teamId, fromVersion).finally(() =>
    callCommand('tm_set_team_role', { teamId, role }),
  )
}

async function rewrappingAll({ userId }: SyncRun, teamId: string, fromVersion: number): Promise<Statement[]> {
  const changesOf = async (record: Wrapped, isOwn: boolean): Promise<Record<string, string> | undefined> => {
    const old = { teamId, expectedUserId: userId, ...pickSealed(record) }
    // What waits in the queues was written here, and may be older than the key that this device had last.
    const input = isOwn ? old : { ...old, fromVersion }
    // A record that no key opens is left as it is.
    const { encryptedCek, cekNonce } = (await callCommand('tm_bind_team_write', input).catch(() => {})) ?? {}
    if (!encryptedCek || !cekNonce) return undefined
    const wrap = { encryptedCek, cekNonce }
    const hostnameHash =
      record.hostnameHash &&
      (await callCommand('fingerprint_team_write_hostname_hash', { ...old, ...wrap }).catch(() => {}))
    return hostnameHash ? { ...wrap, hostnameHash } : wrap
  }

  const statements = []
  for (const table of [...recordTables, ...queues]) {
    const isQueue = queues.includes(table)
    const wrapped = await query<{ id: string }>(
      `SELECT "id" FROM ${table} WHERE "cacheOwnerUserId" = ?1 AND ${isQueue ? `json_extract("payload", '$.teamId')` : '"teamId"'} = ?2`,
      [userId, teamId],
    )
    const rows = await findAll<Wrapped & { payload: string }>(
      table,
      wrapped.map(({ id }) => id),
    )
    const hashes = new Set(rows.map(({ hostnameHash }) => hostnameHash))
    const updates = await eachOf(rows, 8, async row => {
      const changes = await changesOf(isQueue ? JSON.parse(row.payload) : row, isQueue)
      if (!changes) return []
      // A server can have two host keys: a teammate can write a second one under another hash, and so does this device
      // while a full disk keeps the team's new key from being stored. No two rows can have the same hash, so this one
      // keeps its own: the team would be refused otherwise.
      const { hostnameHash } = changes
      if (hostnameHash && !isQueue) {
        if (hashes.has(hostnameHash)) delete changes.hostnameHash
        hashes.add(hostnameHash)
      }
      // Sets only the new wrap and hash: the rest of a queued record, such as its stamp, can change meanwhile.
      const names = Object.keys(changes)
      const set = isQueue
        ? `"payload" = json_set("payload", ${names.map((name, i) => `'$.${name}', ?${i + 3}`).join(', ')})`
        : names.map((name, i) => `"${name}" = ?${i + 3}`).join(', ')
      return statement(
        `UPDATE ${table} SET ${set} WHERE "cacheOwnerUserId" = ?1 AND "id" = ?2`,
        userId,
        row.id,
        ...Object.values(changes),
      )
    })
    statements.push(...updates.flat())
  }
  return statements
}
