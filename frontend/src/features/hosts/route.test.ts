import { expect, test } from 'vitest'

import { movedText, routeOf } from './route'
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
  ...Object.fromEntries(Array.from({ length: 1000 }, (_, i) => [`${i}`, [`${i + 1}`]])),
}
const hosts = new Map(Object.entries(jumps).map(([id, jumpHostIds]) => [id, { id, jumpHostIds } as Host]))

test.each([
  ['plain', ['plain']],
  ['deep', ['gone', 'c', 'd', 'a', 'b', 'deep']],
  ['there', ['back', 'there']],
  ['0', ['9', '8', '7', '6', '5', '4', '3', '2', '1', '0']], // one more than a route may have
])('the route to %s', (id, route) => {
  expect(routeOf(hosts.get(id)!, hosts)).toEqual(route)
})

test.each([
  ['gate:22 › db:22', 'gate:22 › db:23', 'db'],
  ['gate:22 › db:22', 'gate:23 › db:22', 'the way to db'],
  ['db:22', 'gate:22 › db:22', 'the way to db'],
])('from "%s" to "%s", %s was edited', (before, now, edited) => {
  expect(movedText('db', before, now)).toContain(`since ${edited} was edited.`)
})
