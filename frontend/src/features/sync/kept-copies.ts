// Changes that the server did not take, and versions of records that it no longer has or that a restored copy has
// replaced. Only a person throws one away.
import { callCommand, type Commands } from '@/bridge'
import { toast } from '@/ui/notices'
import { byName } from '@/ui/words'

import { canWrite } from '../account/team-store'
import { upsertFingerprint } from '../fingerprints/store'
import { folderTable } from '../hosts/store'
import { kinds, tableOf, type EntityType } from '../records/kinds'
import {
  eachOf,
  findAll,
  inserting,
  pickSealed,
  query,
  resealedFor,
  statement,
  updating,
  type Envelope,
  type SealedRow,
} from '../records/records'
import { forgettingLeftTeams } from './left-teams'
import { parking } from './pull'
import { restoringElsewhere } from './restoring'
import { changeRows } from './rows'
import type { SyncRun } from './run'
import { isUndecided } from './status'
import type { ServerRecord } from './wire'

export interface KeptCopy {
  table: 'sync_quarantine' | 'dead_letter_queue'
  id: number
  operation: 'put' | 'delete'
  entityType: EntityType
  entityId: string
  payload: string
  /** "replaced" for the version whose place another kept copy has taken. */
  reason: 'conflict' | 'server_behind' | 'refused' | 'replaced'
  /** The server's words, for one that it refused. */
  lastError: string | null
  keptAt: number
}

export type Inspected = Commands['inspect_parked_payload']['answer']

const columns = `"id", "operation", "entityType", "entityId", "payload", "reason", "lastError"`

/** The newest first. */
export const listKeptCopies = ({ userId }: SyncRun) =>
  query<KeptCopy>(
    `SELECT 'sync_quarantine' AS "table", ${columns}, "quarantinedAt" AS "keptAt" FROM sync_quarantine
     WHERE "cacheOwnerUserId" = ?1 AND ${isUndecided}
     UNION ALL SELECT 'dead_letter_queue', ${columns}, "failedAt" FROM dead_letter_queue WHERE "cacheOwnerUserId" = ?1
     ORDER BY "keptAt" DESC, "id" DESC`,
    [userId],
  )

export const inspect = ({
  entityType,
  entityId,
  payload,
}: Pick<KeptCopy, 'entityType' | 'entityId' | 'payload'>) =>
  callCommand('inspect_parked_payload', { entityType, entityId, payload })

export function nameOf(inspected: Inspected): string {
  if (inspected.kind === 'vaultEntry') return inspected.data.metadata.label
  return inspected.kind === 'fingerprint' ? inspected.data.metadata.hostname : inspected.data.metadata.name
}

/** For a notice, in order. One that can't be opened is "an entry". */
export const namesOf = async (copies: readonly Parameters<typeof inspect>[0][]): Promise<string[]> =>
  (await eachOf(copies, 8, copy => inspect(copy).then(nameOf, () => 'an entry'))).sort(byName)

const deleting = ({ table, id }: KeptCopy) => statement(`DELETE FROM ${table} WHERE "id" = ?1`, id)

/**
 * Writes the copy as a new change, over the present row or as a new one. What it replaces is kept aside in its turn.
 * `agreed` is the effect that the person was told of. By now the entry may have been changed or moved on to other people.
 */
export async function restoreCopy(run: SyncRun, copy: KeptCopy, agreed?: Effect): Promise<void> {
  // Fails for a copy that doesn't open: it must not replace a row that does.
  const inspected = await inspect(copy)
  const record: ServerRecord & Envelope = JSON.parse(copy.payload)
  const requireRight = (vault: string | null | undefined) => {
    if (!canWrite(vault)) throw new Error('You may not change the entries of this team.')
  }
  if (inspected.kind === 'fingerprint') {
    requireRight(record.teamId)
    const { id: _id, ...key } = inspected.data.metadata
    await upsertFingerprint({ userId: run.userId, ...key })
    return run.write([deleting(copy)])
  }
  const table = tableOf(copy.entityType)
  const content = Object.fromEntries(
    (['userId', 'teamId', 'cekVersion', 'schemaVersion', 'createdAt', ...kinds[table].columns] as const).map(
      name => {
        const value = record[name] ?? null
        return [name, typeof value === 'boolean' ? Number(value) : value]
      },
    ),
  )
  await changeRows(run, async () => {
    const present = await findPresent(copy)
    requireRight((present ?? record).teamId)
    const effect = effectOn(present, copy)
    if (agreed && JSON.stringify(agreed) !== JSON.stringify(effect))
      throw new Error('This entry was changed or moved meanwhile. Try again.')
    const { teamId = null } = record
    const restoring = async () => {
      if (present && present.teamId !== teamId) return restoringElsewhere(table, record, present)
      // The server refuses an id that is in a vault which this account doesn't see.
      const isNew = !present && copy.reason === 'refused' && table !== folderTable
      const id = isNew ? crypto.randomUUID() : record.id
      // An entry of one's own gets a new content key: it may have been shared with people who still have the old one.
      const isOwn = !teamId && table !== folderTable
      const place = { newEntryId: id, targetPersonalWorkspaceId: record.personalWorkspaceId }
      const sealed = isNew || isOwn ? await resealedFor(teamId, table, record, place) : record
      const cekVersion = (present ?? record).cekVersion + Number(isOwn)
      if (!present) return [inserting(table, id, sealed, { ...content, cekVersion })]
      return [updating(table, id, { ...content, ...pickSealed(sealed), cekVersion, updatedAt: Date.now() })]
    }
    const keeping = effect.replaced
      ? [statement(parking(table, 'replaced', `"id" = ?2`), run.userId, copy.entityId)]
      : []
    await run.write([...keeping, ...(await restoring()), deleting(copy)])
  })
}

/** What restoring a copy does to the entry as it is now. */
export interface Effect {
  /** The id of the team whose members will see the copy, when that is another vault than it was made in. */
  newReaders?: string
  /** The version whose place the copy takes, unless the copy was made from it. */
  replaced?: Pick<SealedRow, 'encryptedPayload' | 'updatedAt'>
}

/** The copy's entry as it is now. `isUnsent` is 1 while a change of it waits for the server. */
type Present = SealedRow & { isUnsent: number }

async function findPresent({ entityType, entityId }: KeptCopy): Promise<Present | undefined> {
  const waits = `EXISTS (SELECT 1 FROM sync_queue WHERE "cacheOwnerUserId" = ?1 AND "entityId" = ?2)`
  return (await findAll<Present>(tableOf(entityType), [entityId], `*, ${waits} AS "isUnsent"`))[0]
}

/** The stamp of a copy that may hold changes which no server has seen: a damaged cache had lost their queue. */
const beyondAnyStamp = Number.MAX_SAFE_INTEGER

function effectOn(present: Present | undefined, { payload, reason }: KeptCopy): Effect {
  if (!present) return {}
  const { teamId, encryptedPayload, updatedAt, syncedAt, isUnsent } = present
  const copy: ServerRecord = JSON.parse(payload)
  // A server that was set back has an older version, from which the copy was made. Only the server's own stamps tell:
  // an edit that another device made offline can seem older than it is.
  const isKnown =
    reason === 'server_behind' &&
    !isUnsent &&
    copy.syncedAt !== beyondAnyStamp &&
    (syncedAt ?? Infinity) < (copy.syncedAt ?? 0)
  return {
    ...(teamId && teamId !== copy.teamId && { newReaders: teamId }),
    ...(!isKnown &&
      encryptedPayload !== copy.encryptedPayload && { replaced: { encryptedPayload, updatedAt } }),
  }
}

export async function effectOf(copy: KeptCopy): Promise<Effect> {
  if (copy.entityType === 'fingerprint') return {} // its record keeps the keys from before
  return effectOn(await findPresent(copy), copy)
}

const neverSynced = `"cacheOwnerUserId" = ?1 AND "id" = ?2 AND "syncedAt" IS NULL
  AND NOT EXISTS (SELECT 1 FROM sync_queue WHERE "cacheOwnerUserId" = ?1 AND "entityId" = ?2)`

const teamsOwn = `${neverSynced} AND "teamId" IS NOT NULL`

/** Whether the entry itself is deleted with the copy. */
export const deletesEntry = async ({ userId }: SyncRun, { entityType, entityId }: KeptCopy) =>
  (await query(`SELECT 1 FROM ${tableOf(entityType)} WHERE ${teamsOwn}`, [userId, entityId])).length > 0

/**
 * Deletes the copy. An entry that the server never had stays on this device alone. A team has no such entries, so a
 * team's is deleted.
 */
export const discardCopy = (run: SyncRun, copy: KeptCopy) =>
  changeRows(run, () =>
    run.write([
      deleting(copy),
      statement(`DELETE FROM ${tableOf(copy.entityType)} WHERE ${teamsOwn}`, run.userId, copy.entityId),
      statement(
        `UPDATE ${tableOf(copy.entityType)} SET "source" = 'device' WHERE ${neverSynced}`,
        run.userId,
        copy.entityId,
      ),
      forgettingLeftTeams(run.userId),
    ]),
  )

/**
 * Called after a snapshot, for deletes that the server refused since another device had changed the entry. Where
 * another device has deleted it as well, there is nothing to tell.
 */
export async function tellOfLostDeletes(run: SyncRun) {
  for (const [entityId, table] of run.lostDeletes) {
    run.lostDeletes.delete(entityId)
    const [row] = await findAll(table, [entityId])
    if (!row) continue
    const name = await inspect({
      entityType: kinds[table].entityType,
      entityId,
      payload: JSON.stringify(row),
    }).then(nameOf, () => 'An entry')
    run.check()
    toast.warning(`${name} was changed on another device and was not deleted`)
  }
}
