import { callCommand } from '@/bridge'
import type { BackupImportResult, ImportedFolder } from '@/bridge/commands.gen'

import { openUserId } from '../account/store'
import { ownOf } from '../account/team-store'
import { addingNew, loadFingerprints, nameOf, useFingerprints } from '../fingerprints/store'
import { folderTable, hostTable, loadHosts, useHosts } from '../hosts/store'
import { announceRecords } from '../records/changes'
import { recordTables } from '../records/kinds'
import { batch, eachOf, inserting, query, requireAccount, seal, sourceOf } from '../records/records'
import type { Sealed, SealedRow, SyncMode } from '../records/records'
import { loadVault, useVault } from '../records/vault-store'
import { whileWorking } from '../records/work'
import { countEntries, currentWorkspaceId, keepsAllOnDevice, workspaceOf } from './counts'
import { noteBackup } from './status'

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

const foldersIn = async (userId: string, workspaceId: string) => {
  const own = await query<SealedRow>(
    `SELECT "id", "parentId", "personalWorkspaceId" FROM ${folderTable} WHERE "cacheOwnerUserId" = ?1 AND "teamId" IS NULL`,
    [userId],
  )
  return own.filter(row => workspaceOf(row, userId) === workspaceId)
}

export async function openBackup(userId: string, path: string, password: string): Promise<OpenedBackup> {
  const workspaceId = currentWorkspaceId(userId)
  const present = await query<{ id: string }>(allIds, [userId])
  const unreadable = unreadableIds()
  const presentIds = present.flatMap(({ id }) => (unreadable.has(id) ? [] : id))
  const { folders } = useHosts.getState()
  const presentFolders = (await foldersIn(userId, workspaceId)).flatMap(({ id, parentId }) => {
    const name = folders.get(id)?.name
    return name === undefined ? [] : { id, name, parentId }
  })
  const input = { expectedUserId: userId, path, password, personalWorkspaceId: workspaceId }
  const result = await callCommand('vault_backup_import', {
    input: { ...input, presentIds, unreadableIds: [...unreadable], presentFolders },
  })
  const trusted = new Set(ownOf(useFingerprints.getState().fingerprints.values(), null).map(nameOf))
  return {
    ...result,
    fingerprints: result.fingerprints.filter(key => !trusted.has(nameOf(key))),
    userId,
    workspaceId,
    canSync: !(await keepsAllOnDevice(userId)),
  }
}

/** What is still there. If the backup has some of it in another state, only that is worth a copy. */
export function copiesFrom({ entries }: OpenedBackup) {
  const changed = entries.filter(({ hasChanged }) => hasChanged)
  return changed.length > 0 ? changed : entries.filter(({ isStillThere }) => isStillThere)
}

/** What comes in: what is missing, also empty folders, and copies if they are wanted. Each comes with its folders. */
export function chosenFrom(whole: OpenedBackup, wantsCopies: boolean): OpenedBackup {
  const copies = new Set(wantsCopies ? copiesFrom(whole) : [])
  const entries = whole.entries.filter(entry => !entry.isStillThere || copies.has(entry))
  const unused = new Map(whole.folders.map(folder => [folder.id, folder]))
  const wanted = [
    ...entries.map(({ folder, folderId }) => folderId ?? folder),
    ...whole.folders.flatMap(({ id, isMissing }) => (isMissing ? id : [])),
  ]
  for (let id of wanted)
    for (let found; id && (found = unused.get(id)); id = found.parentId) unused.delete(id)
  return { ...whole, entries, folders: whole.folders.filter(({ id }) => !unused.has(id)) }
}

/** Stores the whole backup or nothing of it. */
export const storeImport = (opened: OpenedBackup, syncMode: SyncMode) =>
  whileWorking(() => store(opened, syncMode))

async function store(opened: OpenedBackup, syncMode: SyncMode): Promise<void> {
  const { userId, workspaceId, folders } = opened
  const checkAccount = () => requireAccount(userId, 'the import')

  checkAccount()
  const present = await foldersIn(userId, workspaceId)
  const sealedFolders = await eachOf(folders, 8, async folder => {
    checkAccount()
    const payload = { name: folder.name, createdAt: Date.now(), schemaVersion: 1 }
    return { ...folder, ...(await seal(folder.id, payload, workspaceId)) }
  })
  checkAccount()
  const fingerprints = await addingNew(opened.fingerprints, syncMode)

  const wasEmpty = (await countEntries(userId)).all === 0

  checkAccount()
  const folderIds = new Set([...present, ...folders].map(({ id }) => id))
  await batch([...insertingAll(opened, sealedFolders, folderIds, syncMode), ...fingerprints])

  // All that this vault has now is in the file as well.
  if (wasEmpty) void noteBackup(userId, opened.exportedAt, [])
  await showStored(
    opened,
    fingerprints.map(({ change }) => change!.id),
  )
}

/** The entries lie in these folders, or in none. */
function insertingAll(
  { workspaceId, entries }: OpenedBackup,
  folders: readonly (ImportedFolder & Sealed)[],
  folderIds: ReadonlySet<string>,
  syncMode: SyncMode,
) {
  const known = (id?: string | null) => (id && folderIds.has(id) ? id : null)
  const place = ({ favorite }: { favorite: boolean }) => ({
    source: sourceOf(syncMode),
    personalWorkspaceId: workspaceId,
    favorite: Number(favorite),
  })
  return [
    ...folders.map(folder =>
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
            { ...place(entry), folder: known(entry.folder) },
          ),
    ),
  ]
}

/** An account change from here on isn't told as a failure: the person would import again what is stored. */
async function showStored({ userId, folders, entries }: OpenedBackup, fingerprintIds: string[]) {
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
  announceRecords('fingerprint', fingerprintIds)
}
