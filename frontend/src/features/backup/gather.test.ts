import { beforeEach, expect, test, vi } from 'vitest'

import { fakeShell } from '@/bridge/fake-shell'

import { useWorkspaceStore } from '../account/server-stores'
import { useTeamStore, type Policy } from '../account/team-store'
import { useAccount, type Account } from '../account/store'
import { useHosts } from '../hosts/store'
import type { Host } from '../hosts/types'
import { useVault, type Entry } from '../records/vault-store'
import { gather } from './gather'

const row = (id: string, more: object = {}) => ({
  id,
  source: 'cloud',
  teamId: null,
  personalWorkspaceId: 'u1',
  favorite: 0,
  ...more,
})

const stored: Record<string, object[]> = {
  folder: [
    row('empty'),
    row('top', { parentId: 'inner' }),
    row('inner', { parentId: 'top' }),
    row('of keys', { parentId: 'gone' }),
    row('closed folder', { teamId: 'closed' }),
  ],
  host: [
    row('here', { source: 'device', folderId: 'inner', favorite: 1 }),
    row('work', { personalWorkspaceId: 'w2', folderId: 'closed folder' }),
    row('open host', { teamId: 'open', personalWorkspaceId: null }),
    row('closed host', { teamId: 'closed' }),
    row('keyless host', { teamId: 'keyless' }),
  ],
  keys: [row('key', { personalWorkspaceId: 'w2', folder: 'of keys' })],
  identity: [row('identity', { personalWorkspaceId: null })],
  fingerprint: [{ id: 'print', source: 'cloud', teamId: null }],
}

/** Of each table, as the database counts them. */
let sizes: { teamId: string | null; size: number }[]

beforeEach(() => {
  sizes = []
  vi.spyOn(console, 'warn').mockReturnValue()
  useAccount.setState({ account: { userId: 'u1' } as Account })
  useWorkspaceStore.setState({
    workspaces: [
      { id: 'u1', name: 'Personal', isDefault: true },
      { id: 'w2', name: 'Work', isDefault: false },
    ],
    currentPersonalWorkspaceId: 'w2',
  })
  useTeamStore.setState({
    teams: ['open', 'closed', 'keyless'].map(id => ({
      id,
      name: `Team ${id}`,
      givenName: `Team ${id}`,
      role: id === 'closed' ? 'maintainer' : 'admin',
      policy: { egressToPersonalMinRole: 'admin' } as Policy,
    })),
  })
  useHosts.setState({
    hosts: new Map(['open host', 'here'].map(id => [id, { id, authType: 'none' } as Host])),
  })
  useVault.setState({ entries: new Map([['identity', {} as Entry]]) })
  fakeShell((command, { sql, statements, teamId }) =>
    command === 'tm_is_team_loaded'
      ? teamId !== 'keyless'
      : command === 'cache_execute_sql_batch'
        ? statements.map(({ sql }: { sql: string }) => ({
            rows: stored[/cache_encrypted_(\w+)/.exec(sql)![1]!],
          }))
        : {
            rows: sql?.includes('COUNT')
              ? sizes
              : ['open host', 'closed host', 'here'].map(hostId => ({ hostId, identityId: 'identity' })),
          },
  )
})

test.each([
  ['all', 'empty, top, inner, of keys, key, identity, here, work, open host, print'],
  ['device', 'here, inner, top'],
  ['workspace', 'key, work, print, of keys'],
] as const)('the scope "%s" takes %s', async (scope, ids) => {
  const { entries, teams, fingerprintsOfHostsOnly } = await gather('u1', scope)
  expect(entries.map(({ id }) => id).join(', ')).toBe(ids)
  expect([teams.length, fingerprintsOfHostsOnly]).toEqual([Number(scope === 'all'), scope === 'workspace'])
})

test('with the entries go their places, the workspaces, the teams and how their hosts sign in', async () => {
  const { entries, ...others } = await gather('u1', 'all')
  expect(others).toMatchObject({
    workspaces: [{ id: 'w2', name: 'Work' }],
    teams: [{ id: 'open', name: 'Team open', personalMinRole: 'admin' }],
    hostOverrides: [{ hostId: 'open host', identityId: 'identity' }],
  })
  expect(entries.filter(({ id }) => ['here', 'key', 'print'].includes(id))).toMatchObject([
    { kind: 'ssh-key', favorite: false, folder: 'of keys', personalWorkspaceId: 'w2' },
    { kind: 'host', favorite: true, folderId: 'inner' },
    { kind: 'fingerprint', favorite: false },
  ])
})

test.each([
  [8000, 1000, 500, 'small, large'],
  [8000, 1500, 900, 'small'],
  [9999, 2, 2, ''],
  [10_001, 1, 1, ''],
  [5000, 20_000, 4000, 'small'],
])(
  'the largest teams are left out until the rest fits: %i own entries, %i and %i',
  async (own, large, small, taken) => {
    const [team] = useTeamStore.getState().teams
    useTeamStore.setState({ teams: ['small', 'large'].map(id => ({ ...team!, id })) })
    sizes = [
      ...[null, null].map(teamId => ({ teamId, size: own / 2 })),
      { teamId: 'large', size: large },
      { teamId: 'small', size: small },
    ]
    const { teams } = await gather('u1', 'all')
    expect(teams.map(({ id }) => id).join(', ')).toBe(taken)
  },
)
