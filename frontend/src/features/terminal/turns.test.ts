import { expect, test } from 'vitest'

import { nextTurn } from '@/bridge'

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

test('no two terminals work without a turn of the page in between', async () => {
  const order: string[] = []
  let isOver = false
  const work = (name: string) =>
    new Promise<void>(done => turns.wait({ importance: () => 0, work: () => done(void order.push(name)) }))
  const page = async () => {
    for (; !isOver; await nextTurn()) order.push('page')
  }
  void page()
  await Promise.all(['a', 'b', 'c', 'd'].map(work))
  isOver = true
  expect(order.join(' ')).toMatch(/^(page )+a (page )+b (page )+c (page )+d/)
})
