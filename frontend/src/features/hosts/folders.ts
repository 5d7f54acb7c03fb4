// What changes the tree of folders and hosts.
import { callCommand } from '@/bridge'

import { announceRecords } from '../records/changes'
import { changed, replaced } from '../records/named-records'
import {
  add,
  amend,
  batch,
  find,
  inTurn,
  removing,
  removingOverrides,
  requireSameVaults,
  sameAccount,
  updating,
} from '../records/records'
import { setSessionLog, setStickyForwards } from './host-choices'
import { tellOwnChange } from './own-changes'
import { folderPath, liesInOneOf } from './folder-tree'
import { folderOf, folderTable, hostTable, nameOf, sharedFolder, useHosts } from './store'
import type { Folder } from './types'

const set = useHosts.setState

const idsOf = (records: readonly { id: string }[]) => records.map(({ id }) => id)

function changeFolder(id: string, change: Partial<Folder>) {
  set(({ folders }) => ({ folders: changed(folders, [id], () => change) }))
  announceRecords('folder', [id])
}

function announce(ids: readonly string[], isFolder: (id: string) => boolean) {
  announceRecords('folder', ids.filter(isFolder))
  announceRecords(
    'host',
    ids.filter(id => !isFolder(id)),
  )
}

export async function createFolder(
  name: string,
  parentId: string | null,
  vault?: { teamId: string | null },
): Promise<Folder> {
  const row = await sameAccount('adding a folder', () =>
    add(folderTable, crypto.randomUUID(), { name }, { parentId, ...vault }),
  )
  const folder = folderOf(row, name)
  set(({ folders }) => ({ folders: replaced(folders, [], [[folder.id, folder]], nameOf) }))
  announceRecords('folder', [folder.id])
  return folder
}

export const renameFolder = (id: string, name: string): Promise<void> =>
  inTurn(id, async () => {
    await amend(folderTable, await find(folderTable, id), { name })
    changeFolder(id, { name })
  })

export async function favourFolder(id: string, favorite: boolean): Promise<void> {
  await batch([updating(folderTable, id, { favorite: Number(favorite) })])
  changeFolder(id, { favorite })
}

/** A folder can't move into itself. */
export const canMove = (ids: readonly string[], target: string | null) =>
  target !== sharedFolder.id && !liesInOneOf(useHosts.getState().folders, target, new Set(ids))

/** Moves hosts and folders into a folder: all of them or none. */
export async function moveRecords(ids: readonly string[], target: string | null): Promise<void> {
  if (!canMove(ids, target)) throw new Error("A folder can't move into itself.")
  const { folders } = useHosts.getState()
  await batch(
    ids.map(id =>
      folders.has(id)
        ? updating(folderTable, id, { parentId: target })
        : updating(hostTable, id, { folderId: target }),
    ),
  )
  set(({ hosts, folders }) => ({
    hosts: changed(hosts, ids, () => ({ folderId: target })),
    folders: changed(folders, ids, () => ({ parentId: target })),
  }))
  announce(ids, id => folders.has(id))
  tellOwnChange('placed', ids)
}

/**
 * Deletes hosts, folders and what can't be read: all of them or none. What lies in a folder moves up to the next one
 * that stays. `seen` are the hosts as they were when the person was asked.
 */
export async function removeRecords(ids: readonly string[], seen = useHosts.getState().hosts): Promise<void> {
  const { hosts, folders, unreadable } = useHosts.getState()
  requireSameVaults(ids, seen, hosts)
  const gone = new Set(ids)
  const isFolder = (id: string) =>
    folders.has(id) || unreadable.some(row => row.id === id && row.kind === 'folder')
  const goes = (id: string | null) => id !== null && gone.has(id)
  const heirOf = (id: string | null) =>
    folderPath(folders, id).findLast(({ id }) => !gone.has(id))?.id ?? null

  const movedHosts = [...hosts.values()].filter(({ folderId }) => goes(folderId))
  const movedFolders = [...folders.values()].filter(({ parentId }) => goes(parentId))
  await batch([
    ...movedHosts.map(({ id, folderId }) => updating(hostTable, id, { folderId: heirOf(folderId) })),
    ...movedFolders.map(({ id, parentId }) => updating(folderTable, id, { parentId: heirOf(parentId) })),
    ...ids.flatMap(id =>
      isFolder(id) ? [removing(folderTable, id)] : [removing(hostTable, id), removingOverrides('hostId', id)],
    ),
  ])

  set(state => ({
    hosts: changed(replaced(state.hosts, ids, [], nameOf), idsOf(movedHosts), ({ folderId }) => ({
      folderId: heirOf(folderId),
    })),
    folders: changed(replaced(state.folders, ids, [], nameOf), idsOf(movedFolders), ({ parentId }) => ({
      parentId: heirOf(parentId),
    })),
    unreadable: state.unreadable.filter(({ id }) => !gone.has(id)),
  }))
  announce([...ids, ...idsOf(movedHosts), ...idsOf(movedFolders)], isFolder)
  tellOwnChange('removed', ids)
  for (const hostId of ids.filter(id => hosts.has(id))) {
    await callCommand('host_unload', { hostId })
    await setSessionLog(hostId, undefined)
    await setStickyForwards(hostId, [], {})
  }
}
