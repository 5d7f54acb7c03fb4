import assert from 'node:assert/strict'
import { cpSync, mkdirSync, readdirSync, rmSync } from 'node:fs'
import { after, before, test } from 'node:test'

import { data, keyringDocument, storeKeyringDocument } from './device.mjs'
import { openWindow } from './driver.mjs'

let window
const restart = async (...args) => {
  await window?.close()
  window = await openWindow(...args)
}
before(() => restart())
after(() => window.close())

const startUpState = () => window.call('cache_get_local_startup_state')
const tampered = { activeUserId: null, tampered: true, localAccounts: [] }
const untouched = { ...tampered, tampered: false }

test('a new device has an id and no accounts', async () => {
  const id = await window.call('cache_get_device_id')
  assert.match(id, /^[0-9a-f]{32}$/)
  await restart()
  assert.equal(await window.call('cache_get_device_id'), id)
  assert.deepEqual(await startUpState(), untouched)
  assert.deepEqual(await window.call('accounts_list'), [])
  assert.deepEqual(await window.call('local_vault_list'), [])
})

test('nobody becomes active who is neither known nor signed in', async () => {
  const userId = 'nobody'
  assert.equal(await window.call('cache_set_active_user_pending', { userId }), 'Unknown account')
  assert.equal(await window.call('cache_set_active_user_verified', { userId }), 'Not logged in')
  assert.equal(await window.call('cache_clear_active_user'), null)
  assert.match(keyringDocument(), /"version":3,"device_state_revision":1\}$/)
})

test('a cache that was turned back names no active account until one is written again', async () => {
  const copy = `${data}/copy`
  const cacheFiles = () => readdirSync(data).filter(name => name.startsWith('cache.db'))
  await window.close()
  mkdirSync(copy)
  for (const name of cacheFiles()) cpSync(`${data}/${name}`, `${copy}/${name}`)

  await restart('--account=u1')
  assert.equal(await window.call('cache_set_active_user_verified', { userId: 'u1' }), null)
  assert.deepEqual(await startUpState(), { ...untouched, activeUserId: 'u1' })
  await window.close()
  for (const name of cacheFiles()) rmSync(`${data}/${name}`)
  cpSync(copy, data, { recursive: true })

  await restart()
  assert.deepEqual(await startUpState(), tampered)
  assert.equal(await window.call('cache_get_active_user_id'), null)
  assert.equal(
    await window.call('accounts_remove', { userId: 'u1' }),
    'Active account pointer failed verification; not removing',
  )
  assert.equal(await window.call('cache_clear_active_user'), null)
  assert.deepEqual(await startUpState(), untouched)
})

test('an account that signed in is remembered with its server until it is removed', async () => {
  await window.close()
  const server = 'http://127.0.0.1:9'
  const document = JSON.parse(keyringDocument())
  storeKeyringDocument(JSON.stringify({ ...document, servers: { [server]: { u1: { token: 't' } } } }))
  await restart('--account=u1')
  const profile = { email: 'u@example.com', name: null, image: null }
  const account = { userId: 'u1', authUrl: server, serverMode: 'standalone', selfHostedUrl: server, profile }
  assert.equal(await window.call('accounts_record', account), null)

  await restart()
  const [entry, ...others] = await window.call('accounts_list')
  assert.deepEqual(others, [])
  assert.deepEqual([entry.userId, entry.authOrigin, entry.profile], ['u1', server, profile])
  assert.equal(await window.call('keychain_has_token', { userId: 'u1' }), true)
  assert.equal(await window.call('accounts_remove', { userId: 'u1' }), null)
  assert.deepEqual(await window.call('accounts_list'), [])
  assert.doesNotMatch(keyringDocument(), /"u1"|"servers"/)
})
