import { expect, test } from 'vitest'

import { inNameOrder, joinedByName } from './name-order'

const self = (name: string) => name

test('lists that are joined piece by piece have the order of one that is sorted', () => {
  const names = Array.from({ length: 500 }, (_, i) => `web${(i * 7919) % 500}`)
  let joined: readonly string[] = []
  for (let i = 0; i < names.length; i += 37)
    joined = joinedByName(joined, inNameOrder(names.slice(i, i + 37), self), self)
  expect(joined).toEqual(inNameOrder(names, self))
  expect(joined.slice(0, 3)).toEqual(['web0', 'web1', 'web2'])
  expect(joinedByName(joined, [], self)).toEqual(joined)
})

test('one more name in a long list is compared with few others', () => {
  const names = Array.from({ length: 100_000 }, (_, i) => `web${i}`)
  let looks = 0
  const joined = joinedByName(names, ['web77777b'], name => (++looks, name))
  expect(joined[77_778]).toBe('web77777b')
  expect(looks).toBeLessThan(100)
})
