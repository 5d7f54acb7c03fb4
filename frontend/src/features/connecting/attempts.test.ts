import { expect, test } from 'vitest'

import { wasRefused } from './attempts'

const files = 'Failed to open SFTP session: SSH error: Connection failed: '
const password = 'Authentication failed: Password authentication failed'

test.each([
  ['Failed to connect: Authentication failed', true],
  [files + password, true],
  [
    `${files}Target "web" (ada@web:22, via gate): Authentication failed: Public key authentication failed`,
    true,
  ],
  [`${files}Authentication failed: The server takes none of this login's methods (publickey)`, true],
  [`${files}Jump host 1/1 "gate" (ada@gate:22): ${password}`, false],
  [`${files}Authentication failed: Socket error: disconnected`, false],
  ['Failed to connect: Authentication failed: Password required', false],
])('another login is offered after %s: %s', (failure, isOffered) => {
  expect(wasRefused(failure)).toBe(isOffered)
})
