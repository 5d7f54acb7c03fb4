import { expect, test } from 'vitest'

import {
  chosenRows,
  findTyped,
  focusAfter,
  inNameOrder,
  only,
  pick,
  rowsOf,
  type Picking,
  type Selection,
  type View,
} from './rows'
import type { Entry } from './side'

const entry = (name: string, more: Partial<Entry> = {}): Entry => ({
  name,
  path: `/${name}`,
  isDir: false,
  isHidden: name.startsWith('.'),
  ...more,
})
const rowsNamed = (names: string) =>
  names
    .split(' ')
    .filter(Boolean)
    .map(name => entry(name))
const namesOf = (rows: readonly Entry[]) => rows.map(({ name }) => name).join(' ')

test('names stand where people look for them, whatever their script', () => {
  const sorted = '.x дім file1 file2 file10 гора ґудзик ель єнот жук іскра їхати йод Ялта яма'
  expect(namesOf(inNameOrder(rowsNamed(sorted).sort((a, b) => (a.name < b.name ? -1 : 1))))).toBe(
    '.x file1 file2 file10 гора ґудзик дім ель єнот жук іскра їхати йод Ялта яма',
  )
})

const listing = [
  entry('lib', { isDir: true, modified: 9 }),
  entry('www', { isDir: true, modified: 1 }),
  entry('.env', { size: 1 }),
  entry('alpha', { size: 100, modified: 5 }),
  entry('Beta', { size: 20, modified: 7 }),
  entry('gamma', { size: 100 }),
]

test.each<[Partial<View>, string]>([
  [{}, 'lib www alpha Beta gamma'],
  [{ showsHidden: true }, 'lib www .env alpha Beta gamma'],
  [{ given: ['.env'] }, 'lib www .env alpha Beta gamma'],
  [{ isDescending: true }, 'www lib gamma Beta alpha'],
  [{ column: 'size' }, 'lib www Beta alpha gamma'],
  [{ column: 'size', isDescending: true }, 'lib www alpha gamma Beta'],
  [{ column: 'modified' }, 'www lib gamma alpha Beta'],
  [{ filter: ' b' }, 'lib Beta'],
])('the view %j shows %j', (view, names) => {
  const plain: View = { column: 'name', isDescending: false, filter: '', showsHidden: false, given: [] }
  expect(namesOf(rowsOf(listing, { ...plain, ...view }))).toBe(names)
})

test.each([
  ['a b c d', 'b'],
  ['a d', 'd'],
  ['a x', 'a'],
  ['x y', 'x'],
  ['', undefined],
])('from b of a b c d, the focus goes in %j to %j', (after, focused) => {
  expect(focusAfter(rowsNamed('a b c d'), rowsNamed(after), 'b')).toBe(focused)
})

test.each<[[number, Picking][], string]>([
  [[], 'b'],
  [[[9, 'only']], 'e'],
  [[[3, 'range']], 'b c d'],
  [
    [
      [3, 'range'],
      [-1, 'range'],
    ],
    'a b',
  ],
  [
    [
      [0, 'only'],
      [2, 'focus'],
      [2, 'toggle'],
      [4, 'toggle'],
      [0, 'toggle'],
    ],
    'c e',
  ],
  [
    [
      [3, 'toggle'],
      [3, 'toggle'],
    ],
    'd',
  ],
])('with the focus on b, an action after %j takes %j', (picks, names) => {
  const rows = rowsNamed('a b c d e')
  const start: Selection = { selected: new Set(), focused: 'b', anchor: undefined }
  const selection = picks.reduce((selection, [place, how]) => pick(rows, selection, place, how), start)
  expect(namesOf(chosenRows(rows, selection))).toBe(names)
})

test('an action never takes a selected entry that is out of sight', () => {
  expect(namesOf(chosenRows(rowsNamed('a b'), { ...only('a'), selected: new Set(['a', 'x']) }))).toBe('a')
})

test.each([
  ['b', 1, 2],
  ['b', 2, 1],
  ['ba', 1, 1],
  ['bI', 1, 2],
  ['bb', 1, 2],
  ['x', 0, -1],
])('typing %j on row %d finds row %d', (typed, from, found) => {
  expect(findTyped(rowsNamed('app Backup bin etc'), from, typed)).toBe(found)
})
