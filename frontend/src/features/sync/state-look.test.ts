import { expect, test } from 'vitest'

import { stateOf } from './state-look'
import { unknownStatus } from './status'

test.each([
  ['The server could not be reached: connection refused', 'Offline'],
  ['Cache operation failed. The disk is full.', 'Sync needs attention'],
  ["velith's data on this device is damaged. Quit velith and start it again.", 'Sync needs attention'],
  ['', 'Syncing'],
])('changes that wait after "%s" show as %s', (failure, name) => {
  expect(stateOf({ ...unknownStatus, failure, pending: 3 }).name).toBe(name)
})
