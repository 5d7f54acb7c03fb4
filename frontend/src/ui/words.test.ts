import { expect, test } from 'vitest'

import { byName, listed } from './words'

test('a long name, as a teammate can write it, hides neither the other names nor what is said of them', () => {
  const long = 'x'.repeat(5000)
  expect(listed([long, 'bank'])).toMatch(/^x{300,}… and bank$/)
  expect(listed([long, long, 'a', 'b', 'c', 'd', 'e'])).toMatch(/^x+…, x+…, a, b, c and 2 more$/)
  expect(
    listed(
      Array.from({ length: 12 }, () => long),
      12,
    ).length,
  ).toBeLessThan(900)
  expect(listed([`/tmp/${'x'.repeat(255)}`])).toHaveLength(260)
})

test('of such names only the beginnings are compared', () => {
  const long = 'x'.repeat(1000)
  expect([byName(`${long}b`, `${long}a`), byName('web10', 'Web2')]).toEqual([0, 1])
})
