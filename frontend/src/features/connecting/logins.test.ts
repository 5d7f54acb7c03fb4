import { beforeEach, expect, test, vi } from 'vitest'

import type { TypedLogin } from '@/bridge/commands.gen'
import { fakeShell } from '@/bridge/fake-shell'

import { useAccount } from '../account/store'
import { useHosts } from '../hosts/store'
import type { Host } from '../hosts/types'
import { useVault, type Entry } from '../records/vault-store'
import { keepLogin, loginsTo, questionFor, saveLogin } from './logins'

const login = { username: 'ada', authType: 'none', loginDigest: '1' } as const
const host = { id: 'web', name: 'web', host: 'web.lan', port: 22, ...login } as Host
const typedFor = (host: Host) => ({
  host,
  isForAgents: false,
  target: host,
  username: 'ada',
  password: 'mistyped',
  keep: false,
  storedIn: undefined,
})
const about = (host: Host) => ({ host, target: host })
const put = (host: Host) => useHosts.setState({ hosts: new Map([[host.id, host]]) })

const identityFor = async (host: Host, isForAgent = false) =>
  (await loginsTo(host, isForAgent)).logins.overrideIdentityId
const lackingTo = async (target: Host) => (await loginsTo(target, false)).lacking
const typedTo = async (target: Host, isForAgent = false) => (await loginsTo(target, isForAgent)).typed

/** What the back end keeps. */
let kept: TypedLogin[]

const backEnd = (command: string, { input, hostId, identityId, hostname }: Record<string, any>) => {
  if (command === 'vm_list_logins') return kept
  if (command === 'fingerprint_hostname_hash') return hostname
  if (command === 'vm_keep_login')
    kept.push({ ...input, identityId: input.identityId ?? `typed ${kept.length}` })
  else if (command === 'vm_forget_login')
    kept = kept.filter(login => login.hostId !== hostId || login.identityId !== identityId)
  else if (command === 'vm_note_stored_login') for (const login of kept) login.isStored = true
  else return { rows: [] }
}

beforeEach(() => {
  kept = []
  fakeShell(backEnd)
  useAccount.setState({ account: { userId: 'u' } as never })
  put(host)
})

const mine = { entryId: 'mine', label: 'ada', username: 'ada', sshKeyId: 'key' } as Entry
const ours = { entryId: 'ours', label: 'ops', username: 'ops', teamId: 't' } as Entry

test.each<[string, Partial<Host>, object]>([
  ['a password of its own', { authType: 'password', passwordLength: 6 }, { storedIn: 'host' }],
  [
    'an identity of its own',
    { authType: 'identity', identityId: 'mine' },
    { storedIn: mine, refusal: { of: 'expiredKey', key: 'laptop' } },
  ],
  [
    'a key',
    { authType: 'publicKey', sshKeyId: 'key' },
    { storedIn: 'host', refusal: { of: 'expiredKey', key: 'laptop' } },
  ],
  ["a team's password", { authType: 'password', passwordLength: 6, teamId: 't' }, { storedIn: undefined }],
  ["a team's identity", { authType: 'identity', identityId: 'ours' }, { storedIn: undefined }],
  [
    "somebody's own identity, named by a team's host",
    { authType: 'identity', identityId: 'mine', teamId: 't' },
    { storedIn: undefined },
  ],
])('when %s is refused, a new login replaces it only where nobody else reads it', async (_, login, asked) => {
  const key = { entryId: 'key', label: 'laptop', certValidBefore: 1 } as Entry
  useVault.setState({ entries: new Map([mine, ours, key].map(entry => [entry.entryId, entry])) })
  const question = await questionFor({
    ...about({ ...host, ...login }),
    refusal: { identityId: undefined },
  })
  expect(question).toMatchObject({ refusal: { of: 'login' }, ...asked })
})

test('a key that the host accepts goes along with the password that it wants as well', async () => {
  const key = { entryId: 'key', label: 'laptop' } as Entry
  useVault.setState({ entries: new Map([[key.entryId, key]]) })
  const guarded = { ...host, authType: 'publicKey', sshKeyId: 'key' } as Host
  put(guarded)
  const refusal = { identityId: undefined, acceptedKey: true }
  const asked = await questionFor({ ...about(guarded), refusal })
  expect(asked).toMatchObject({ refusal: undefined, acceptedKey: key })

  const login = { ...typedFor(guarded), key }
  await keepLogin(login)
  expect(kept).toMatchObject([{ password: 'mistyped', sshKeyId: 'key' }])
  expect(
    await questionFor({ ...about(guarded), refusal: { ...refusal, identityId: 'typed 0', login } }),
  ).toMatchObject({ refusal: { of: 'passwordAfterKey', key: 'laptop' }, acceptedKey: key })
  expect(kept).toEqual([])
})

test('a key that was refused still goes ahead of the password that is typed instead', async () => {
  const keyKeptFor = async (key: Entry) => {
    useVault.setState({ entries: new Map([[key.entryId, key]]) })
    const locked = { ...host, id: 'locked', authType: 'publicKey', sshKeyId: 'key' } as Host
    put(locked)
    await keepLogin({ ...typedFor(locked), storedIn: 'host' })
    return (kept.at(-1) as { sshKeyId?: string }).sshKeyId
  }
  const key = { entryId: 'key', label: 'laptop', entryType: 'ssh-key', keyType: 'ed25519' } as Entry
  expect(await keyKeptFor(key)).toBe('key')
  expect(await keyKeptFor({ ...key, keyType: 'sk-ssh-ed25519@openssh.com' })).toBeUndefined()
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
  const login = { ...typedFor(own), identityId: 'mine', keep: true, storedIn: 'host' } as const
  await keepLogin(login)
  saveLogin(login)
  await vi.waitFor(() =>
    expect(JSON.stringify(calls)).toContain('INSERT INTO cache_user_host_auth_overrides'),
  )
  expect(calls.map(({ command }) => command)).not.toContain('host_update_and_encrypt')
})

test('what was typed makes way for what was stored of it, so that an edit of that counts at once', async () => {
  vi.stubGlobal('navigator', {
    ...navigator,
    locks: { request: async (_name: string, _mode: object, work: () => void) => work() },
  })
  const { calls } = fakeShell((command, args) =>
    command === 'cache_execute_sql_batch' ? [] : backEnd(command, args),
  )
  const login = { ...typedFor(host), identityId: 'mine', keep: true }
  await keepLogin(login)
  expect(await identityFor(host)).toBe('mine')
  saveLogin(login)
  saveLogin(login) // by another tab that has connected with it
  await vi.waitFor(async () => expect(await identityFor(host)).toBeUndefined()) // the fake one stores nothing
  expect(calls.filter(({ command }) => command === 'cache_execute_sql_batch')).toHaveLength(1)
})

test('a jump host is asked for like the target, and both logins wait until they have worked', async () => {
  const target = { ...host, id: 'db', name: 'db', authType: 'password', jumpHostIds: ['web'] } as Host
  useHosts.setState({ hosts: new Map([host, target].map(host => [host.id, host])) })
  expect(await lackingTo(target)).toBe(host)
  const jumpLogin = { ...typedFor(host), target }
  await keepLogin(jumpLogin)
  expect(await lackingTo(target)).toBe(target)

  const login = typedFor(target)
  await keepLogin(login)
  expect(await typedTo(target)).toEqual([jumpLogin, login])
  const refusal = { identityId: 'typed 0', login: jumpLogin }
  expect(await questionFor({ host, target, refusal })).toMatchObject({ refusal: { of: 'login' } })
  expect(await typedTo(target)).toEqual([login])
})

test("agents get what was typed for them, and of the person's own only a login of the usual user", async () => {
  const typeForAgent = async (target: Host, username: string) =>
    keepLogin({ ...(await questionFor({ host, target }, true)), username, password: 'secret' })
  await typeForAgent({ ...host, id: 'db' }, 'root') // the agent goes only through the host
  expect(await identityFor(host)).toBe('typed 0')
  expect(await identityFor(host, true)).toBeUndefined()
  await typeForAgent(host, 'root')
  expect(await identityFor(host, true)).toBe('typed 1')
  expect(await identityFor(host)).toBe('typed 0')
  kept = []
  await keepLogin(typedFor(host))
  expect(await identityFor(host, true)).toBe('typed 0')
  await questionFor({ ...about(host), refusal: { identityId: 'typed 0' } }, true) // refused in the agent's terminal
  expect(await identityFor(host)).toBeUndefined()
})

test('only a login that a connection has tried is stored, and none that was forgotten or left by a locked vault', async () => {
  const login = { ...typedFor(host), isForAgents: true, keep: true }
  await keepLogin(login)
  expect(await typedTo(host, true)).toEqual([login])
  expect(await typedTo(host)).toEqual([]) // the person signs in with another
  const [row] = kept.splice(0)
  expect(await typedTo(host, true)).toEqual([])
  kept = [row!]
  useAccount.setState({ account: null as never })
  expect(await typedTo(host, true)).toEqual([])
})

test.each([
  ["one's own host", null],
  ["a team's host", 't'],
])('what was typed serves %s only by the same way', async (_, teamId) => {
  const web = { ...host, teamId, jumpHostIds: ['gate'] }
  const reachedBy = (address: string) =>
    useHosts.setState({
      hosts: new Map([web, { ...host, id: 'gate', host: address }].map(host => [host.id, host])),
    })
  reachedBy('gate.lan')
  await keepLogin(typedFor(web))
  expect(await identityFor(web)).toBe('typed 0')
  reachedBy('moved.lan')
  expect(await identityFor(web)).toBeUndefined()
})
