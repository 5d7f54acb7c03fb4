import { callCommand, download, saveText } from '@/bridge'

import { accountSecret } from '../account/account-secret'
import type { BackupScope } from './counts'
import { reworded } from './failures'
import { gather } from './gather'
import { clearFailure } from './last-failure'
import { tellSaved } from './missing'
import type { Passwords } from './password-fields'
import { clearReminder } from './reminder'
import { isOpen, noteBackup, refreshStatus } from './status'
import { noteExport } from './export-folder'
import { backupFiles, entries } from './words'

/** A backup that is ready, but not yet saved anywhere. */
export interface SealedBackup {
  userId: string
  name: string
  contents: string
  count: number
  /** The person's own entries that it lacks. */
  unreadable: string[]
  /** Of a complete backup, which counts as the account's last one once it is saved. */
  exportedAt: number | undefined
}

export async function sealBackup(
  userId: string,
  scope: BackupScope,
  { password, accountPassword }: Passwords,
): Promise<SealedBackup> {
  const account = await accountSecret(accountPassword)
  const contents = await gather(userId, scope)
  if (contents.entries.length === 0) throw new Error('There is nothing to back up.')
  const exportedAt = scope === 'workspace' ? undefined : Date.now()
  const input = { expectedUserId: userId, account, password, ...contents }
  const sealed = await callCommand('vault_backup_export', { input }).catch(reworded)
  const { unreadable } = sealed
  // Folders and fingerprints don't count, as in the dialog.
  const count = contents.entries.filter(
    ({ id, kind }) => kind !== 'folder' && kind !== 'fingerprint' && !unreadable.includes(id),
  ).length
  const name = fileNameOf(new Date(), unreadable.length === 0)
  return { userId, name, exportedAt, contents: sealed.contents, count, unreadable }
}

function fileNameOf(date: Date, isWhole: boolean) {
  const twoDigits = (number: number) => String(number).padStart(2, '0')
  const day = [date.getFullYear(), date.getMonth() + 1, date.getDate()].map(twoDigits).join('-')
  return `velith-backup-${day}${isWhole ? '' : '-incomplete'}.velith-vault`
}

/** The web view's own reasons say nothing: a full disk is "Load request cancelled". */
export const notDownloaded = 'The backup was not saved: your download folder is full or cannot be written to.'

/** False when it isn't saved. */
export async function saveAsDownload(backup: SealedBackup): Promise<boolean> {
  try {
    noteSaved(backup, await download(backup.name, new Blob([backup.contents], { type: 'application/json' })))
    return true
  } catch (failure) {
    console.error('[Backup] The download failed:', failure)
    return false
  }
}

/** False when the person chose no place. */
export async function saveAs(backup: SealedBackup): Promise<boolean> {
  const options = { title: 'Save the backup', defaultPath: backup.name, filters: backupFiles }
  const path = await saveText(backup.contents, options)
  if (path === null) return false
  noteSaved(backup, path)
  return true
}

function noteSaved({ userId, count, exportedAt, unreadable }: SealedBackup, path: string) {
  tellSaved(`Backup of ${entries(count)} saved`, `Saved as “${path.split('/').at(-1)}”.`, unreadable)
  noteExport(userId, path)
  if (!isOpen(userId)) return
  clearFailure()
  if (exportedAt === undefined) return refreshStatus(userId)
  clearReminder()
  void noteBackup(userId, exportedAt, unreadable)
}
