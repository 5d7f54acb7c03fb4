import { callCommand } from '@/bridge'
import type { BackupImportResult } from '@/bridge/commands.gen'

import { openUserId } from '../account/store'
import { addingNew, loadFingerprints } from '../fingerprints/store'
import { folderTable, hostTable, loadHosts, useHosts } from '../hosts/store'
import { announceRecords } from '../records/changes'
import { recordTables } from '../records/kinds'
import { batch, eachOf, inserting, query, requireAccount, seal, sourceOf } from '../records/records'
import type { SealedRow, SyncMode } from '../records/records'
import { loadVault, useVault } from '../records/vault-store'
import { whileWorking } from '../records/work'
import { currentWorkspaceId, keepsAllOnDevice, workspaceOf } from './counts'

/** The records of a file, with new ids and sealed for this account and workspace. None is stored yet. */
export interface OpenedBackup extends BackupImportResult {
  userId: string
  workspaceId: string
  /** Whether the account syncs its personal entries at all. */
  canSync: boolean
}

const allIds = recordTables
  .map(table => `SELECT "id" FROM ${table} WHERE "cacheOwnerUserId" = ?1`)
  .join(' UNION ALL ')

/** The person's own entries that are there, but can't be read: a backup is what helps them. */
const unreadableIds = () =>
  new Set(
    [...useHosts.getState().unreadable, ...useVault.getState().unreadable].flatMap(({ id, teamId }) =>
      teamId ? [] : id,
    ),
  )

export async function openBackup(userId: string, path: string, password: string): Promise<OpenedBackup> {
  const workspaceId = currentWorkspaceId(userId)
  const present = await query<{ id: string }>(allIds, [userId])
  const unreadable = unreadableIds()
  const presentIds = present.flatMap(({ id }) => (unreadable.has(id) ? [] : id))
  const input = { expectedUserId: userId, path, password, personalWorkspaceId: workspaceId, presentIds }
  const result = await callCommand('vault_backup_import', { input })
  return { ...result, userId, workspaceId, canSync: !(await keepsAllOnDevice(userId)) }
}

/** Stores the whole backup or nothing of it. */
export const storeImport = (opened: OpenedBackup, syncMode: SyncMode) =>
  whileWorking(() => store(opened, syncMode))

async function store(opened: OpenedBackup, syncMode: SyncMode): Promise<void> {
  const { userId, workspaceId, folders, entries } = opened
  const checkAccount = () => requireAccount(userId, 'the import')

  checkAccount()
  const own = await query<SealedRow>(
    `SELECT * FROM ${folderTable} WHERE "cacheOwnerUserId" = ?1 AND "teamId" IS NULL`,
    [userId],
  )
  const present = own.filter(row => workspaceOf(row, userId) === workspaceId)
  const folderIds = new Set([...present, ...folders].map(({ id }) => id))
  const known = (id?: string | null) => (id && folderIds.has(id) ? id : null)

  const sealedFolders = await eachOf(folders, 8, async folder => {
    checkAccount()
    const payload = { name: folder.name, createdAt: Date.now(), schemaVersion: 1 }
    return { ...folder, ...(await seal(folder.id, payload, workspaceId)) }
  })
  checkAccount()
  const fingerprints = await addingNew(opened.fingerprints, syncMode)

  checkAccount()
  const place = ({ favorite }: { favorite: boolean }) => ({
    source: sourceOf(syncMode),
    personalWorkspaceId: workspaceId,
    favorite: Number(favorite),
  })
  await batch([
    ...sealedFolders.map(folder =>
      inserting(folderTable, folder.id, folder, {
        ...place(folder),
        parentId: known(folder.parentId),
        sortOrder: folder.sortOrder ?? 0,
      }),
    ),
    ...entries.map(entry =>
      entry.kind === 'host'
        ? inserting(hostTable, entry.id, entry, {
            ...place(entry),
            folderId: known(entry.folderId),
            sortOrder: entry.sortOrder ?? 0,
          })
        : inserting(
            entry.kind === 'ssh-key' ? 'cache_encrypted_keys' : 'cache_encrypted_identity',
            entry.id,
            entry,
            {
              ...place(entry),
              folder: known(entry.folder),
            },
          ),
    ),
    ...fingerprints,
  ])

  // The rows are stored. An account change from here on isn't told as a failure: the person would import them again.
  for (const load of [loadVault, loadHosts, loadFingerprints]) if (openUserId() === userId) await load()
  announceRecords(
    'folder',
    folders.map(({ id }) => id),
  )
  for (const type of ['ssh-key', 'identity', 'host'] as const)
    announceRecords(
      type,
      entries.flatMap(({ id, kind }) => (kind === type ? id : [])),
    )
  announceRecords(
    'fingerprint',
    fingerprints.map(({ change }) => change!.id),
  )
}
