// Changes of many rows at once, and what the windows and the back end have to learn of them.
import { callCommand, type Commands } from '@/bridge'

import { reopenFingerprints, useFingerprints } from '../fingerprints/store'
import { readFoldersAnew, readHostsAnew, reopenHosts, useHosts } from '../hosts/store'
import { announceRecords } from '../records/changes'
import { kinds, recordTables, type RecordTable } from '../records/kinds'
import { withRecordsAlone } from '../records/lock'
import { query } from '../records/records'
import { reopenEntries, useVault } from '../records/vault-store'
import type { SyncRun } from './run'

/** The ids of what has changed in a table: new content, another place, or gone. */
type Changes = Omit<NonNullable<Commands['sync_changed_rows']['answer']>, 'table'>

const idsOf = ({ resealed, moved, gone }: Changes) => [...resealed, ...moved, ...gone]

const shows: Record<RecordTable, (changes: Changes) => Promise<void>> = {
  cache_encrypted_folder: changes => readFoldersAnew(idsOf(changes)),
  cache_encrypted_keys: ({ resealed, gone }) => reopenEntries('ssh-key', resealed, gone),
  cache_encrypted_identity: ({ resealed, gone }) => reopenEntries('identity', resealed, gone),
  async cache_encrypted_host({ resealed, moved, gone }) {
    if (resealed.length + gone.length > 0) await reopenHosts(resealed, gone)
    if (moved.length > 0) await readHostsAnew(moved)
  },
  cache_encrypted_fingerprint: ({ resealed, gone }) => reopenFingerprints(resealed, gone),
}

/** The back end notes the rows as they are, and can then tell what changes in them. */
export const noteRows = ({ userId }: SyncRun) => callCommand('sync_note_rows', { userId })

/** Reads what has changed since `noteRows`. It comes in parts, since it can be all of a large team. */
async function readChanges({ userId }: SyncRun, unreadable: string[]): Promise<Map<RecordTable, Changes>> {
  const all = new Map<RecordTable, Changes>()
  for (;;) {
    const part = await callCommand('sync_changed_rows', { userId, unreadable })
    if (!part) return all
    const changes = all.get(part.table as RecordTable) ?? { resealed: [], moved: [], gone: [] }
    all.set(part.table as RecordTable, changes)
    for (const how of ['resealed', 'moved', 'gone'] as const) changes[how].push(...part[how])
    unreadable = []
  }
}

/**
 * Holds the records alone for the work, and then opens only the rows that it has added or changed. That also happens when
 * the work fails halfway: an edit of a row as it was before would silently undo what another device has changed.
 */
export const changeRows = (run: SyncRun, work: () => Promise<unknown>) =>
  withRecordsAlone(async () => {
    run.check()
    await noteRows(run)
    try {
      await work()
    } finally {
      if (run.isCurrent) await showChanges(run)
    }
    run.check()
  })

async function showChanges(run: SyncRun) {
  const unreadable = [useHosts, useVault, useFingerprints].flatMap(store =>
    store.getState().unreadable.map(({ id }) => id),
  )
  for (const [table, changes] of await readChanges(run, unreadable)) await show(table, changes)
}

/** Opens a team's rows once its key has been loaded. Called within `withRecordsAlone`. */
export async function reopenTeamRows({ userId }: SyncRun, teamId: string) {
  for (const table of recordTables) {
    const rows = await query<{ id: string }>(
      `SELECT "id" FROM ${table} WHERE "cacheOwnerUserId" = ?1 AND "teamId" = ?2`,
      [userId, teamId],
    )
    if (rows.length > 0) await show(table, { resealed: rows.map(({ id }) => id), moved: [], gone: [] })
  }
}

async function show(table: RecordTable, changes: Changes) {
  await shows[table](changes)
  announceRecords(kinds[table].type, idsOf(changes), true)
}
