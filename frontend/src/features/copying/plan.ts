// What copying or moving entries to another vault will do, worked out from what the window knows. It changes nothing.
import { isShared } from '../account/team-store'
import { longestRoute } from '../hosts/machine'
import type { Folder } from '../hosts/types'
import { recordTables, type RecordTable } from '../records/kinds'
import { hostTable } from '../hosts/store'
import { Along, type Adaptation } from './along'
import { readKnown, type Known } from './known'
import { freeToGo } from './needs'
import { Present } from './present'
import { idOf, isEntry, nameOf, tableOf, vaultOf, type Stored } from './records'
import { remarksOn } from './remarks'
import { whyNotAddTo, whyNotTakeFrom, type Vault } from './rights'
import { emptied, foldersBelow, placeFolders } from './tree'

export interface Wish {
  /** Of hosts, folders, keys and identities alike. */
  ids: readonly string[]
  isMove: boolean
  to: Vault
  /** The folder there. */
  folderId: string | null
  /** With passwords, keys and identities. Without them everybody is asked when connecting. */
  withSignIn: boolean
}

export interface PlannedEntry {
  table: RecordTable
  id: string
  /** The same id for one that moves. */
  newId: string
  name: string
  /** Nobody chose it: a chosen entry needs it there. */
  comesAlong: boolean
  /** Missing for a folder, which is made anew. */
  adaptation?: Adaptation
}

export interface Plan {
  wish: Wish
  /** Why none of it may happen. */
  refusal?: string
  /** Keys, identities, folders with the outer ones first, then hosts, each after its jump hosts. */
  entries: readonly PlannedEntry[]
  /** The ids that the entries will have there, also of those that are there already. */
  newIds: ReadonlyMap<string, string>
  /** The folders that a move leaves empty. */
  emptied: readonly string[]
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
  if (refusal) return { wish, refusal, entries: [], newIds: new Map(), emptied: [], remarks: [] }

  const present = new Present(known, to)
  const along = new Along(wish, known, present)
  const going: Stored[] = []
  for (const record of chosen) {
    const id = await present.like(record)
    if (id) along.newIds.set(idOf(record), id)
    else going.push(record)
  }
  const moving = isMove ? freeToGo(going.map(idOf), to, known) : new Set<string>()
  for (const record of going) along.add(record, moving.has(idOf(record)) ? idOf(record) : crypto.randomUUID())
  await along.addNeeds()

  const isChosen = new Set(going)
  const planned = inOrder(along.going.keys(), known).map((record): PlannedEntry => ({
    table: tableOf(record),
    id: idOf(record),
    newId: along.newIds.get(idOf(record))!,
    name: nameOf(record),
    comesAlong: !isChosen.has(record),
    adaptation: along.going.get(record)!,
  }))
  const firstHost = planned.findIndex(({ table }) => table === hostTable)
  const places = placeFolders(folders, wish, known)
  const unreadableIn = folders.filter(({ id }) => known.unreadableIn.has(id))
  const stayingIn = [...known.hosts.values()].flatMap(host => (moving.has(host.id) ? [] : host.folderId))
  const didMove = (record: Stored) => moving.has(idOf(record))
  return {
    wish,
    entries: planned.toSpliced(firstHost < 0 ? planned.length : firstHost, 0, ...places.lacking),
    newIds: new Map([...along.newIds, ...places.newIds]),
    emptied: isMove ? emptied(folders, [...stayingIn, ...known.unreadableIn], known) : [],
    remarks: remarksOn(wish, known, {
      there: [...along.going.keys()],
      moving: going.filter(didMove),
      stillNeeded: isMove ? going.filter(record => !didMove(record)) : [],
      present: chosen.filter(record => !isChosen.has(record)),
      sharedByOthers: all.filter(({ teamId }) => isShared(teamId)),
      withoutRoute: [...along.withoutRoute],
      withoutSignIn: [...along.withoutSignIn],
      unreadableIn: unreadableIn.map(({ name }) => name),
    }),
  }
}

function chosenBy({ ids }: Wish, folders: readonly Folder[], { hosts, entries }: Known): Stored[] {
  const wanted = new Set(ids)
  const within = new Set(folders.map(({ id }) => id))
  return [
    ...ids.flatMap(id => entries.get(id) ?? []),
    ...[...hosts.values()].filter(({ id, folderId }) => wanted.has(id) || within.has(folderId ?? '')),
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

/** A colleague gets them in this order, and can't use a host before its key and its jump hosts. */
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
