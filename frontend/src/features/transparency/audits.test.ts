import { expect, test } from 'vitest'

import { fakeShell } from '@/bridge/fake-shell'
import type { SafetyMark } from '@/bridge/commands.gen'

import type { SyncRun } from '../sync/run'
import { exchangeWithDevices } from './audits'

const mark = (person: string, updatedAt: number): SafetyMark => ({
  person,
  signingKey: null,
  verified: false,
  updatedAt,
})

test.each([
  ['its own newer mark goes out beside those of others', [mark('bob', 2)], [mark('bob', 2), mark('eve', 9)]],
  ['a mark that it refuses stays, so that two devices never take turns', [mark('eve', 1)], undefined],
])('%s', async (_, own, safetyMarks) => {
  fakeShell(command => (command === 'km_safety_marks' ? own : null))
  const given = await exchangeWithDevices({ userId: 'u' } as SyncRun, {
    safetyMarks: [mark('bob', 1), mark('eve', 9)],
  })
  expect(given).toEqual(safetyMarks ? { safetyMarks } : {})
})
