// Changes of many rows at once, and what the windows and the back end have to learn of them.
import { reopenFingerprints, useFingerprints, type FingerprintRow } from '../fingerprints/store'
import { readFoldersAnew, readHostsAnew, reopenHosts, useHosts } from '../hosts/store'
import { announceRecords } from '../records/changes'
import { kinds, recordTables, type RecordTable } from '../records/kinds'
import { withRecordsAlone } from '../records/lock'
import { pickSealed, snapshot, type SealedRow } from '../records/records'
import { reopenEntries, useVault } from '../records/vault-store'
import type { SyncRun } from './run'

export type Rows = Record<RecordTable, SealedRow[]>

interface Difference {
  /** New, or with another content. */
  resealed: SealedRow[]
  /** With the same content in another place. */
  moved: string[]
  gone: string[]
}

const idsOf = ({ resealed, moved, gone }: Difference) => [...resealed.map(({ id }) => id), ...moved, ...gone]

const shows: Record<RecordTable, (difference: Difference) => Promise<void>> = {
  cache_encrypted_folder: difference => readFoldersAnew(idsOf(difference)),
  cache_encrypted_keys: ({ resealed, gone }) => reopenEntries('ssh-key', resealed, gone),
  cache_encrypted_identity: ({ resealed, gone }) => reopenEntries('identity', resealed, gone),
  async cache_encrypted_host({ resealed, moved, gone }) {
    await reopenHosts(resealed, gone)
    if (moved.length > 0) await readHostsAnew(moved)
  },
  cache_encrypted_fingerprint: ({ resealed, gone }) =>
    reopenFingerprints(resealed as (SealedRow & FingerprintRow)[], gone),
}

const sealedText = (row: SealedRow) => JSON.stringify(pickSealed(row))

interface Vault {
  teamId?: string | null
  personalWorkspaceId?: string | null
}

/** The same sealed content opens only in the vault for which it was sealed. */
export const isInSameVault = (one: Vault, other: Vault) =>
  (['teamId', 'personalWorkspaceId'] as const).every(name => (one[name] ?? null) === (other[name] ?? null))

function differenceOf(before: SealedRow[], after: SealedRow[], unreadable: ReadonlySet<string>): Difference {
  const earlier = new Map(before.map(row => [row.id, row]))
  const difference: Difference = { resealed: [], moved: [], gone: [] }
  for (const row of after) {
    const was = earlier.get(row.id)
    earlier.delete(row.id)
    // A new key of the team changes how all of its records are wrapped. Of those only the ones that couldn't be read
    // are opened again.
    if (
      was?.encryptedPayload !== row.encryptedPayload ||
      !isInSameVault(was, row) ||
      (unreadable.has(row.id) && sealedText(was) !== sealedText(row))
    )
      difference.resealed.push(row)
    else if (
      (['folderId', 'parentId', 'favorite', 'sortOrder'] as const).some(name => was[name] !== row[name])
    )
      difference.moved.push(row.id)
  }
  return { ...difference, gone: [...earlier.keys()] }
}

export const readRows = async () =>
  Object.fromEntries((await snapshot(recordTables)).map((rows, i) => [recordTables[i], rows])) as Rows

/** Holds the records alone for the work, and then opens only the rows that it has added or changed. */
export const changeRows = (run: SyncRun, work: (before: Rows) => Promise<unknown>) =>
  withRecordsAlone(async () => {
    run.check()
    const before = await readRows()
    await work(before)
    run.check()
    await show(before, await readRows())
  })

/** Opens a team's rows once its key has been loaded. Called within `withRecordsAlone`. */
export async function reopenTeamRows(teamId: string) {
  const rows = await readRows()
  const others = Object.fromEntries(
    recordTables.map(table => [table, rows[table].filter(row => row.teamId !== teamId)]),
  )
  await show(others as Rows, rows)
}

async function show(before: Rows, after: Rows) {
  const unreadable = new Set(
    [useHosts, useVault, useFingerprints].flatMap(store => store.getState().unreadable.map(({ id }) => id)),
  )
  for (const table of recordTables) {
    const difference = differenceOf(before[table], after[table], unreadable)
    if (idsOf(difference).length === 0) continue
    await shows[table](difference)
    announceRecords(kinds[table].type, idsOf(difference), true)
  }
}
