import { expect, test } from 'vitest'

import { folderPath, hostCounts, liesInOneOf, parentOf } from './folder-tree'

const tree = (...parents: [string, string | null][]) =>
  new Map(parents.map(([id, parentId]) => [id, { id, name: id, parentId, favorite: false, sortOrder: 0 }]))

test('folders that lie in each other since two devices moved them at once are all found at the top', () => {
  const folders = tree(['a', 'b'], ['b', 'c'], ['c', 'a'], ['in a', 'a'], ['lost', 'gone'], ['own', 'own'])
  const outermost = [...folders.values()].filter(folder => !parentOf(folders, folder)).map(({ id }) => id)
  expect(outermost.sort()).toEqual(['a', 'b', 'c', 'lost', 'own'])
  expect(folderPath(folders, 'in a').map(({ id }) => id)).toEqual(['a', 'in a'])
})

test('a hundred thousand folders in one another are counted and searched as one', () => {
  const depth = 100_000
  const folders = tree(
    ...Array.from({ length: depth }, (_, i): [string, string | null] => [`${i}`, `${i - 1}`]),
  )
  const [first, last] = [folders.get('0')!, folders.get(`${depth - 1}`)!]
  const counts = hostCounts(folders, [{ folderId: last.id }, { folderId: null }, { folderId: '0' }])
  expect([counts.get(first), counts.get(last)]).toEqual([2, 1])
  expect(liesInOneOf(folders, last.id, new Set(['0']))).toBe(true)
  expect(liesInOneOf(folders, '0', new Set([last.id]))).toBe(false)
})
