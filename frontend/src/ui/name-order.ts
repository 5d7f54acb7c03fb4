// Sorting 100,000 names holds up the window. So records are kept in the order of their names, and a list that is made
// of them need not be sorted again.
import { byName } from './words'

/** The lists that `joinedByName` has made. */
const joinedLists = new WeakSet<readonly unknown[]>()

/** Gives back a list that has the order already. */
export function inNameOrder<T>(items: readonly T[], nameOf: (item: T) => string): readonly T[] {
  if (joinedLists.has(items)) return items
  const isSorted = items.every((item, i) => i === 0 || byName(nameOf(items[i - 1]!), nameOf(item)) <= 0)
  return isSorted ? items : items.toSorted((a, b) => byName(nameOf(a), nameOf(b)))
}

/** Both lists as one, in the order of the names that both have already. For a few more items it looks at few names. */
export function joinedByName<T>(
  items: readonly T[],
  more: readonly T[],
  nameOf: (item: T) => string,
): readonly T[] {
  const joined: T[] = []
  let next = 0
  for (const item of more) {
    const goesBefore = (i: number) => i < items.length && byName(nameOf(items[i]!), nameOf(item)) <= 0
    let end = next
    let step = 1
    // Looks ahead in ever longer steps, and then back in shorter ones.
    for (; goesBefore(end + step - 1); step *= 2) end += step
    while (step > 1) if (goesBefore(end + (step /= 2) - 1)) end += step
    while (next < end) joined.push(items[next++]!)
    joined.push(item)
  }
  while (next < items.length) joined.push(items[next++]!)
  joinedLists.add(joined)
  return joined
}
