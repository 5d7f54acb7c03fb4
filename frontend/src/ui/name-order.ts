// Sorting 100,000 names holds up the window. So records are kept in the order of their names, and a list that is made
// of them need not be sorted again.
import { byName, sortedByName } from './words'

/** The lists that `joinedByName` has made. */
const joinedLists = new WeakSet<readonly unknown[]>()

/** Gives back a list that has the order already. */
export function inNameOrder<T>(items: readonly T[], nameOf: (item: T) => string): readonly T[] {
  if (joinedLists.has(items)) return items
  const isSorted = items.every((item, i) => i === 0 || byName(nameOf(items[i - 1]!), nameOf(item)) <= 0)
  return isSorted ? items : sortedByName(items, nameOf)
}

/**
 * Both lists as one, in the order of the names that both have already. Where a few items come to many, it looks at few
 * names. Of items with the same name those of the first list come first.
 */
export function joinedByName<T>(
  items: readonly T[],
  more: readonly T[],
  nameOf: (item: T) => string,
): readonly T[] {
  const [many, few, last] = items.length < more.length ? [more, items, -1] : [items, more, 0]
  const joined: T[] = []
  let next = 0
  for (const item of few) {
    const goesBefore = (i: number) => i < many.length && byName(nameOf(many[i]!), nameOf(item)) <= last
    let end = next
    let step = 1
    // Looks ahead in ever longer steps, and then back in shorter ones.
    for (; goesBefore(end + step - 1); step *= 2) end += step
    while (step > 1) if (goesBefore(end + (step /= 2) - 1)) end += step
    while (next < end) joined.push(many[next++]!)
    joined.push(item)
  }
  while (next < many.length) joined.push(many[next++]!)
  joinedLists.add(joined)
  return joined
}
