import { expect, test } from 'vitest'

import { fakeShell } from '@/bridge/fake-shell'

import { changeSince, stampOf } from './places'

const place = { sessionId: 'session', path: '/etc/zone' }

test.each([
  [5, 'mine', undefined],
  [5, 'theirs', 'changed'],
  [0, 'not read', undefined],
  [1_000_000, 'not read', undefined],
])('a file of %i bytes with the same time holds "%s": %s', async (size, content, change) => {
  fakeShell(command => (command === 'sftp_check_exists' ? { modified: 1, size } : content))
  expect(await changeSince(await stampOf(place), place, ['mine'])).toBe(change)
})

test('a file that is missing is told as gone, whether or not its folder can be listed', async () => {
  fakeShell(command => {
    if (command === 'sftp_check_exists') return null
    throw 'Failed to list directory: IO error: Permission denied'
  })
  for (const stamp of ['1 5', null]) expect(await changeSince(stamp, place, ['mine'])).toBe('gone')
})

test.each([
  ['Failed to read file: IO error: Failed to open remote file: Permission denied', undefined],
  ['File not found: /etc/zone', 'gone'],
  ['Failed to read file: File is not valid UTF-8 text.', 'changed'],
])('a file with the same time can\'t be read, "%s": %s', async (failure, change) => {
  fakeShell(command => {
    if (command === 'sftp_check_exists') return { modified: 1, size: 5 }
    throw failure
  })
  expect(await changeSince(await stampOf(place), place, ['mine'])).toBe(change)
})
