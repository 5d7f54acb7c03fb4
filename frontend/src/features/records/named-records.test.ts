import { expect, test } from 'vitest'

import { changed, NamedRecords, replaced } from './named-records'

const nameOf = ({ name }: { name: string }) => name
const named = (id: string, name = id) => [id, { name }] as const

/** The records as a map of their own, which has no index from before. */
const plain = (records: ReadonlyMap<string, { name: string }>) =>
  [...records].map(([id, { name }]) => [id, name])

test('after many changes all records are found, in the order of their names', () => {
  let records: ReadonlyMap<string, { name: string }> = new Map()
  const expected = new Map<string, string>()
  const check = () => {
    const inOrder = [...expected].sort(([, a], [, b]) => a.localeCompare(b, undefined, { numeric: true }))
    expect(plain(records)).toEqual(inOrder)
    expect([...records.keys()]).toEqual(inOrder.map(([id]) => id))
    expect([...records.values()].map(nameOf)).toEqual(inOrder.map(([, name]) => name))
    expect(records.size).toBe(expected.size)
    for (let i = 0; i < 400; ++i) expect(records.get(`id${i}`)?.name).toBe(expected.get(`id${i}`))
  }
  // Numbers in no order, but the same in each run.
  let last = 1
  const some = (below: number) => (last = (last * 48271) % 2147483647) % below
  for (let round = 0; round < 60; ++round) {
    const size = round % 10 === 0 ? 200 : some(4)
    const removed = Array.from({ length: some(5) }, () => `id${some(400)}`)
    const added = new Map(Array.from({ length: size }, () => [`id${some(400)}`, `web${round}-${some(1e6)}`]))
    records = replaced(
      records,
      removed,
      [...added].map(([id, name]) => named(id, name)),
      nameOf,
    )
    for (const id of removed) expected.delete(id)
    for (const [id, name] of added) expected.set(id, name)
    check()
  }
})

test('a change leaves the records from before as they were, and costs no new index of many', () => {
  const former = new NamedRecords(Array.from({ length: 1000 }, (_, i) => named(`web${i}`)))
  const without = replaced(former, ['web7'], [], nameOf)
  const renamed = changed(without, ['web8', 'web7'], () => ({ name: 'db' }))
  expect([former, without, renamed].map(records => records.get('web7')?.name)).toEqual([
    'web7',
    undefined,
    undefined,
  ])
  expect([former, without, renamed].map(records => records.get('web8')?.name)).toEqual(['web8', 'web8', 'db'])
  expect([...renamed.values()].slice(6, 8).map(nameOf)).toEqual(['web6', 'db'])
  expect(renamed.index).toBe(former.index)
})

test('a team that arrives keeps its index, and the few records from before come beside it', () => {
  const team = new NamedRecords(Array.from({ length: 1000 }, (_, i) => named(`web${i}`)))
  const all = replaced(new Map([named('own'), named('web3', 'old')]), ['web3'], team, nameOf)
  expect(all.index).toBe(team.index)
  expect([...all.keys()].slice(0, 2)).toEqual(['own', 'web0'])
  expect(all.get('web3')?.name).toBe('web3')
  expect(all.size).toBe(1001)
})
