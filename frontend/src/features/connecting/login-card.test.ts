import { expect, test } from 'vitest'

import type { Host } from '../hosts/types'
import { useVault, type Entry } from '../records/vault-store'
import { likelyIdentity } from './login-card'

const entry = (entryId: string, username: string, more?: Partial<Entry>) =>
  ({ entryId, entryType: 'identity', label: entryId, username, teamId: null, ...more }) as Entry

const ada = entry('ada', 'ada')
const adaAtWeb = entry('kept', 'ada', { label: 'ada@web' })
const root = entry('root', 'root')

test.each<[string, Entry[], Partial<Host>, string | undefined]>([
  ['what a move has left behind', [ada, adaAtWeb, root], {}, 'kept'],
  ["the only one of the host's user", [ada, root], {}, 'ada'],
  ['the only one, for a host that names no user', [ada], { username: '' }, 'ada'],
  ['none of several', [ada, entry('other', 'ada')], {}, undefined],
  [
    "none of another user, of a team's, and no key",
    [root, entry('t', 'ada', { teamId: 't' })],
    {},
    undefined,
  ],
  ["none for one's own host, which has what it needs", [adaAtWeb], { teamId: null }, undefined],
])('a team host without a sign-in is offered %s', (_, entries, more, expected) => {
  useVault.setState({ entries: new Map(entries.map(entry => [entry.entryId, entry])) })
  const host = { id: 'web', name: 'web', username: 'ada', teamId: 't', authType: 'none', ...more } as Host
  expect(likelyIdentity(host)).toBe(expected)
})
