import { useServerStore, useWorkspaceStore } from '../account/server-stores'
import { syncModeKey } from '../records/kinds'
import { readMetadata } from '../account/metadata'
import { query } from '../records/records'

/** What a backup is made of: all of it, what exists on this device alone, or the workspace that is shown. */
export type BackupScope = 'all' | 'device' | 'workspace'

export interface Origin {
  source: string
  personalWorkspaceId?: string | null
}

/** A row that names no workspace lies in the default one, which has the account's id. */
export const workspaceOf = (row: Origin, userId: string) => row.personalWorkspaceId || userId

export const currentWorkspaceId = (userId: string) =>
  useWorkspaceStore.getState().currentPersonalWorkspaceId ?? userId

/** Whether a personal row is part of a backup of that scope. */
export function isInScope(row: Origin, scope: BackupScope, userId: string): boolean {
  if (scope === 'device') return row.source === 'device'
  return scope === 'all' || workspaceOf(row, userId) === currentWorkspaceId(userId)
}

export const keepsAllOnDevice = async (userId: string) =>
  useServerStore.getState().accountKind === 'local' || (await readMetadata(syncModeKey(userId))) !== 'synced'

const counting = ['cache_encrypted_host', 'cache_encrypted_keys', 'cache_encrypted_identity']
  .map(
    table =>
      `SELECT "source", "personalWorkspaceId", COUNT(*) AS "toBackUp" FROM ${table} WHERE "cacheOwnerUserId" = ?1 AND "teamId" IS NULL GROUP BY 1, 2`,
  )
  .join(' UNION ALL ')

/** The personal hosts, keys and identities. */
export async function countEntries(userId: string): Promise<Record<BackupScope, number>> {
  const groups = await query<Origin & { toBackUp: number }>(counting, [userId])
  const count = (scope: BackupScope) =>
    groups.reduce((sum, group) => sum + (isInScope(group, scope, userId) ? group.toBackUp : 0), 0)
  return { all: count('all'), device: count('device'), workspace: count('workspace') }
}
