import { expect, test } from 'vitest'

import { byName, listed, sortedByName } from './words'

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

test.each([
  ['1', '\u0f71\u0f72'.repeat(490)],
  ['2500', `\u0f40${'\u0f71\u0f72\u0f73\u0f74'.repeat(4)}`.repeat(57)], // its end doesn't count
])('names full of marks, which another account can give its files, do not hold up a list', (first, marks) => {
  const names = Array.from({ length: 2500 }, (_, i) => `${marks}${2500 - i}`)
  const start = performance.now()
  expect(sortedByName(names, name => name)[0]!.slice(marks.length)).toBe(first)
  expect(performance.now() - start).toBeLessThan(8000)
})
