import { expect, test } from 'vitest'

import { readLists } from './served'

test('lists of recipients over which the window would stand still are not read', () => {
  const entry = (list: string) => ({
    entryId: 'e1',
    entityType: 'host',
    shareList: { list, signature: '' },
    shares: [],
  })
  const list = JSON.stringify({ recipients: [{ invitationId: 'i1', userId: null, addressHash: null }] })
  expect(readLists({ sent: [entry(list), entry('[')], received: [] })).toMatchObject({
    sent: [{ entryId: 'e1' }],
    unreadable: ['e1'],
  })
  const nested = Array.from({ length: 3 }, () => entry('['.repeat(900_000)))
  expect(() => readLists({ sent: nested, received: [] })).toThrow("can't be read")
})
