import { beyondLatin, shownText } from './shown-text'

export const counted = (count: number, one: string, many = `${one}s`) =>
  `${count} ${count === 1 ? one : many}`

const together = new Intl.ListFormat('en-GB')

/**
 * How many characters all names of a list get together. A text is cut after 1000 characters when it is shown, and a
 * long name must not push the other names out, nor the words around them.
 */
const room = 800

/** "a, b and c"; of many the first few. */
export function listed(names: readonly string[], most = 6): string {
  const shown = names.length > most ? [...names.slice(0, most - 1), `${names.length - most + 1} more`] : names
  return together.format(shown.map(name => shownText(name, Math.floor(room / shown.length))))
}

const { compare } = new Intl.Collator(undefined, { numeric: true, sensitivity: 'base' })

const manyMarks = /(\p{M}{4})\p{M}+/gu

/**
 * What of a name counts in the order: only its start, and few of the marks on each letter. A teammate can write a name
 * of a million characters, and in some scripts a letter with its marks takes a thousand times as long to compare as an
 * "a". A list of such names would hold up the window.
 */
function orderKey(name: string): string {
  const start = name.slice(0, 1000)
  return beyondLatin.test(start) ? start.replace(manyMarks, '$1').slice(0, 100) : start.slice(0, 255)
}

export const byName = (a: string, b: string) => compare(orderKey(a), orderKey(b))

/** As `byName` orders them, but quicker. */
export const sortedByName = <T>(items: readonly T[], nameOf: (item: T) => string): T[] =>
  items
    .map(item => ({ item, key: orderKey(nameOf(item)) }))
    .sort((a, b) => compare(a.key, b.key))
    .map(({ item }) => item)
