import { expect, test } from 'vitest'

import type { PlannedEntry } from './plan'
import { outcomeOf } from './words'

test.each([
  [['host'], false, '1 host is in Personal now'],
  [['folder', 'host'], false, '1 host is in Personal now'],
  [['host', 'keys'], false, '1 host and 1 key are in Personal now'],
  [['folder', 'folder'], false, '2 folders are in Personal now'],
  [['folder', 'host'], true, '1 host goes to Personal once you are online'],
  [['host', 'host'], true, '2 hosts go to Personal once you are online'],
])('%j, offline: %s', (kinds, isOffline, told) => {
  const entries = kinds.map(kind => ({ table: `cache_encrypted_${kind}` }) as PlannedEntry)
  expect(outcomeOf(entries, null, isOffline)).toBe(told)
})
