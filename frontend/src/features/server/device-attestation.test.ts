import { afterEach, beforeEach, expect, test, vi } from 'vitest'

import { fakeShell } from '@/bridge/fake-shell'

import { ensureDeviceAttested, forgetDeviceAttestation } from './device-attestation'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => {
  vi.useRealTimers()
  forgetDeviceAttestation()
})

const recorded = () => ({ status: 201, body: { recorded: true } })

// The proofs after two calls at once, one more just after them, and one ten minutes later.
test.each([
  ['recorded', recorded, [1, 1, 1]],
  ['not recorded', () => ({ status: 200, body: null }), [1, 1, 2]],
  ['refused', () => ({ status: 403, body: null }), [1, 2, 3]],
  ['never answered', () => new Promise(() => {}), [1, 2, 3]],
])('a proof that is %s is repeated as often as it has to be', async (_, answer, expected) => {
  const { calls } = fakeShell(answer)
  const counts = []
  for (const [pause, callers] of [
    [0, 2],
    [0, 1],
    [600_000, 1],
  ] as const) {
    await vi.advanceTimersByTimeAsync(pause)
    const waits = Array.from({ length: callers }, () => ensureDeviceAttested('u1'))
    await Promise.all([...waits, vi.advanceTimersByTimeAsync(15_000)])
    counts.push(calls.length)
  }
  expect(counts).toEqual(expected)
})

test('forgetting an account leaves one whose id ends in the same way', async () => {
  const { calls } = fakeShell(recorded)
  for (const round of [1, 2]) {
    await Promise.all(['7', '17'].map(ensureDeviceAttested))
    if (round === 1) forgetDeviceAttestation('7')
  }
  expect(calls.map(({ args }) => (args as { expectedUserId: string }).expectedUserId)).toEqual([
    '7',
    '17',
    '7',
  ])
})
