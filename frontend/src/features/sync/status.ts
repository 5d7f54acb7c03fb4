import { create } from 'zustand'

import { recordTables, syncModeKey } from '../records/kinds'
import { query } from '../records/records'
import type { SyncRun } from './run'

export interface SyncStatus {
  isSyncing: boolean
  /** Why the last round did not end well; empty when it did. */
  failure: string
  lastSyncedAt: number | null
  /** Whether new entries go to the server. */
  mode: 'synced' | 'device'
  /** How many changes wait, how many copies were kept aside, and how many entries no server is to get. */
  pending: number
  kept: number
  /** How many versions a restored copy has replaced. They are kept in case somebody wants them back. */
  replaced: number
  deviceOnly: number
  /** How many entries of the last snapshot can't be read. */
  unreadable: number
}

export const unknownStatus: SyncStatus = {
  isSyncing: false,
  failure: '',
  lastSyncedAt: null,
  mode: 'synced',
  pending: 0,
  kept: 0,
  replaced: 0,
  deviceOnly: 0,
  unreadable: 0,
}

export const useSyncStatus = create<SyncStatus>(() => unknownStatus)

const sumOver = (tables: string[], condition: string) =>
  tables
    .map(table => `(SELECT count(*) FROM ${table} WHERE "cacheOwnerUserId" = ?1 AND ${condition})`)
    .join(' + ')

/**
 * An SQL condition: a version that was kept aside is still there to be restored or discarded. Others belong to a move that
 * is under way, or were restored by an earlier release.
 */
export const isUndecided = `"status" = 'pending_manual_review'`

const counting = `SELECT ${sumOver(['sync_queue'], 'true')} AS pending,
  ${sumOver(['sync_quarantine'], `${isUndecided} AND "reason" <> 'replaced'`)} + ${sumOver(['dead_letter_queue'], 'true')} AS kept,
  ${sumOver(['sync_quarantine'], `${isUndecided} AND "reason" = 'replaced'`)} AS replaced,
  ${sumOver(recordTables, `"source" = 'device'`)} AS deviceOnly,
  coalesce((SELECT "value" FROM cache_metadata WHERE "key" = ?2), 'synced') AS mode`

/** Counts the waiting changes, the kept copies and the entries that are only on this device, and shows the numbers. */
export async function recount(run: SyncRun): Promise<void> {
  try {
    const [counts] = await query<SyncStatus>(counting, [run.userId, syncModeKey(run.userId)])
    if (run.isCurrent) useSyncStatus.setState(counts!)
  } catch (failure) {
    console.error('[Sync] Could not count the waiting changes:', failure)
  }
}
