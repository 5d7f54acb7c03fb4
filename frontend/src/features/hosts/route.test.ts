import { expect, test } from 'vitest'

import { routeOf } from './route'
import type { Host } from './types'

const jumps: Record<string, string[]> = {
  plain: [],
  deep: ['a', 'b'],
  a: ['c', 'd'],
  b: ['z'], // only a first jump host is reached through its own
  c: ['gone'],
  d: [],
  there: ['back'],
  back: ['there'],
}
const hosts = new Map(Object.entries(jumps).map(([id, jumpHostIds]) => [id, { id, jumpHostIds } as Host]))

test.each([
  ['plain', ['plain']],
  ['deep', ['gone', 'c', 'd', 'a', 'b', 'deep']],
  ['there', ['back', 'there']],
])('the route to %s', (id, route) => {
  expect(routeOf(hosts.get(id)!, hosts)).toEqual(route)
})
