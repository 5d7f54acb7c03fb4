// What copying or moving entries to another vault will do, worked out from what the window knows. It changes nothing.
import { isShared } from '../account/team-store'
import { longestRoute } from '../hosts/machine'
import type { Folder } from '../hosts/types'
import { recordTables, type RecordTable } from '../records/kinds'
import { CopySet, type Adaptation } from './copy-set'
import { readKnown, type Known } from './known'
import { freeToGo, loginsOf } from './dependencies'
import { Existing } from './existing'
import { idOf, isEntry, nameOf, tableOf, vaultOf, type Stored } from './stored'
import { remarksOn } from './remarks'
import { whyNotAddTo, whyNotTakeFrom, type Vault } from './rights'
import { emptied, foldersBelow, placeFolders } from './tree'
import { countOf, readersOf } from './words'

export interface Wish {
  /** Of hosts, folders, keys and identities alike. */
  ids: readonly string[]
  isMove: boolean
  to: Vault
  /** The folder in the other vault into which the entries go, or null for its top level. */
  folderId: string | null
  /** With passwords, keys and identities. Without them everybody is asked when connecting. */
  withSignIn: boolean
}

export interface PlannedEntry {
  table: RecordTable
  id: string
  /** The id in the other vault. An entry that moves keeps its id. */
  newId: string
  name: string
  /** Nobody chose it: a chosen entry needs it there. */
  comesAlong: boolean
  /** Missing for a folder, which is made anew. */
  adaptation?: Adaptation
}

export interface Plan {
  wish: Wish
  /** Why nothing may be copied or moved. */
  refusal?: string
  /** Folders with the outer ones first, keys, identities, then hosts, each after its jump hosts. */
  entries: readonly PlannedEntry[]
  /** By the ids of entries here: their ids in the other vault, also of entries that it has already. */
  newIds: ReadonlyMap<string, string>
  /**
   * What a move deletes: folders that it leaves empty, and keys and identities of a team that nothing there needs any
   * more, and that the other vault has already.
   */
  spare: readonly Pick<PlannedEntry, 'table' | 'id'>[]
  /** A sentence that says who will be able to read the entries. */
  readers: string
  /** Whole sentences for the person, the weightiest first: what stays, what is there already, who loses access. */
  remarks: readonly string[]
}

export const planCopy = async (wish: Wish): Promise<Plan> => planFrom(wish, await readKnown())

export async function planFrom(wish: Wish, known: Known): Promise<Plan> {
  const { to, isMove } = wish
  const folders = foldersBelow(wish.ids, known)
  const all = chosenBy(wish, folders, known)
  const chosen = all.filter(({ teamId }) => !isShared(teamId))
  const refusal = refusalOf(wish, [...folders, ...(chosen.length > 0 ? chosen : all)], known)
  if (refusal) return { wish, refusal, entries: [], newIds: new Map(), spare: [], readers: '', remarks: [] }

  const selection = await select(wish, chosen, known)
  const { copies, moving, spare } = selection
  const isChosen = new Set(chosen)
  const places = placeFolders(folders, wish, known)
  const stayingIn = [...known.hosts.values()].flatMap(host => (moving.has(host.id) ? [] : host.folderId))
  const entries = [
    ...places.lacking,
    ...inOrder(copies.going.keys(), known).map(record => ({
      table: tableOf(record),
      id: idOf(record),
      newId: copies.newIds.get(idOf(record))!,
      name: nameOf(record),
      comesAlong: !isChosen.has(record),
      adaptation: copies.going.get(record)!,
    })),
  ]
  return {
    wish,
    entries,
    newIds: new Map([...copies.newIds, ...places.newIds]),
    spare: [
      ...(isMove ? emptied(folders, [...stayingIn, ...known.unreadableIn], known) : []),
      ...spare.map(login => ({ table: tableOf(login), id: login.entryId })),
    ],
    readers: readersOf(to, countOf(entries) === 1),
    remarks: remarksOn(wish, known, {
      ...selection,
      sharedByOthers: all.filter(({ teamId }) => isShared(teamId)),
      unreadableIn: folders.flatMap(({ id, name }) => (known.unreadableIn.has(id) ? name : [])),
    }),
  }
}

/** Decides for each record whether it goes, and under which id. */
async function select(wish: Wish, chosen: readonly Stored[], known: Known) {
  const { to, isMove, withSignIn } = wish
  const existing = new Existing(known, to)
  const same = new Map<Stored, Stored>()
  for (const record of chosen) {
    const found = await existing.like(record, true)
    if (found) same.set(record, found)
  }
  const going = chosen.filter(record => !same.has(record))
  // A team's hosts take along what they sign in with: it would stay readable to the team, though no host there needs it.
  const logins = isMove && withSignIn ? loginsOf(going, known) : []
  const moving = isMove ? freeToGo([...going, ...logins].map(idOf), to, known) : new Set<string>()
  const copies = new CopySet(wish, known, existing, moving)
  for (const record of going) copies.add(record)
  for (const [record, found] of same) copies.addPresent(record, found)
  await copies.addDependencies()

  const doesGo = (record: Stored) => copies.going.has(record)
  const doesMove = (record: Stored) => doesGo(record) && moving.has(idOf(record))
  const unneeded = freeToGo([...moving], undefined, known)
  const spare = logins.filter(
    login => !doesGo(login) && unneeded.has(login.entryId) && copies.newIds.has(login.entryId),
  )
  return {
    copies,
    moving,
    spare,
    leaving: [...[...copies.going.keys()].filter(doesMove), ...spare],
    stillNeeded: isMove ? going.filter(record => !doesMove(record)) : [],
    left: logins.filter(login => !doesMove(login) && !spare.includes(login) && !going.includes(login)),
    present: [...same.keys()].filter(record => !doesGo(record)),
    completed: [...same.keys()].filter(doesGo),
  }
}

function chosenBy({ ids }: Wish, folders: readonly Folder[], { hosts, entries }: Known): Stored[] {
  const wanted = new Set(ids)
  // A host lies in a folder only if both are in one vault: a teammate's host may name a folder of another vault.
  const within = new Map(folders.map(folder => [folder.id, vaultOf(folder)]))
  return [
    ...ids.flatMap(id => entries.get(id) ?? []),
    ...[...hosts.values()].filter(
      host => wanted.has(host.id) || within.get(host.folderId ?? '') === vaultOf(host),
    ),
  ]
}

function refusalOf(
  { to, folderId, isMove }: Wish,
  chosen: readonly (Stored | Folder)[],
  { folders, openTeams }: Known,
): string | undefined {
  if (chosen.length === 0) return 'These entries are no longer there.'
  const vaults = [...new Set(chosen.map(vaultOf))]
  const refusals = [
    ...vaults.map(vault => whyNotTakeFrom(vault, isMove, openTeams)),
    whyNotAddTo(to, openTeams),
  ]
  const folder = folders.get(folderId ?? '')
  const isFolderGone = folderId !== null && (!folder || vaultOf(folder) !== to)
  return refusals.find(Boolean) ?? (isFolderGone ? 'The folder is no longer there.' : undefined)
}

/** The devices of teammates get the records in this order, and can't use a host before its key and its jump hosts. */
function inOrder(records: Iterable<Stored>, { hosts }: Known): Stored[] {
  const ordered = new Set<Stored>()
  const all = new Set(records)
  const take = (record: Stored, depth = 0) => {
    if (!all.delete(record)) return
    if (!isEntry(record) && depth < longestRoute)
      for (const jumpHost of (record.jumpHostIds ?? []).flatMap(id => hosts.get(id) ?? []))
        take(jumpHost, depth + 1)
    ordered.add(record)
  }
  for (const table of recordTables) for (const record of all) if (tableOf(record) === table) take(record)
  return [...ordered]
}
