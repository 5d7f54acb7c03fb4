import { inNameOrder } from '@/ui/name-order'
import { shownText } from '@/ui/shown-text'
import { byName, counted } from '@/ui/words'

import { addressText, parseAddress } from './address'
import { folderPath } from './folder-tree'
import type { Folder, Host } from './types'

/** Items that are in the order of their names, as the store keeps hosts, in the order that people gave them. */
export const inOwnOrder = <T extends { sortOrder: number }>(items: readonly T[]) =>
  items.every(({ sortOrder }) => sortOrder === items[0]!.sortOrder)
    ? items
    : items.toSorted((a, b) => a.sortOrder - b.sortOrder)

export const inOrder = <T extends { name: string; sortOrder: number }>(items: readonly T[]) =>
  inOwnOrder(inNameOrder(items, ({ name }) => name))

/** More than somebody looks through in a list. */
const mostChoices = 1000

interface FolderChoice {
  value: string
  label: string
  disabled?: boolean
}

/**
 * The folders by their whole paths, each below its parent. Of very many it gives the first ones with the one that is
 * chosen, and then says that there are more.
 */
export function folderChoices(
  folders: ReadonlyMap<string, Folder>,
  chosen: string | null = null,
): FolderChoice[] {
  const first = [...folders.values()].slice(0, mostChoices)
  const listed = new Set([...first, folders.get(chosen ?? '') ?? first[0]!].filter(Boolean))
  const choices = [...listed].map(({ id }) => ({
    value: id,
    // A name can have a million characters, and stands in the path of each folder below.
    label: shownText(
      folderPath(folders, id)
        .map(({ name }) => shownText(name, 100))
        .join(' / '),
    ),
  }))
  const more = folders.size - listed.size
  return [
    ...choices.toSorted((a, b) => byName(a.label, b.label)),
    ...(more > 0
      ? [{ value: 'more', label: `${counted(more, 'more folder')} not listed`, disabled: true }]
      : []),
  ]
}

export const wordsOf = (text: string) => text.toLowerCase().split(/\s+/).filter(Boolean)

const lowered = new WeakMap<Host, { name: string; address: string; username: string; others: string }>()

/**
 * What a search looks at. It is kept, since each key that is typed searches all hosts again. To prepare 100,000 hosts
 * only then would hold up the first key, so each is prepared when it is opened.
 */
export function textsOf(host: Host) {
  const known = lowered.get(host)
  if (known) return known
  const others = [addressText(host), ...(host.tags ?? [])].join(' ')
  const texts = {
    name: host.name.toLowerCase(),
    address: host.host.toLowerCase(),
    username: host.username.toLowerCase(),
    others: others.toLowerCase(),
  }
  lowered.set(host, texts)
  return texts
}

/** Gives the names of all folders around a host, and puts them together once for each folder. */
function folderNames(folders: ReadonlyMap<string, Folder>) {
  const known = new Map<string | null, string>([[null, '']])
  return (id: string | null) => {
    if (!known.has(id)) {
      const names = folderPath(folders, id).map(({ name }) => name.slice(0, 1000))
      known.set(id, names.join(' ').toLowerCase())
    }
    return known.get(id)!
  }
}

/**
 * Hosts in which every word occurs, the best first: names before addresses, beginnings before the middle. An address that
 * was typed to its end, perhaps with its user or port, counts as much as such a name: Enter must not open another machine.
 * The hosts are in the order of their names, as the store keeps them.
 */
export function searchHosts(
  hosts: readonly Host[],
  folders: ReadonlyMap<string, Folder>,
  text: string,
): readonly Host[] {
  const words = wordsOf(text)
  if (words.length === 0) return inOwnOrder(hosts)
  const namesAround = folderNames(folders)
  const typed = words.map(word => ({ word, wanted: parseAddress(word) }))
  const ratingOf = (host: Host) => {
    const { name, address, username, others } = textsOf(host)
    let rating = 0
    for (const { word, wanted } of typed) {
      const at = name.indexOf(word)
      const isWhole =
        name === word ||
        (address === wanted.host &&
          (wanted.port ?? host.port) === host.port &&
          (wanted.username ?? username) === username)
      const isIn = isWhole || at >= 0 || others.includes(word) || namesAround(host.folderId).includes(word)
      if (!isIn) return undefined
      rating += isWhole ? 4 : at === 0 ? 3 : at > 0 ? 2 : others.startsWith(word) ? 1 : 0
    }
    return rating
  }
  const byRating: Host[][] = []
  for (const host of hosts) {
    const rating = ratingOf(host)
    if (rating !== undefined) (byRating[rating] ??= []).push(host)
  }
  const inNames = byRating.splice(2 * words.length)
  return [...knownFirst(lastUsedFirst(inNames)), ...lastUsedFirst(byRating)]
}

const lastUsedFirst = (byRating: Host[][]) =>
  byRating.reverse().flatMap(found => found.toSorted((a, b) => (b.lastUsedAt ?? 0) - (a.lastUsedAt ?? 0)))

/**
 * Others can add a host with just the name that somebody types every day for one of theirs. As long as it was never
 * opened, it stands behind all that were, so that Enter goes on opening the usual one.
 */
function knownFirst(hosts: readonly Host[]): readonly Host[] {
  const end = hosts.findLastIndex(({ lastUsedAt }) => lastUsedAt) + 1
  // When a host was used that a single person shares is known only until velith ends.
  const isNew = ({ teamId, share, lastUsedAt }: Host) => Boolean(teamId) && !share && !lastUsedAt
  const before = hosts.slice(0, end)
  return [...before.filter(host => !isNew(host)), ...before.filter(isNew), ...hosts.slice(end)]
}
