// Folders don't change vaults: the other vault gets new ones, unless it has one of the same name in that place.
import { ownOf } from '../account/team-store'
import { folderPath, parentOf } from '../hosts/folder-tree'
import { folderTable } from '../hosts/store'
import type { Folder } from '../hosts/types'
import type { Known } from './known'
import type { PlannedEntry, Wish } from './plan'

/** The folders among these ids and all that lie in them, the outer ones first. */
export function foldersBelow(ids: readonly string[], { folders }: Known): Folder[] {
  const inner = new Map<string | null, Folder[]>()
  for (const folder of folders.values()) {
    if (!inner.has(folder.parentId)) inner.set(folder.parentId, [])
    inner.get(folder.parentId)!.push(folder)
  }
  const found = new Set(ids.flatMap(id => folders.get(id) ?? []))
  for (const { id } of found) for (const folder of inner.get(id) ?? []) found.add(folder)
  const depths = new Map([...found].map(folder => [folder, folderPath(folders, folder.id).length]))
  return [...found].sort((a, b) => depths.get(a)! - depths.get(b)!)
}

/** Gives the folders that the vault lacks, and the ids that all of them have there. */
export function placeFolders(chosen: readonly Folder[], { to, folderId }: Wish, { folders }: Known) {
  const placeOf = (parentId: string | null | undefined, name: string) =>
    JSON.stringify([parentId ?? null, name])
  const present = new Map<string, string>()
  for (const folder of ownOf(folders.values(), to))
    present.set(placeOf(parentOf(folders, folder)?.id, folder.name), folder.id)
  const newIds = new Map<string, string>()
  const lacking: PlannedEntry[] = []
  for (const folder of chosen) {
    const place = placeOf(newIds.get(folder.parentId ?? '') ?? folderId, folder.name)
    if (!present.has(place)) {
      const newId = crypto.randomUUID()
      present.set(place, newId)
      lacking.push({ table: folderTable, id: folder.id, newId, name: folder.name, comesAlong: false })
    }
    newIds.set(folder.id, present.get(place)!)
  }
  return { lacking, newIds }
}

/** The chosen folders in which nothing stays; `inUse` are the folders of everything that stays. */
export function emptied(
  chosen: readonly Folder[],
  inUse: Iterable<string | null>,
  { folders }: Known,
): Pick<PlannedEntry, 'table' | 'id'>[] {
  const kept = new Set([...new Set(inUse)].flatMap(id => folderPath(folders, id)))
  return chosen.filter(folder => !kept.has(folder)).map(({ id }) => ({ table: folderTable, id }))
}
