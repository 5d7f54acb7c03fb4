import { sortedByName } from '@/ui/words'

import type { Entry } from './side'

export type Column = 'name' | 'size' | 'modified' | 'permissions'

export interface View {
  column: Column
  isDescending: boolean
  filter: string
  showsHidden: boolean
  /** Names that somebody has given here. None of them hides its row, as the next key is meant for that. */
  given: readonly string[]
}

const sortKeys = {
  size: ({ size }: Entry) => size ?? 0,
  modified: ({ modified }: Entry) => modified ?? 0,
  permissions: ({ permissions }: Entry) => permissions ?? '',
}

/** Comparing more names than this by the rules of languages would hold up the window. */
const mostCompared = 20_000

/** As people look for names: "ґанок" before "дім", and "file2" before "file10". Listings come in the order of Unicode. */
export const inNameOrder = (entries: Entry[]) =>
  entries.length > mostCompared ? entries : sortedByName(entries, ({ name }) => name)

/** The rows to show, in order. A listing comes sorted by name: that order needs no work, and it breaks ties. */
export function rowsOf(
  entries: readonly Entry[],
  { column, isDescending, filter, showsHidden, given }: View,
): Entry[] {
  const wanted = filter.trim().toLowerCase()
  const shown = entries.filter(
    ({ name, isHidden }) =>
      (showsHidden || !isHidden || given.includes(name)) && (!wanted || name.toLowerCase().includes(wanted)),
  )
  const inOrder = (group: Entry[]) => {
    if (column === 'name') return isDescending ? group.reverse() : group
    const keyOf = sortKeys[column]
    const direction = isDescending ? -1 : 1
    return group.sort((a, b) => (keyOf(a) === keyOf(b) ? 0 : keyOf(a) < keyOf(b) ? -direction : direction))
  }
  return inOrder(shown.filter(entry => entry.isDir)).concat(inOrder(shown.filter(entry => !entry.isDir)))
}

export const indexOf = (rows: readonly Entry[], name: string | undefined) =>
  name === undefined ? -1 : rows.findIndex(row => row.name === name)

/** Where the focus is once the rows have changed: on its row, else on the next that is left, else on the one before. */
export function focusAfter(before: readonly Entry[], after: readonly Entry[], focused: string | undefined) {
  if (indexOf(after, focused) >= 0) return focused
  const left = new Set(after.map(row => row.name))
  const at = Math.max(0, indexOf(before, focused))
  const heir =
    before.find((row, i) => i >= at && left.has(row.name)) ?? before.findLast(row => left.has(row.name))
  return (heir ?? after[0])?.name
}

export interface Selection {
  /** Names, so that they hold when the folder is read again. */
  selected: ReadonlySet<string>
  focused: string | undefined
  /** Where a range begins. */
  anchor: string | undefined
}

export const only = (name: string): Selection => ({ selected: new Set([name]), focused: name, anchor: name })

export type Picking = 'only' | 'range' | 'toggle' | 'focus'

/** The selection after a click or a key chose the row at `place`. Beyond the list, its first or last row counts. */
export function pick(rows: readonly Entry[], selection: Selection, place: number, how: Picking): Selection {
  const { selected, focused, anchor } = selection
  const to = Math.max(0, Math.min(rows.length - 1, place))
  const name = rows[to]?.name
  if (name === undefined) return { selected, focused, anchor }
  if (how === 'focus') return { selected, focused: name, anchor }
  if (how === 'toggle') {
    const toggled = new Set(selected)
    if (!toggled.delete(name)) toggled.add(name)
    return { selected: toggled, focused: name, anchor: name }
  }
  const from = [indexOf(rows, anchor), indexOf(rows, focused)].find(at => at >= 0)
  if (how === 'only' || from === undefined) return only(name)
  const range = rows.slice(Math.min(from, to), Math.max(from, to) + 1)
  return { selected: new Set(range.map(row => row.name)), focused: name, anchor: rows[from]!.name }
}

export const selectedRows = (rows: readonly Entry[], selected: Selection['selected']) =>
  selected.size === 0 ? [] : rows.filter(row => selected.has(row.name))

/** The rows that an action applies to: the selected ones that the filter shows, or without any the focused one. */
export function chosenRows(rows: readonly Entry[], { selected, focused }: Selection): Entry[] {
  const chosen = selectedRows(rows, selected)
  return chosen.length > 0 ? chosen : rows.filter(row => row.name === focused)
}

/** The next row whose name begins with what was typed. The same letter again and again goes through all such rows. */
export function findTyped(rows: readonly Entry[], focused: number, typed: string): number {
  const text = typed.toLowerCase()
  const findFrom = (start: number, beginning: string) => {
    const begins = (row: Entry) => row.name.toLowerCase().startsWith(beginning)
    const later = rows.findIndex((row, i) => i >= start && begins(row))
    return later >= 0 ? later : rows.findIndex(begins)
  }
  const found = findFrom(text.length > 1 ? focused : focused + 1, text)
  return found < 0 && new Set(text).size === 1 ? findFrom(focused + 1, text[0]!) : found
}
