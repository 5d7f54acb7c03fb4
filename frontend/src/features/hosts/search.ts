import { shownText } from '@/ui/shown-text'
import { byName } from '@/ui/words'

import { addressText } from './address'
import type { Folder, Host } from './types'

export const inOrder = <T extends { name: string; sortOrder: number }>(items: readonly T[]) =>
  items.toSorted((a, b) => a.sortOrder - b.sortOrder || byName(a.name, b.name))

/** The most folders that a path has. A teammate can nest thousands, and each row of a list asks for its path. */
const deepest = 100

/**
 * The folders from the outermost to this one. The outermost may have a parent that is missing, or lie in itself since
 * two devices moved folders at once.
 */
export function folderPath(folders: ReadonlyMap<string, Folder>, id: string | null): Folder[] {
  const passed = new Set<Folder>()
  let next = folders.get(id ?? '')
  for (; next && !passed.has(next) && passed.size < deepest; next = folders.get(next.parentId ?? ''))
    passed.add(next)
  const path = [...passed]
  return (next && passed.has(next) ? path.slice(0, path.indexOf(next) + 1) : path).reverse()
}

export const parentOf = (folders: ReadonlyMap<string, Folder>, { id }: Folder): Folder | undefined =>
  folderPath(folders, id).at(-2)

/** True for the folder itself and everything in it. */
export const liesIn = (folders: ReadonlyMap<string, Folder>, id: string | null, outer: string) =>
  folderPath(folders, id).some(folder => folder.id === outer)

/** All folders by their whole paths, each below its parent. */
export function folderChoices(folders: ReadonlyMap<string, Folder>) {
  // A name can have a million characters, and stands in the path of each folder below.
  const names = new Map([...folders.values()].map(folder => [folder, shownText(folder.name, 100)]))
  return [...folders.keys()]
    .map(id => ({
      value: id,
      label: shownText(
        folderPath(folders, id)
          .map(folder => names.get(folder))
          .join(' / '),
      ),
    }))
    .toSorted((a, b) => byName(a.label, b.label))
}

export const wordsOf = (text: string) => text.toLowerCase().split(/\s+/).filter(Boolean)

const sorted = new WeakMap<readonly Host[], Host[]>()

/** Sorts each list only once: comparing names is most of a search's work, and every key searches the list again. */
function byNames(hosts: readonly Host[]): Host[] {
  const known = sorted.get(hosts) ?? hosts.toSorted((a, b) => byName(a.name, b.name))
  sorted.set(hosts, known)
  return known
}

/** Hosts in which every word occurs, the best first: names before addresses, beginnings before the middle. */
export function searchHosts(
  hosts: readonly Host[],
  folders: ReadonlyMap<string, Folder>,
  text: string,
): Host[] {
  const words = wordsOf(text)
  if (words.length === 0) return inOrder(hosts)
  const rated = byNames(hosts).flatMap(host => {
    const name = host.name.toLowerCase()
    const others = [
      addressText(host),
      ...(host.tags ?? []),
      ...folderPath(folders, host.folderId).map(folder => folder.name),
    ]
      .join(' ')
      .toLowerCase()
    let rating = 0
    for (const word of words) {
      const at = name.indexOf(word)
      if (at < 0 && !others.includes(word)) return []
      rating += name === word ? 4 : at === 0 ? 3 : at > 0 ? 2 : others.startsWith(word) ? 1 : 0
    }
    return [{ host, rating }]
  })
  return rated
    .toSorted((a, b) => b.rating - a.rating || (b.host.lastUsedAt ?? 0) - (a.host.lastUsedAt ?? 0))
    .map(({ host }) => host)
}
