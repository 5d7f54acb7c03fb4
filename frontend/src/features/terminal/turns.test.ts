import { expect, test } from 'vitest'

import { turns } from './turns'

test('every second turn is for the terminal that has the keyboard, and each of the others gets on', async () => {
  const order: string[] = []
  const start = (name: string, importance: number, count: number) =>
    new Promise<void>(done => {
      const worker = {
        importance: () => importance,
        work() {
          expect(turns.begin()).toBe(true)
          order.push(name)
          if (--count > 0) turns.wait(worker)
          else done()
        },
      }
      turns.wait(worker)
    })
  const all = [start('a', 0, 3), start('b', 0, 3), start('keyboard', 2, 4), start('shown', 1, 2)]
  expect(turns.begin()).toBe(false) // nobody passes those who wait
  await Promise.all(all)
  expect(order.join(' ')).toBe('keyboard a keyboard b keyboard shown keyboard a shown b a b')
})
