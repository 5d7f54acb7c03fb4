// How folders lie in each other. A teammate can nest 100,000 of them, so the whole tree is looked at once and kept.
import type { Folder } from './types'

type Folders = ReadonlyMap<string, Folder>

/** The most folders that a path has. Each row of a list asks for its path. */
const deepest = 100

const trees = new WeakMap<Folders, ReadonlyMap<Folder, Folder | undefined>>()

/**
 * Each folder with the one around it, and outer folders before those in them. A folder that has lost its parent has
 * none, and neither has one that lies in itself since two devices moved folders at once.
 */
export function parentsIn(folders: Folders): ReadonlyMap<Folder, Folder | undefined> {
  const known = trees.get(folders)
  if (known) return known
  const parents = new Map<Folder, Folder | undefined>()
  for (const start of folders.values()) {
    const way = new Set<Folder>()
    let next: Folder | undefined = start
    for (; next && !parents.has(next) && !way.has(next); next = folders.get(next.parentId ?? ''))
      way.add(next)
    let isInCircle = next !== undefined && way.has(next)
    for (const folder of [...way].reverse()) {
      parents.set(folder, isInCircle ? undefined : folders.get(folder.parentId ?? ''))
      if (folder === next) isInCircle = false
    }
  }
  trees.set(folders, parents)
  return parents
}

/** The folders from the outermost to this one. */
export function folderPath(folders: Folders, id: string | null): Folder[] {
  const parents = parentsIn(folders)
  const path: Folder[] = []
  for (let next = folders.get(id ?? ''); next && path.length < deepest; next = parents.get(next))
    path.push(next)
  return path.reverse()
}

export const parentOf = (folders: Folders, folder: Folder): Folder | undefined =>
  parentsIn(folders).get(folder)

/** Whether the folder is one of the others, or lies in one. */
export function liesInOneOf(folders: Folders, id: string | null, others: ReadonlySet<string>) {
  const parents = parentsIn(folders)
  for (let next = folders.get(id ?? ''); next; next = parents.get(next)) if (others.has(next.id)) return true
  return false
}

/** How many of the hosts lie in each folder and in those below it. Folders without hosts are left out. */
export function hostCounts(
  folders: Folders,
  hosts: readonly { folderId: string | null }[],
): Map<Folder, number> {
  const counts = new Map<Folder, number>()
  const add = (folder: Folder | undefined, count: number) =>
    folder && count > 0 && counts.set(folder, (counts.get(folder) ?? 0) + count)
  for (const { folderId } of hosts) add(folders.get(folderId ?? ''), 1)
  for (const [folder, parent] of [...parentsIn(folders)].reverse()) add(parent, counts.get(folder) ?? 0)
  return counts
}
