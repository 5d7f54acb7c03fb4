import { create } from 'zustand'

import { callCommand, errorText } from '@/bridge'
import type { BackupStatus } from '@/bridge/commands.gen'

import { useAccount } from '../account/store'

export const day = 24 * 60 * 60 * 1000

/** The backup status of the open account, as the back end told it last. */
export const useBackupStatus = create<{ status?: BackupStatus; error?: string }>(() => ({}))

export const isOpen = (userId: string) => useAccount.getState().account?.userId === userId

export function noteStatus(userId: string, status: BackupStatus) {
  if (isOpen(userId)) useBackupStatus.setState({ status }, true)
}

export async function readStatus(userId: string): Promise<BackupStatus> {
  try {
    const status = await callCommand('vault_backup_status', { expectedUserId: userId })
    noteStatus(userId, status)
    return status
  } catch (failure) {
    if (isOpen(userId)) useBackupStatus.setState({ error: errorText(failure) }, true)
    throw failure
  }
}

/** Reads the status only to have it shown: a failure shows in its place. */
export const refreshStatus = (userId: string) => void readStatus(userId).catch(() => {})

/** How long ago that was. A time in the future comes from a wrong clock and counts as never. */
export function ageOf(time: number | null | undefined): number {
  const now = Date.now()
  return time == null || time > now ? Infinity : now - time
}

/** Notes a backup that has all of the account's entries, those apart that couldn't be read. */
export const noteBackup = (expectedUserId: string, exportedAt: number, unreadable: string[]) =>
  callCommand('vault_backup_saved', { expectedUserId, exportedAt, unreadable })
    .catch(failure => console.error('[Backup] Could not note the backup:', failure))
    .finally(() => refreshStatus(expectedUserId))
