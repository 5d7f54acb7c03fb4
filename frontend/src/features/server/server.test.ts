import { afterEach, beforeEach, expect, test, vi } from 'vitest'

import { fakeShell } from '@/bridge/fake-shell'

import { useSettingsStore } from '../settings/settings-store'
import { readAddress } from './address'
import { checkServerCompatibility } from './compatibility'
import { ask, request, UnreachableError, withServerAccess } from './request'
import { getSession } from './session'
import { setOwner, useServerStore } from './store'

const answering = (status: number, body: string) => fakeShell(() => ({ status, headers: {}, body }))

beforeEach(() => {
  useSettingsStore.setState({ serverMode: 'standalone', selfHostedUrl: 'https://own.example/' })
  setOwner('u1', 'server')
})
afterEach(() => void vi.useRealTimers())

test.each([
  [' Own.Example:8443 ', 'https://own.example:8443'],
  ['localhost:3000', 'https://localhost:3000'],
  ['http://127.0.0.1:3000/', 'http://127.0.0.1:3000'],
  ['http://own.example', 'Use https://, or http:// only on this computer.'],
  ['ftp://localhost', 'Use https://, or http:// only on this computer.'],
  ['own.example/velith', 'Give the address without a path.'],
  ['https://own.example@other.example', 'Give the address without a path.'],
  ['', 'Give an address such as sync.example.com.'],
])('the address "%s" gives %s', (typed, expected) => {
  const { server, fault } = readAddress(typed)
  expect(server?.url ?? fault).toBe(expected)
})

const contract = (theirs: number, needed: number) =>
  JSON.stringify({ apiContractVersion: theirs, minSupportedClientContractVersion: needed })

test.each([
  [200, contract(101, 101), undefined],
  [200, contract(100, 102), 'server-too-old'],
  [200, contract(150, 102), 'client-too-old'],
  [200, '<html>', 'server-too-old'],
  [200, 'null', 'server-too-old'],
  [404, contract(101, 101), 'server-too-old'],
  [503, '', undefined],
])('a version of %i %s is %s', async (status, body, verdict) => {
  answering(status, body)
  const outcome = await checkServerCompatibility()
  expect('verdict' in outcome ? outcome.verdict : undefined).toBe(verdict)
})

test('nothing is sent for a local account, unless it is moving, nor without a server', async () => {
  const { calls } = answering(200, '{}')
  setOwner('u1', 'local')
  await expect(request('/api/sync')).rejects.toThrow(
    'This account has no server; it works only on this device',
  )
  await withServerAccess(() => request('/api/sync'))
  setOwner(null)
  useSettingsStore.setState({ serverMode: 'cloud' })
  await expect(request('/api/sync')).rejects.toThrow(UnreachableError)
  expect(calls).toMatchObject([
    {
      command: 'selfhosted_fetch',
      args: { url: 'https://own.example/api/sync', userId: 'u1', timeout: 31_000 },
    },
  ])
})

test('only silence and a failed line count as unreachable', async () => {
  fakeShell(() => Promise.reject('Failed to read response: cut'))
  await expect(request('/api/sync')).rejects.toThrow('The server could not be reached: cut')
  fakeShell(() => Promise.reject('Account mismatch'))
  await expect(request('/api/sync')).rejects.toBe('Account mismatch')
  vi.useFakeTimers()
  fakeShell(() => new Promise(() => {}))
  const silent = request('/api/sync', { timeout: 5000 }).catch(failure => failure)
  await vi.advanceTimersByTimeAsync(5000)
  expect(await silent).toMatchObject({ timedOut: true })
})

test("a page in a server's place is neither a success nor the end of a session", async () => {
  answering(200, '<html>')
  await expect(ask('/api/sync')).rejects.toThrow("The server's answer to /api/sync can't be read.")
  await expect(getSession('u1')).rejects.toThrow()
  answering(401, '{"code":"UNAUTHORIZED"}')
  await expect(getSession('u1')).rejects.toThrow()
  answering(200, 'null')
  expect(await getSession('u1')).toBe('lost')
  answering(401, '{"code":"SESSION_REVOKED"}')
  expect(await getSession('u1')).toBe('revoked')
})

test('an answer over which the window would stand still is not read', async () => {
  answering(200, `[${'[],'.repeat(10)}0]`)
  expect(await ask('/api/shares')).toHaveLength(11)
  answering(200, `[${'[],'.repeat(2_000_000)}0]`)
  await expect(ask('/api/shares')).rejects.toThrow("can't be read")

  const name = `\\"${','.repeat(2_000_000)}\\`
  answering(200, JSON.stringify([{ name }, name, 1]))
  expect(await ask('/api/shares')).toEqual([{ name }, name, 1])
  answering(200, `["",${'[],'.repeat(2_000_000)}""]`)
  await expect(ask('/api/shares')).rejects.toThrow("can't be read")

  const parse = vi.spyOn(JSON, 'parse')
  for (const nested of ['[', '{"":']) {
    answering(200, nested.repeat(1_100_000))
    await expect(ask('/api/shares')).rejects.toThrow("can't be read")
    expect(parse.mock.calls.some(([text]) => text.startsWith(nested))).toBe(false)
  }
  parse.mockRestore()
})

test('terms that are due are noted only for the account that asked', async () => {
  answering(403, '{"error":"TERMS_ACCEPTANCE_REQUIRED"}')
  const late = request('/api/sync')
  setOwner('u2', 'server')
  await late
  expect(useServerStore.getState().termsRequired).toBe(false)
  await request('/api/sync')
  expect(useServerStore.getState().termsRequired).toBe(true)
})
