// What the stores of hosts, keys, identities and fingerprints do alike with the rows of their records.
import { AccountChangedError, errorText } from '@/bridge'

import { replaced, without } from './changes'
import { eachOf, sameAccount } from './records'
import { originOf, type Origin } from './shared'

/** A record that can't be opened, and why. */
export interface Unopened extends Origin {
  id: string
  reason: string
}

interface Opened<T, Named extends Unopened> {
  opened: [string, T][]
  unreadable: Named[]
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
  found: Opened<T, Named>,
): [Map<string, T>, Named[]] {
  const replacedIds = [...ids, ...found.unreadable.map(({ id }) => id)]
  return [
    replaced(records, replacedIds, found.opened),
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
