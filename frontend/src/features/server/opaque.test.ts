import { afterEach, expect, test, vi } from 'vitest'

import { opaque } from './opaque'

afterEach(() => vi.unstubAllGlobals())

const trap = { error: 'RuntimeError: unreachable', isTrap: true }

test.each([
  ['a step that ran out of memory is done again by a new worker', [trap, { output: 'done' }], 'done'],
  ['a second such failure is told', [trap, trap], /too little free memory/],
  ['another failure is told at once', [{ error: 'Error: bad point' }], /exchange failed: Error: bad point/],
])('%s', async (_, answers, wanted) => {
  const workers: { isEnded: boolean }[] = []
  class FakeWorker {
    isEnded = false
    answer = answers[workers.push(this) - 1]
    postMessage(_: unknown, [port]: [MessagePort]) {
      port.postMessage(this.answer)
    }
    terminate() {
      this.isEnded = true
    }
  }
  vi.stubGlobal('Worker', FakeWorker)

  const step = opaque('startLogin', { password: 'x' })
  await (typeof wanted === 'string'
    ? expect(step).resolves.toBe(wanted)
    : expect(step).rejects.toThrow(wanted))
  expect(workers.map(({ isEnded }) => isEnded)).toEqual(answers.map(() => true))
})
