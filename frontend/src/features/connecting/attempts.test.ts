import { expect, test, vi } from 'vitest'

import { lacksLogin, wasGivenUp, wasRefused } from '@/bridge/failure-texts'

import { fakeShell } from '@/bridge/fake-shell'

import { useAccount } from '../account/store'
import { useHosts } from '../hosts/store'
import type { Host } from '../hosts/types'
import { useVault, type Entry } from '../records/vault-store'
import { connectInput, hostOfFailure, questionAfter, recordUse } from './attempts'

const files = 'Failed to open SFTP session: SSH error: Connection failed: '
const password = 'Authentication failed: Password authentication failed'

test.each([
  ['Failed to connect: Authentication failed', true],
  [files + password, true],
  [
    `${files}Target "web" (ada@web:22, via gate): Authentication failed: Public key authentication failed`,
    true,
  ],
  [`${files}Authentication failed: The server takes none of this login's methods (password)`, true],
  [`${files}Authentication failed: Too many authentication failures`, true],
  ['Failed to connect: Authentication failed: The host accepted the key, but not the password.', true],
  [`${files}Jump host 1/1 "gate" (ada@gate:22): ${password}`, true],
  [`${files}Authentication failed: Socket error: disconnected`, false],
  ['Failed to connect: Authentication failed: Password required', false],
])('another login is offered after %s: %s', (failure, isOffered) => {
  expect(wasRefused(failure)).toBe(isOffered)
})

test("whoever can't give a host its key is asked for another login", () => {
  const failure = 'Failed to connect: Authentication failed: This host wants an SSH key, not just a password.'
  const asked = (teamId: string | null) => questionAfter({ id: 'web', teamId } as Host, failure, undefined)
  expect(asked(null)).toBeUndefined()
  expect(asked('of others')).toMatchObject({ refusal: { lacksKey: true } })
})

test('a refusal comes with what the host has said to it', () => {
  const failure = `Failed to connect: ${password}. The host said: "The account is "locked"."`
  const asked = questionAfter({ id: 'web' } as Host, failure, undefined)
  expect(asked).toMatchObject({ refusal: { said: 'The account is "locked".' } })
})

test.each([
  'Failed to connect: Authentication failed: SSH Key not loaded: gone. Load it first.',
  'Failed to open SFTP session: Not found: Identity not loaded: gone. Load it first.',
  `${files}Jump host 1/1 "gate": SSH Key not loaded: gone. Load it first. not found.`,
  `${files}Jump host 1/1 "gate": SSH error: Authentication failed: This team host uses a key or identity that is not in this team. Edit the host to copy it into the team, or use Connect as with your own identity.`,
])('a login is asked for after %s', failure => expect(lacksLogin(failure)).toBe(true))

test.each([
  [`${files}Jump host 1/2 "outer" (ada@gate:22): ${password}`, 'outer'],
  ['Failed to connect: Jump host 2/2 "gate": Authentication failed: Password required', 'gate'],
  ['Failed to connect: Target "Jump host 1/2 "x"" (ada@web:22, via gate): Authentication failed', 'web'],
  [
    `Failed to connect: Target "web" (ada@web:22, via gate): Authentication failed: x: Jump host 2/2 "y"`,
    'web',
  ],
  ['Failed to connect: Authentication failed', 'web'],
])('the question after %s is about %s', (failure, id) => {
  const hosts = [
    { id: 'web', jumpHostIds: ['gate'] },
    { id: 'gate', jumpHostIds: ['outer'] },
    { id: 'outer' },
  ]
  useHosts.setState({ hosts: new Map(hosts.map(host => [host.id, host as Host])) })
  expect(hostOfFailure(hosts[0] as Host, failure).id).toBe(id)
})

test.each([
  ['Failed to connect: Fingerprint verification failed: User rejected the new fingerprint', true],
  ['Failed to connect: No route to host', false],
])('nobody needs to hear that they cancelled: %s, %s', (failure, isTheirs) =>
  expect(wasGivenUp(failure)).toBe(isTheirs),
)

test('a jump host without a login gets the identity that somebody has chosen for it', async () => {
  fakeShell((command, args) =>
    command === 'cache_execute_sql' && args.params[1] === 'gate'
      ? { rows: [{ identityId: 'mine', addressHash: 'me@gate' }] }
      : command === 'fingerprint_hostname_hash'
        ? args.hostname
        : command === 'vm_list_logins'
          ? []
          : { rows: [] },
  )
  const hosts = [
    { id: 'web', authType: 'none', jumpHostIds: ['gate', 'plain', 'unknown'] },
    { id: 'gate', authType: 'none', username: 'me', host: 'gate', port: 22, loginDigest: 'gate 1' },
    { id: 'plain', authType: 'publicKey', sshKeyId: 'key' },
    { id: 'unknown', authType: 'none' },
  ] as Host[]
  useAccount.setState({ account: { userId: 'u' } as never })
  useHosts.setState({ hosts: new Map(hosts.map(host => [host.id, host])) })
  useVault.setState({ entries: new Map([['mine', { entryId: 'mine' } as never]]) })
  expect(await connectInput(hosts[0]!, 'c')).toMatchObject({
    lacking: { id: 'unknown' },
    input: { jumpOverrideIdentityIds: { gate: 'mine' }, loginDigests: { gate: 'gate 1' } },
  })
})

test.each([
  [undefined, ['gate', 'web', 'own']],
  ['ada', ['gate', 'web', 'ada', 'key']],
])('a sign-in with %s counts as a use of %j', async (identityId, used) => {
  vi.stubGlobal('navigator', {
    locks: { request: async (_name: string, _mode: object, work: () => void) => work() },
  })
  const { calls } = fakeShell(() => [])
  const hosts = [
    { id: 'web', authType: 'publicKey', sshKeyId: 'own', jumpHostIds: ['gate'] },
    { id: 'gate' },
  ] as Host[]
  const entries = [
    { entryId: 'own', entryType: 'ssh-key' },
    { entryId: 'key', entryType: 'ssh-key' },
    { entryId: 'ada', entryType: 'identity', sshKeyId: 'key' },
  ] as Entry[]
  useAccount.setState({ account: { userId: 'u' } as never })
  useHosts.setState({ hosts: new Map(hosts.map(host => [host.id, host])) })
  useVault.setState({ entries: new Map(entries.map(entry => [entry.entryId, entry])) })
  recordUse(hosts[0]!, identityId)
  const noted = () =>
    calls
      .filter(({ command }) => command === 'cache_execute_sql_batch')
      .flatMap(({ args }) => (args as { statements: { params: unknown[] }[] }).statements)
      .map(({ params }) => params[1])
  await vi.waitFor(() => expect(noted()).toEqual(used))
  const lastUsedAt = (id: string) => useHosts.getState().hosts.get(id)!.lastUsedAt!
  expect(lastUsedAt('web')).toBeGreaterThan(lastUsedAt('gate'))
})
