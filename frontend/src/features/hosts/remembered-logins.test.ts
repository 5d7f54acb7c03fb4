import { expect, test, vi } from 'vitest'

import { fakeShell } from '@/bridge/fake-shell'

import { useAccount } from '../account/store'
import { useVault, type Entry } from '../records/vault-store'
import { likelyIdentity, rememberedLogin, rememberLogin } from './remembered-logins'
import { useHosts } from './store'
import type { Host } from './types'

const host = { id: 'web', host: 'web.lan', port: 22, username: 'ada', authType: 'none' } as Host
const withPassword = { ...host, authType: 'password', passwordLength: 6 } as const
const withoutIdentity = { ...host, authType: 'identity' } as const
const withIdentity = { ...host, authType: 'identity', identityId: 'theirs' } as const
const gate = { id: 'gate', host: 'gate.lan', port: 22, username: 'ada' } as Host
const behindGate = { ...host, jumpHostIds: ['gate'] }
const here = 'ada@web.lan:22'
const hereBehindGate = `${here} gate.lan:22`
const hereBefore = `${here} old-gate.lan:22`

test.each([
  ['a host without a login', host, { addressHash: here, beforeStored: 0 }, true],
  ['a host that names no identity', withoutIdentity, { addressHash: here, beforeStored: 0 }, true],
  ['another user', { ...host, username: 'root' }, { addressHash: here, beforeStored: 0 }, false],
  ['another address', { ...host, host: 'db.lan' }, { addressHash: here, beforeStored: 0 }, false],
  ['another port', { ...host, port: 2222 }, { addressHash: here, beforeStored: 0 }, false],
  ["one's own host by another way", behindGate, { addressHash: hereBefore, beforeStored: 0 }, true],
  [
    "a team's by another",
    { ...behindGate, teamId: 't' },
    { addressHash: hereBefore, beforeStored: 0 },
    false,
  ],
  [
    "a team's by the same",
    { ...behindGate, teamId: 't' },
    { addressHash: hereBehindGate, beforeStored: 0 },
    true,
  ],
  ['a login that the host got later', withPassword, { addressHash: here, beforeStored: 0 }, false],
  ['a login that was refused', withPassword, { addressHash: here, beforeStored: 1 }, true],
  [
    'a login that was refused elsewhere',
    { ...withPassword, port: 1 },
    { addressHash: here, beforeStored: 1 },
    false,
  ],
  ['a row of an older version', host, { addressHash: null, beforeStored: 0 }, true],
  [
    'a host that is shown with the user of its identity',
    { ...withIdentity, username: 'team' },
    { addressHash: here, beforeStored: 1 },
    true,
    withIdentity,
  ],
])('a remembered login serves for %s: %s', async (_, host, row, serves, record: Host = host) => {
  vi.stubGlobal('navigator', {
    locks: { request: async (_name: string, _mode: object, work: () => void) => work() },
  })
  useAccount.setState({ account: { userId: 'u' } as never })
  useHosts.setState({ hosts: new Map([record, gate].map(host => [host.id, host])) })
  useVault.setState({ entries: new Map([['mine', { entryId: 'mine' } as never]]) })
  const { calls } = fakeShell((command, { hostname, port }) =>
    command === 'fingerprint_hostname_hash'
      ? `${hostname}:${port}`
      : command === 'cache_execute_sql'
        ? { rows: [{ hostId: 'web', identityId: 'mine', ...row }] }
        : [],
  )
  expect(await rememberedLogin(host)).toBe(serves ? 'mine' : undefined)
  // From now on it knows where it belongs.
  const stored = calls.find(({ command }) => command === 'cache_execute_sql_batch')
  expect(JSON.stringify(stored ?? '').includes(here)).toBe(row.addressHash === null)
})

test('a login that is remembered is told of once its row is there to be read', async () => {
  let store = () => {}
  const { calls } = fakeShell((command, { hostname }) =>
    command === 'cache_execute_sql_batch' ? new Promise<void>(resolve => (store = resolve)) : hostname,
  )
  const told = () => calls.flatMap(({ args }) => (args as { payload?: object }).payload ?? [])
  const remembering = rememberLogin(host, 'mine')
  await vi.waitFor(() => expect(calls.at(-1)!.command).toBe('cache_execute_sql_batch'))
  expect(told()).toEqual([])
  store()
  await remembering
  expect(told()).toMatchObject([{ type: 'host', ids: ['web'] }])
})

const made = (entryId: string, madeFor?: string, more?: object) =>
  ({
    entryId,
    entryType: 'identity',
    label: 'ada@web',
    username: 'ada',
    teamId: null,
    madeFor,
    ...more,
  }) as Entry

test.each<[string, Partial<Host>, string | undefined]>([
  ['what was made for just its address', {}, 'kept'],
  ['what was made for its way through a jump host', { jumpHostIds: ['gate'] }, 'behind'],
  ['nothing once it leads elsewhere, whatever its name and user', { host: 'mallorys.lan' }, undefined],
  ['nothing once its jump host leads elsewhere', { jumpHostIds: ['mallorys'] }, undefined],
  ["nothing that isn't a team's, which has what it needs", { teamId: null }, undefined],
])('a team host without a sign-in is offered %s', async (_, changes, expected) => {
  const entries = [made('any'), made('kept', here), made('theirs', here, { teamId: 't' })]
  entries.push(made('behind', hereBehindGate))
  useAccount.setState({ account: { userId: 'u' } as never })
  useVault.setState({ entries: new Map(entries.map(entry => [entry.entryId, entry])) })
  const mallorys = { ...gate, id: 'mallorys', host: 'mallorys.lan' }
  const web = { ...host, teamId: 't', ...changes }
  useHosts.setState({ hosts: new Map([web, gate, mallorys].map(host => [host.id, host])) })
  fakeShell((_, { hostname, port }) => `${hostname}:${port}`)
  expect(await likelyIdentity(web)).toBe(expected)
})
