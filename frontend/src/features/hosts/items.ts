import { hostCounts, parentOf } from './folder-tree'
import { inOrder, inOwnOrder } from './search'
import type { Folder, Host, Unreadable } from './types'
import { canDiscard, canWrite } from '../account/team-store'

/** A row of the hosts page. A host is its own row: the window would stand still while 100,000 others are made. */
export type Item = Host | FolderItem | UnreadableItem

interface FolderItem {
  id: string
  folder: Folder
  count: number
}

interface UnreadableItem {
  id: string
  reason: string
  teamId?: string | null
}

export const isHost = (item: Item): item is Host => !('folder' in item || 'reason' in item)

interface Records {
  hosts: readonly Host[]
  folders: ReadonlyMap<string, Folder>
  unreadable: readonly Unreadable[]
}

/**
 * The rows of a folder, or of the top level: folders first. What has lost its folder is at the top level, and what
 * can't be read at its end.
 */
export function itemsIn({ hosts, folders, unreadable }: Records, folderId: string | null): readonly Item[] {
  const isHere = (parent: string | null) => (parent && folders.has(parent) ? parent : null) === folderId
  const counts = hostCounts(folders, hosts)
  return [
    ...inOrder([...folders.values()].filter(folder => isHere(parentOf(folders, folder)?.id ?? null))).map(
      folder => ({ id: folder.id, folder, count: counts.get(folder) ?? 0 }),
    ),
    ...inOwnOrder(hosts.filter(host => isHere(host.folderId))),
    ...(folderId ? [] : unreadable).map(({ id, reason, teamId }) => ({ id, reason, teamId })),
  ]
}

export const hostsAmong = (items: readonly Item[]) => items.filter(isHost)

/** The ids of the hosts and folders among them: what can't be read can't be moved. */
export const movableAmong = (items: readonly Item[]) =>
  items.flatMap(item => ('reason' in item ? [] : item.id))

export const teamIdOf = (item: Item) => ('folder' in item ? item.folder : item).teamId

/**
 * Whether the account may change all of the items. It may not change what others share with it, nor the entries of a
 * team in which it is only a viewer.
 */
export const canChange = (items: readonly Item[]) =>
  items.every(item => ('reason' in item ? canDiscard : canWrite)(teamIdOf(item)))
