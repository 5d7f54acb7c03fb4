// Entries that other people share with the account. They are kept apart from its own rows, and never written to.
import { callCommand } from '@/bridge'

import { currentUserId } from '../account/store'
import { sharedBy } from '../account/team-store'
import { kinds, type RecordTable } from './kinds'
import { pickSealed, query, type SealedRow } from './records'

export interface SharedRow extends SealedRow {
  shareId: string
  ownerUserId: string
  ownerEmail: string | null
  entityType: 'host' | 'ssh-key' | 'identity'
  generation: number
}

export const isSharedRow = (row: object): row is SharedRow => 'shareId' in row

/** The shared entries of the table's kind, without those whose id the account's own rows have too. */
export async function listShared(table: RecordTable): Promise<SharedRow[]> {
  const rows = await query<SharedRow>(
    `SELECT *, "entryId" AS "id" FROM cache_shared_entry WHERE "cacheOwnerUserId" = ?1 AND "entityType" = ?2
     AND "entryId" NOT IN (SELECT "id" FROM ${table} WHERE "cacheOwnerUserId" = ?1)`,
    [currentUserId(), kinds[table].type],
  )
  return rows.map(row => ({ ...row, teamId: sharedBy(row.ownerUserId) }))
}

export const loadShared = (row: SharedRow) =>
  callCommand('share_load_entry', {
    input: {
      expectedUserId: currentUserId(),
      ownerId: row.ownerUserId,
      entryId: row.id,
      entryType: row.entityType,
      generation: row.generation,
      ...pickSealed(row),
      personalWorkspaceId: row.personalWorkspaceId,
    },
  })

/** Whose a record is, when it isn't the account's own. */
export interface Origin {
  teamId?: string | null
  share?: { id: string; owner: string }
}

export const originOf = (row: Pick<Origin, 'teamId'>): Origin => ({
  teamId: row.teamId,
  ...(isSharedRow(row) && { share: { id: row.shareId, owner: row.ownerEmail ?? row.ownerUserId } }),
})

/** Adds the shared rows to the account's own: all of them, or with `ids` only those. */
export async function withShared(table: RecordTable, own: Promise<SealedRow[]>, ids?: readonly string[]) {
  const [rows, shared] = await Promise.all([own, listShared(table)])
  return [...rows, ...shared.filter(({ id }) => ids?.includes(id) ?? true)]
}
