import { Terminal } from '@xterm/xterm'
import { expect, test, vi } from 'vitest'

import { Output } from './output'

function start() {
  const term = new Terminal()
  const taken = { bytes: 0 }
  return { term, taken, output: new Output(term, bytes => (taken.bytes += bytes)) }
}

test('what shows counts as taken once it is in the terminal, in its order, wherever it was cut', async () => {
  const { term, taken, output } = start()
  const bytes = new TextEncoder().encode('a\x1b[31mü\x1b[0mc')
  for (const byte of bytes) output.add(Uint8Array.of(byte))
  expect(taken.bytes).toBe(0)
  await vi.waitUntil(() => taken.bytes === bytes.length, 60_000)
  expect(term.buffer.active.getLine(0)!.translateToString(true)).toBe('aüc')
})

test('while the terminal is busy, nothing counts as taken, however much waits', async () => {
  const { term, taken, output } = start()
  const isFree = new Promise<void>(done => term.write('busy', done))
  for (let i = 0; i < 6; ++i) output.add(new Uint8Array(1_000_000))
  expect(taken.bytes).toBe(0)
  await isFree
  await vi.waitUntil(() => taken.bytes === 6_000_000, 60_000)
})

test('in a hidden page output counts at once, until too much of it waits', async () => {
  const hidden = vi.spyOn(document, 'hidden', 'get').mockReturnValue(true)
  const { taken, output } = start()
  for (let i = 0; i < 6; ++i) output.add(new Uint8Array(1_000_000))
  expect(taken.bytes).toBe(4_000_000)
  await vi.waitUntil(() => taken.bytes === 6_000_000, 60_000)
  hidden.mockRestore()
})

test('the end of a flood does not wait for more', async () => {
  const { term, output } = start()
  output.add(new Uint8Array(300_000))
  output.add(new TextEncoder().encode('end'))
  await vi.waitUntil(() => term.buffer.active.getLine(0)!.translateToString(true) === 'end', 60_000)
})
