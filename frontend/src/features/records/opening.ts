// What the stores of hosts, keys, identities and fingerprints do alike with the rows of their records.
import { AccountChangedError, errorText } from '@/bridge'
import { inNameOrder, joinedByName } from '@/ui/name-order'

import { without } from './changes'
import type { RecordTable } from './kinds'
import { NamedRecords, replaced } from './named-records'
import { piecesOf } from './pieces'
import { eachOf, sameAccount } from './records'
import { listShared, originOf, type Origin, type SharedRow } from './shared'

/** A record that can't be opened, and why. */
export interface Unopened extends Origin {
  id: string
  reason: string
}

export interface Opened<T, Named extends Unopened = Unopened> {
  opened: readonly [string, T][]
  unreadable: Named[]
}

interface AllOpened<T, Named extends Unopened> {
  opened: NamedRecords<T>
  unreadable: Named[]
}

/** How a store opens the rows of its records. */
interface Opening<T, Kind extends object> {
  table: RecordTable
  /** Tells the records that can't be opened from those of other kinds in the same store. */
  kind: Kind
  nameOf: (record: T) => string
  /** Opens the account's own rows with these ids, a few hundred at most. */
  open: (ids: string[]) => Promise<Opened<T, Unopened & Kind>>
  openShared?: (rows: SharedRow[]) => Promise<Opened<T, Unopened & Kind>>
}

/** Opens the rows with these ids, or all, piece by piece. */
export async function openRows<T, Kind extends object>(
  { table, kind, nameOf, open, openShared }: Opening<T, Kind>,
  ids?: readonly string[],
): Promise<AllOpened<T, Unopened & Kind>> {
  const { pieces, tooLarge } = await piecesOf(table, ids)
  let opened: readonly [string, T][] = []
  const index = new Map<string, T>()
  const unreadable = tooLarge.map(row => ({
    ...{ id: row.id, reason: 'It is too large to be opened.', ...originOf(row) },
    ...kind,
  }))
  const nameOfPair = ([, record]: [string, T]) => nameOf(record)
  const take = (found: Opened<T, Unopened & Kind>) => {
    opened = joinedByName(opened, inNameOrder(found.opened, nameOfPair), nameOfPair)
    for (const [id, record] of found.opened) index.set(id, record)
    for (const one of found.unreadable) unreadable.push(one)
  }
  await eachOf(pieces, 2, async piece => take(await open(piece)))
  if (openShared) {
    const wanted = ids && new Set(ids)
    const shared = (await listShared(table)).filter(({ id }) => wanted?.has(id) ?? true)
    if (shared.length > 0) take(await openShared(shared))
  }
  // A row that another window writes anew meanwhile can come twice.
  const isEachOne = index.size === opened.length
  return {
    opened: isEachOne ? new NamedRecords(opened, index) : new NamedRecords([...new Map(opened)]),
    unreadable,
  }
}

/** Opens each row by itself: one that can't be opened costs only itself, and is listed with its reason and `kind`. */
export async function openEach<Row extends { id: string; teamId?: string | null }, T, Kind extends object>(
  kind: Kind,
  rows: readonly Row[],
  open: (row: Row) => Promise<T>,
): Promise<Opened<T, Unopened & Kind>> {
  const opened: [string, T][] = []
  const unreadable: (Unopened & Kind)[] = []
  await eachOf(rows, 8, async row => {
    try {
      opened.push([row.id, await open(row)])
    } catch (failure) {
      unreadable.push({ id: row.id, reason: errorText(failure), ...originOf(row), ...kind })
    }
  })
  return { opened, unreadable }
}

/** A store's records and its unreadable ones, after the rows of these ids were opened again or had gone. */
export function merged<T, Named extends Unopened>(
  records: ReadonlyMap<string, T>,
  unreadable: readonly Named[],
  ids: readonly string[],
  found: AllOpened<T, Named>,
  nameOf: (record: NoInfer<T>) => string,
): [NamedRecords<T>, Named[]] {
  const replacedIds = [...ids, ...found.unreadable.map(({ id }) => id)]
  return [
    replaced(records, replacedIds, found.opened, nameOf),
    [...without(unreadable, replacedIds), ...found.unreadable],
  ]
}

/** Fills a store from the account's rows. `nothing` is the store's state before that, and after a failure. */
export async function fillStore<State extends { status: string; error: string }>(
  set: (state: Partial<State>) => void,
  nothing: State,
  what: string,
  read: (userId: string) => Promise<Partial<State>>,
): Promise<void> {
  try {
    set({ ...(await sameAccount(what, read)), status: 'ready', error: '' } as Partial<State>)
  } catch (failure) {
    // Another account's records are being read by now.
    if (failure instanceof AccountChangedError) return
    set({ ...nothing, status: 'failed', error: errorText(failure) })
  }
}
