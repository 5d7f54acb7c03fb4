import { expect, test } from 'vitest'

import { exactDate, formatDate, formatSize } from './format'

test.each([
  [0, '0 B'],
  [999, '999 B'],
  [1000, '1.0 KB'],
  [4198, '4.1 KB'],
  [102_390, '100 KB'],
  [1_048_000, '1.0 MB'],
  [5 * 2 ** 30, '5.0 GB'],
  [2 ** 63, '8192 PB'],
])('%d bytes are %j', (bytes, text) => expect(formatSize(bytes)).toBe(text))

const seconds = (time: string) => new Date(time).getTime() / 1000

test.each([
  ['2025-03-01T00:05', 'today 0:05'],
  ['2025-02-28T23:59', 'yesterday'],
  ['2025-02-27T23:59', '27 Feb'],
  ['2025-03-02T08:00', '2 Mar'],
  ['2024-03-01T09:12', '1 Mar 2024'],
])('on 1 March 2025, %s is %j', (time, text) => {
  expect(formatDate(seconds(time), new Date('2025-03-01T10:00'))).toBe(text)
})

test('a time that no calendar has shows as nothing', () => {
  expect([formatDate(2 ** 62), exactDate(2 ** 62)]).toEqual(['', ''])
  expect(exactDate(seconds('2024-03-01T09:02:05'))).toBe('1 Mar 2024, 9:02:05')
})
