import { hostCounts, parentOf } from './folder-tree'
import { inOrder, inOwnOrder, searchHosts } from './search'
import type { Folder, Host, Unreadable } from './types'
import { canDiscard, canWrite } from '../account/team-store'

/** A row of the hosts page. */
export type Item = { key: string } & (
  | { kind: 'folder'; folder: Folder; count: number }
  | { kind: 'host'; host: Host }
  | { kind: 'unreadable'; reason: string; teamId?: string | null }
)

interface Records {
  hosts: readonly Host[]
  folders: ReadonlyMap<string, Folder>
  unreadable: readonly Unreadable[]
}

const hostItem = (host: Host): Item => ({ kind: 'host', key: host.id, host })

export const itemsFound = ({ hosts, folders }: Records, text: string) =>
  searchHosts(hosts, folders, text).map(hostItem)

/**
 * The rows of a folder, or of the top level: folders first. What has lost its folder is at the top level, and what
 * can't be read at its end.
 */
export function itemsIn({ hosts, folders, unreadable }: Records, folderId: string | null): Item[] {
  const isHere = (parent: string | null) => (parent && folders.has(parent) ? parent : null) === folderId
  const counts = hostCounts(folders, hosts)
  return [
    ...inOrder([...folders.values()].filter(folder => isHere(parentOf(folders, folder)?.id ?? null))).map(
      (folder): Item => ({
        kind: 'folder',
        key: folder.id,
        folder,
        count: counts.get(folder) ?? 0,
      }),
    ),
    ...inOwnOrder(hosts.filter(host => isHere(host.folderId))).map(hostItem),
    ...(folderId ? [] : unreadable).map(({ id, reason, teamId }): Item => ({
      kind: 'unreadable',
      key: id,
      reason,
      teamId,
    })),
  ]
}

export const hostsAmong = (items: readonly Item[]) =>
  items.flatMap(item => (item.kind === 'host' ? item.host : []))

/** The ids of the hosts and folders among them: what can't be read can't be moved. */
export const movableAmong = (items: readonly Item[]) =>
  items.flatMap(({ kind, key }) => (kind === 'unreadable' ? [] : key))

export const teamIdOf = (item: Item) =>
  (item.kind === 'host' ? item.host : item.kind === 'folder' ? item.folder : item).teamId

/**
 * Whether the account may change all of the items. It may not change what others share with it, nor the entries of a
 * team in which it is only a viewer.
 */
export const canChange = (items: readonly Item[]) =>
  items.every(item => (item.kind === 'unreadable' ? canDiscard : canWrite)(teamIdOf(item)))
