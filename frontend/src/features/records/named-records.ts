import { inNameOrder, joinedByName } from '@/ui/name-order'

type Pair<T> = readonly [id: string, record: T]
type Found<T> = readonly Pair<T>[] | NamedRecords<T>

/**
 * Records by their ids, in the order of their names. To put 100,000 records into a new Map would hold up the window at
 * each change. So the index stays as it is, and what has changed since lies beside it.
 */
export class NamedRecords<T> implements ReadonlyMap<string, T> {
  constructor(
    /** In the order of the names. */
    readonly pairs: readonly Pair<T>[],
    readonly index: ReadonlyMap<string, T> = new Map(pairs),
    /** Undefined for a record that has gone. */
    readonly since: ReadonlyMap<string, T | undefined> = new Map(),
  ) {}

  get size() {
    return this.pairs.length
  }
  get(id: string): T | undefined {
    return this.since.has(id) ? this.since.get(id) : this.index.get(id)
  }
  has(id: string) {
    return this.get(id) !== undefined
  }
  forEach(look: (record: T, id: string, records: ReadonlyMap<string, T>) => void) {
    for (const [id, record] of this.pairs) look(record, id, this)
  }
  entries() {
    return this.pairs.values() as MapIterator<[string, T]>
  }
  keys() {
    return this.pairs.values().map(([id]) => id)
  }
  values() {
    return this.pairs.values().map(([, record]) => record)
  }
  [Symbol.iterator]() {
    return this.entries()
  }
}

/** The pairs are in the order of the names. Many changes beside an index would make each further one slower. */
const indexed = <T>(
  pairs: readonly Pair<T>[],
  index: ReadonlyMap<string, T>,
  since: ReadonlyMap<string, T | undefined>,
) => (since.size * 10 > pairs.length ? new NamedRecords(pairs) : new NamedRecords(pairs, index, since))

/** Records that are in the order of their names already. */
const named = <T>(records: ReadonlyMap<string, T>) =>
  records instanceof NamedRecords ? (records as NamedRecords<T>) : new NamedRecords([...records], records)

/** The records without those of these ids, and with the ones that were found in their place. */
export function replaced<T>(
  records: ReadonlyMap<string, T>,
  ids: readonly string[],
  found: Found<T>,
  nameOf: (record: NoInfer<T>) => string,
): NamedRecords<T> {
  const nameOfPair = ([, record]: Pair<T>) => nameOf(record)
  const former = named(records)
  const added = found instanceof NamedRecords ? found : new NamedRecords(inNameOrder(found, nameOfPair))
  const gone = new Set(ids.filter(id => former.has(id)))
  const fewer = former.size < added.size ? former : added
  for (const [id] of fewer.pairs) if (former.has(id) && added.has(id)) gone.add(id)
  const staying = gone.size > 0 ? former.pairs.filter(([id]) => !gone.has(id)) : former.pairs

  const [most, few] = staying.length < added.size ? [added, staying] : [former, added.pairs]
  const since = new Map(most.since)
  if (most === former) for (const id of gone) since.set(id, undefined)
  for (const [id, record] of few) since.set(id, record)
  return indexed(joinedByName(staying, added.pairs, nameOfPair), most.index, since)
}

/** The records with a change in those of these ids. All keep their places. */
export function changed<T>(
  records: ReadonlyMap<string, T>,
  ids: readonly string[],
  changeOf: (record: NoInfer<T>) => Partial<NoInfer<T>>,
): NamedRecords<T> {
  const { pairs, index, since } = named(records)
  const wanted = new Set(ids)
  const next = new Map(since)
  const changedPairs = pairs.map((pair): Pair<T> => {
    const [id, record] = pair
    if (!wanted.has(id)) return pair
    const changed = { ...record, ...changeOf(record) }
    next.set(id, changed)
    return [id, changed]
  })
  return indexed(changedPairs, index, next)
}
