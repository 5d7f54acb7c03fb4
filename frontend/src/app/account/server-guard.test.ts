// In a build that has a cloud, which no test of the real window can reach.
import { afterEach, beforeEach, expect, test, vi } from 'vitest'

import { fakeShell } from '@/bridge/fake-shell'
import { finishSignIn } from '@/features/account/sign-in'
import type { ServerAccount } from '@/features/account/store'

import { guardServerAccount } from './server-guard'

const url = vi.hoisted(() => {
  const apiUrl = 'https://cloud.example'
  const record = {
    environment: 'prod',
    apiUrl,
    releaseApiUrl: apiUrl,
    buildChannel: null,
    deeplinkScheme: 'velith',
  }
  vi.stubGlobal('__VELITH_ENVIRONMENT__', record)
  return apiUrl
})

const user = { id: 'u1', email: 'a@b.c' }
const account = {
  userId: 'u1',
  displayName: '',
  server: { mode: 'cloud', url, email: user.email },
} as ServerAccount
const copy = { userId: 'u1', remembered: true, hasOfflineSession: true, offlineExpiresAt: Infinity }

/** By route or command. A number is a status, a function is called. */
const usual: Record<string, unknown> = {
  'auth/get-session': { user, session: { expiresAt: 1 } },
  health: {},
  'account/terms': { required: false },
  'encryption/needs-recovery': { needsRecovery: false },
  'encryption/status': {},
  'encryption/data?deviceId=d': { offlinePermit: { issuedAt: 1, expiresAt: 2 } },
  km_get_user_id: () => Promise.reject('Not logged in'),
  keychain_has_token: true,
  cache_get_device_id: 'd',
  cache_get_local_startup_state: { localAccounts: [copy] },
  cache_try_restore_local_session_for_user: { success: true },
  local_vault_list: [],
  accounts_list: [],
}

function device(changes: Record<string, unknown>) {
  const asked: string[] = []
  fakeShell(async (command, args) => {
    const name = command === 'cloud_fetch' ? args.url.replace(`${url}/api/`, '') : command
    asked.push(name)
    const given = { ...usual, ...changes }[name] ?? null
    const answer = typeof given === 'function' ? await given(asked) : given
    if (command !== 'cloud_fetch') return answer
    return typeof answer === 'number'
      ? { status: answer, body: '' }
      : { status: 200, body: JSON.stringify(answer) }
  })
  return asked
}

async function outcome(of = account) {
  const running = guardServerAccount(of, () => true)
  await vi.advanceTimersByTimeAsync(5000)
  const { name, to } = (await running) as { name: string; to?: string }
  return to ?? name
}

beforeEach(() => {
  vi.useFakeTimers()
  for (const level of ['warn', 'error', 'info'] as const)
    vi.spyOn(console, level).mockImplementation(() => {})
})
afterEach(() => void vi.useRealTimers())

const cut = () => Promise.reject('Request failed: cut')
const down = { 'auth/get-session': cut, health: cut }
const refused = (reason: string) => ({ cache_try_restore_local_session_for_user: { success: false, reason } })
const expired = { cache_get_local_startup_state: { localAccounts: [{ ...copy, offlineExpiresAt: 1 }] } }

test.each<[string, Record<string, unknown>, string]>([
  ['all is well', {}, 'unlocked'],
  ['the server is down', down, 'unlocked'],
  [
    'it is down and nothing is kept',
    { ...down, cache_get_local_startup_state: { localAccounts: [] } },
    '/auth/sign-in',
  ],
  ['the session has ended', { 'auth/get-session': null }, 'session ended'],
  [
    'it ends a moment later',
    {
      'auth/get-session': (asked: string[]) =>
        asked.includes('encryption/status') ? null : usual['auth/get-session'],
      'encryption/status': 401,
    },
    'session ended',
  ],
  ['something on the way refuses a question', { 'encryption/status': 401 }, 'unlocked'],
  ['terms are due', { 'account/terms': { required: true } }, '/auth/terms'],
  [
    'the password was reset',
    { 'encryption/needs-recovery': { needsRecovery: true } },
    '/recovery/decrypt-vault',
  ],
  ['nobody can tell whether it was', { 'encryption/needs-recovery': 500 }, 'unlocked'],
  [
    'the words were never saved',
    { 'encryption/status': { needsRecoveryKeyConfirmation: true } },
    '/recovery/generate?firstTime=',
  ],
  [
    'the vault was never made',
    { ...refused('no_offline_session'), 'encryption/status': { needsSetup: true } },
    '/encryption-setup?firstTime=true',
  ],
  ['the offline copy was tampered with', refused('offline_session_tampered'), 'password'],
  [
    'the session key is gone',
    { cache_try_restore_local_session_for_user: () => Promise.reject('SEK not found') },
    'password',
  ],
  [
    'the permit has expired and the server gives another',
    {
      cache_try_restore_local_session_for_user: (asked: string[]) =>
        asked.includes('cache_store_offline_session')
          ? { success: true }
          : { reason: 'offline_permit_expired' },
    },
    'unlocked',
  ],
])('when %s', async (_, changes, expected) => {
  device(changes)
  expect(await outcome()).toBe(expected)
})

test('after the first silence the server is asked nothing more', async () => {
  const asked = device({ 'auth/get-session': () => new Promise(() => {}) })
  expect(await outcome()).toBe('unlocked')
  expect(asked.filter(name => !name.includes('_'))).toEqual(['auth/get-session'])
})

test('an account of another server is not asked for at this one', async () => {
  const asked = device({})
  expect(await outcome({ ...account, server: { ...account.server, url: 'https://own.example' } })).toBe(
    '/auth/sign-in',
  )
  expect(asked).toEqual([])
})

test('an expired copy goes, unless the server answers with an error', async () => {
  for (const [session, isDeleted] of [
    [cut, true],
    [503, false],
  ] as const) {
    const asked = device({ ...expired, 'auth/get-session': session })
    expect(await outcome()).toBe('/auth/sign-in')
    expect(asked.includes('cache_delete_offline_session')).toBe(isDeleted)
  }
})

test.each<[Record<string, unknown>, string]>([
  [{ 'account/terms': { required: true } }, '/auth/terms?flow=f'],
  [
    { accounts_list: [{ userId: 'u1', authOrigin: 'https://own.example' }] },
    'This account is saved on this device for a different server',
  ],
  [
    { local_vault_list: [{ userId: 'u1', displayName: 'Laptop' }] },
    'Open Laptop on this device and finish "Create cloud account…" there.',
  ],
  [
    { 'auth/get-session': null },
    'velith could not keep the session in the keyring. Unlock the keyring and try again.',
  ],
])('a sign-in with %j opens and deletes nothing', async (changes, expected) => {
  const asked = device(changes)
  expect(await finishSignIn('u1', 'f').catch(failure => failure.message)).toBe(expected)
  expect(asked.filter(name => /^km_login|delete/.test(name))).toEqual([])
})
