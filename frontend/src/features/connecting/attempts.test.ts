import { expect, test } from 'vitest'

import { fakeShell } from '@/bridge/fake-shell'

import { useAccount } from '../account/store'
import { useHosts } from '../hosts/store'
import type { Host } from '../hosts/types'
import { useVault } from '../records/vault-store'
import { connectInput, wasRefused } from './attempts'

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

test('a jump host without a login gets the identity that somebody has chosen for it', async () => {
  fakeShell((command, args) =>
    command === 'cache_execute_sql' && args.params[1] === 'gate'
      ? { rows: [{ identityId: 'mine' }] }
      : { rows: [] },
  )
  const hosts = [
    { id: 'web', authType: 'none', jumpHostIds: ['gate', 'plain', 'unknown'] },
    { id: 'gate', authType: 'none' },
    { id: 'plain', authType: 'publicKey' },
    { id: 'unknown', authType: 'none' },
  ] as Host[]
  useAccount.setState({ account: { userId: 'u' } as never })
  useHosts.setState({ hosts: new Map(hosts.map(host => [host.id, host])) })
  useVault.setState({ entries: new Map([['mine', { entryId: 'mine' } as never]]) })
  expect((await connectInput(hosts[0]!, 'c', undefined)).jumpOverrideIdentityIds).toEqual({ gate: 'mine' })
})
