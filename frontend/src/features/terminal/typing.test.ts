import { expect, test } from 'vitest'

import { Typing } from './typing'

test('one call at a time, and nothing typed meanwhile is lost or swapped', async () => {
  const calls: string[] = []
  let finish = () => {}
  const typing = new Typing(bytes => {
    calls.push(new TextDecoder().decode(new Uint8Array(bytes)))
    return new Promise<void>(done => (finish = done))
  })
  for (const key of 'aü') typing.type(key)
  typing.type('c')
  expect(calls).toEqual(['a'])
  finish()
  await Promise.resolve().then(() => {})
  await new Promise(done => setTimeout(done))
  expect(calls).toEqual(['a', 'üc'])
})

test('a program that asks and never reads fills no memory, and still gets what is typed', async () => {
  const sent: number[][] = []
  let finish = () => {}
  const typing = new Typing(bytes => {
    sent.push(bytes)
    return new Promise<void>(done => (finish = done))
  })
  for (let i = 0; i < 100_000; ++i) typing.report('?')
  typing.type('a')
  finish()
  await new Promise(done => setTimeout(done))
  expect(sent[1]!.length).toBeLessThan(10_000)
  expect(sent[1]!.at(-1)).toBe('a'.charCodeAt(0))
})

test('a session that has ended takes nothing more, the next one does', async () => {
  let failures = 0
  const typing = new Typing(async () => {
    ++failures
    throw new Error('The SSH session was closed')
  })
  typing.type('a')
  await new Promise(done => setTimeout(done))
  typing.type('b')
  await new Promise(done => setTimeout(done))
  expect(failures).toBe(2)
})
