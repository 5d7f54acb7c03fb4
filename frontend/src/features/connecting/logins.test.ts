import { beforeEach, expect, test, vi } from 'vitest'

import { fakeShell } from '@/bridge/fake-shell'

import { useAccount } from '../account/store'
import { useHosts } from '../hosts/store'
import type { Host } from '../hosts/types'
import { useVault, type Entry } from '../records/vault-store'
import { agentTabs } from '../session/agent-tabs'
import { useSessionStore } from '../session/store'
import {
  chosenIdentity,
  firstWithoutLogin,
  identityFor,
  loadLogin,
  noteForwarding,
  questionFor,
  saveLogins,
  userTypedForAgents,
} from './logins'

const host = { id: 'web', name: 'web', username: 'ada', authType: 'none', loginDigest: '1' } as Host
const typedFor = (host: Host) => ({
  host,
  target: host,
  others: [],
  username: 'ada',
  password: 'mistyped',
  keep: false,
  storedIn: undefined,
})
const about = (host: Host) => ({ host, target: host })
const put = (host: Host) => useHosts.setState({ hosts: new Map([[host.id, host]]) })

/** Whose login the back end has loaded for the host. Another window may have typed it. */
let loadedUser: string

beforeEach(() => {
  loadedUser = 'ada'
  fakeShell(command => {
    if (command === 'vm_get_entry_data') return { metadata: { username: loadedUser } }
    return command === 'km_create_vault_entry' ? {} : { rows: [] }
  })
  useAccount.setState({ account: { userId: 'u' } as never })
  put(host)
})

test('what was typed for a host is forgotten when its address or login changes', async () => {
  const typed = { ...typedFor(host), password: 'secret' }
  expect(await identityFor(typed)).toBe('once:web')
  const renamed = { ...host, name: 'www' }
  put(renamed)
  expect(await chosenIdentity(renamed)).toBe('once:web')

  const changed = { ...host, loginDigest: '2' }
  put(changed)
  expect(await chosenIdentity(changed)).toBeUndefined()
  await expect(identityFor(typed)).rejects.toThrow('was changed meanwhile')
  put(host)
  expect(await chosenIdentity(host)).toBeUndefined()
})

test('what was typed for a host is forgotten with the last tab and forward that lead to it', async () => {
  const behind = { ...host, id: 'db', jumpHostIds: ['web'] }
  useHosts.setState({ hosts: new Map([host, behind].map(host => [host.id, host])) })
  const open = (...hostIds: string[]) =>
    useSessionStore.setState({
      state: { tabs: Object.fromEntries(hostIds.map(hostId => [hostId, { hostId, type: 'ssh' }])) } as never,
    })
  open('web', 'db')
  await identityFor(typedFor(host))
  open('db')
  noteForwarding(['db'])
  open()
  expect(await chosenIdentity(host)).toBe('once:web')
  open('web')
  noteForwarding([])
  open()
  expect(await chosenIdentity(host)).toBeUndefined()
})

test("another window's login for the same host is not taken for the one that was typed here", async () => {
  await identityFor(typedFor(host))
  expect(await chosenIdentity(host)).toBe('once:web')
  loadedUser = 'root'
  expect(await chosenIdentity(host)).toBeUndefined()
})

const mine = { entryId: 'mine', label: 'ada', username: 'ada', sshKeyId: 'key' } as Entry
const ours = { entryId: 'ours', label: 'ops', username: 'ops', teamId: 't' } as Entry

test.each<[string, Partial<Host>, object]>([
  ['a password of its own', { authType: 'password', passwordLength: 6 }, { storedIn: 'host' }],
  [
    'an identity of its own',
    { authType: 'identity', identityId: 'mine' },
    { storedIn: mine, refusedKey: 'laptop' },
  ],
  ['a key', { authType: 'publicKey', sshKeyId: 'key' }, { storedIn: 'host', refusedKey: 'laptop' }],
  ["a team's password", { authType: 'password', passwordLength: 6, teamId: 't' }, { storedIn: undefined }],
  ["a team's identity", { authType: 'identity', identityId: 'ours' }, { storedIn: undefined }],
  [
    "somebody's own identity, named by a team's host",
    { authType: 'identity', identityId: 'mine', teamId: 't' },
    { storedIn: undefined },
  ],
])('when %s is refused, a new login replaces it only where nobody else reads it', async (_, login, asked) => {
  const key = { entryId: 'key', label: 'laptop' } as Entry
  useVault.setState({ entries: new Map([mine, ours, key].map(entry => [entry.entryId, entry])) })
  const question = await questionFor({
    ...about({ ...host, ...login }),
    refusal: { identityId: undefined },
  })
  expect(question).toMatchObject({ refusedKey: undefined, ...asked })
})

test('a key that the host accepts goes along with the password that it wants as well', async () => {
  const { calls } = fakeShell(command => (command === 'km_create_vault_entry' ? {} : { rows: [] }))
  const key = { entryId: 'key', label: 'laptop' } as Entry
  useVault.setState({ entries: new Map([[key.entryId, key]]) })
  const guarded = { ...host, authType: 'publicKey', sshKeyId: 'key' } as Host
  put(guarded)
  const refusal = { identityId: undefined, acceptedKey: true }
  const asked = await questionFor({ ...about(guarded), refusal })
  expect(asked).toMatchObject({ wasRefused: false, refusedKey: undefined, acceptedKey: key })

  const login = { ...typedFor(guarded), key }
  const identityId = await identityFor(login)
  const sealed = calls.find(({ command }) => command === 'km_create_vault_entry')
  expect(JSON.stringify(sealed?.args)).toContain('sshKeyId')
  expect(await questionFor({ ...about(guarded), login, refusal: { ...refusal, identityId } })).toMatchObject({
    wasRefused: true,
    acceptedKey: key,
  })
})

test('a key that was refused still goes ahead of the password that is typed instead', async () => {
  const { calls } = fakeShell(command => (command === 'km_create_vault_entry' ? {} : { rows: [] }))
  const sealedFor = async (key: Entry) => {
    useVault.setState({ entries: new Map([[key.entryId, key]]) })
    const locked = { ...host, id: 'locked', authType: 'publicKey', sshKeyId: 'key' } as Host
    put(locked)
    await identityFor({ ...typedFor(locked), storedIn: 'host' })
    return JSON.stringify(calls.findLast(({ command }) => command === 'km_create_vault_entry')?.args)
  }
  const key = { entryId: 'key', label: 'laptop', entryType: 'ssh-key', keyType: 'ed25519' } as Entry
  expect(await sealedFor(key)).toContain('sshKeyId')
  expect(await sealedFor({ ...key, keyType: 'sk-ssh-ed25519@openssh.com' })).not.toContain('sshKeyId')
})

test("a password of one's own is remembered for oneself when its host was moved into a team meanwhile", async () => {
  vi.stubGlobal('navigator', {
    ...navigator,
    locks: { request: async (_name: string, _mode: object, work: () => void) => work() },
  })
  const { calls } = fakeShell(command =>
    command === 'cache_execute_sql_batch' ? [] : { rows: [{ id: 'web', teamId: 't' }] },
  )
  useVault.setState({ entries: new Map([[mine.entryId, mine]]) })
  const own = { ...host, authType: 'password', passwordLength: 6 } as Host
  put(own) // this window hasn't heard of the move yet
  saveLogins({ ...typedFor(own), identityId: 'mine', keep: true, storedIn: 'host' })
  await vi.waitFor(() =>
    expect(JSON.stringify(calls)).toContain('INSERT INTO cache_user_host_auth_overrides'),
  )
  expect(calls.map(({ command }) => command)).not.toContain('host_update_and_encrypt')
})

test('a jump host is asked for like the target, and both logins stay together until they have worked', async () => {
  const target = { ...host, id: 'db', name: 'db', authType: 'password', jumpHostIds: ['web'] } as Host
  useHosts.setState({ hosts: new Map([host, target].map(host => [host.id, host])) })
  expect(await firstWithoutLogin(target)).toBe(host)
  const jumpLogin = { ...typedFor(host), target }
  await identityFor(jumpLogin)
  expect(await firstWithoutLogin(target)).toBe(target)

  const ofTarget = await questionFor({ host: target, target, login: jumpLogin })
  expect(ofTarget).toMatchObject({ host: target, others: [jumpLogin], wasRefused: false })
  const login = { ...typedFor(target), others: ofTarget.others }
  const again = { host, target, login, refusal: { identityId: 'once:web' } }
  expect(await questionFor(again)).toMatchObject({ others: [login], wasRefused: true })
})

test('who lets an agent through a jump host has not let it work there', async () => {
  fakeShell(command => {
    if (command === 'vm_get_entry_data') return { metadata: { username: 'root' } }
    return command === 'km_create_vault_entry' ? {} : { rows: [] }
  })
  agentTabs.set('tab', { agentName: 'Bot' })
  const login = { ...typedFor(host), username: 'root' }
  await loadLogin('tab', { ...login, target: { ...host, id: 'db' } })
  expect(await chosenIdentity(host)).toBe('once:web')
  expect(await chosenIdentity(host, true)).toBeUndefined()
  expect(userTypedForAgents(host)).toBeUndefined()
  await loadLogin('tab', login)
  expect(await chosenIdentity(host, true)).toBe('once:web')
  expect(userTypedForAgents(host)).toBe('root')
})
