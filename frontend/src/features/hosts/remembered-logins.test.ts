import { expect, test, vi } from 'vitest'

import { fakeShell } from '@/bridge/fake-shell'

import { useAccount } from '../account/store'
import { useVault } from '../records/vault-store'
import { rememberedLogin } from './remembered-logins'
import { useHosts } from './store'
import type { Host } from './types'

const host = { id: 'web', host: 'web.lan', port: 22, username: 'ada', authType: 'none' } as Host
const withPassword = { ...host, authType: 'password', passwordLength: 6 } as const
const withoutIdentity = { ...host, authType: 'identity' } as const
const withIdentity = { ...host, authType: 'identity', identityId: 'theirs' } as const
const here = 'ada@web.lan:22'

test.each([
  ['a host without a login', host, { addressHash: here, beforeStored: 0 }, true],
  ['a host that names no identity', withoutIdentity, { addressHash: here, beforeStored: 0 }, true],
  ['another user', { ...host, username: 'root' }, { addressHash: here, beforeStored: 0 }, false],
  ['another address', { ...host, host: 'db.lan' }, { addressHash: here, beforeStored: 0 }, false],
  ['another port', { ...host, port: 2222 }, { addressHash: here, beforeStored: 0 }, false],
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
  useHosts.setState({ hosts: new Map([['web', record]]) })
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
