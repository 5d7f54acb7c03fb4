import type { ArchiveContentEntry } from '@/bridge/commands.gen'

import { joinPath } from '../sftp/paths'
import type { Entry } from './side'

/** The folder's members by name: a folder is another map, and a file is its size, where that is known. */
type Folder = Map<string, Folder | number | undefined>

const namesIn = (path: string) => path.split('/').filter(name => name !== '' && name !== '.')

/** An archive's members as folders to walk through, also folders that the archive names only in the paths of files. */
export function archiveTree(archivePath: string, members: readonly ArchiveContentEntry[]) {
  const top: Folder = new Map()
  for (const { path, isDir, size } of members) {
    const names = namesIn(path)
    const file = isDir ? undefined : names.pop()
    let folder = top
    for (const name of names) {
      const inner = folder.get(name)
      if (inner instanceof Map) folder = inner
      else folder.set(name, (folder = new Map()))
    }
    if (file !== undefined && !(folder.get(file) instanceof Map)) folder.set(file, size)
  }

  /** In the order of names, as a folder's listing comes. */
  return function list(wanted: string): { path: string; entries: Entry[] } {
    const names = namesIn(wanted.slice(archivePath.length))
    const folder = names.reduce<Folder | number | undefined>(
      (above, name) => (above instanceof Map ? above.get(name) : undefined),
      top,
    )
    if (!(folder instanceof Map)) throw new Error('The archive has no such folder.')
    const path = names.reduce(joinPath, archivePath)
    const entries = [...folder]
      .map(([name, inner]) => ({ name, inner, key: name.toLowerCase() }))
      .sort((a, b) => (a.key === b.key ? 0 : a.key < b.key ? -1 : 1))
      .map(({ name, inner }) => ({
        name,
        path: `${path}/${name}`,
        isDir: inner instanceof Map,
        size: inner instanceof Map ? undefined : inner,
        isHidden: name.startsWith('.'),
      }))
    return { path, entries }
  }
}
