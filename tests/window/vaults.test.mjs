import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'

import { openWindow } from './driver.mjs'

let window
const start = async () => {
  window = await openWindow()
  await window.canBeUsed() // a page that still starts would find the new vaults, and open one by itself
}
const restart = async () => {
  await window.close()
  await start()
}
before(start)
after(() => window.close())

const call = (command, args) => window.call(command, args)
const vault = (command, input) => call(`km_local_vault_${command}`, { input })
const lock = () => call('km_logout')

const password = '12345678'
const wrongPassword = 'Wrong password'
const wrongWords = 'This recovery key does not open this vault'
let userId
let words

test('a new vault is there with its name, and after a restart', async () => {
  assert.equal(await vault('create', { password: '1234567' }), 'A password needs at least 8 characters')
  const created = await vault('create', { password, displayName: '  Laptop ' })
  userId = created.userId
  words = created.recoveryKeyMnemonic
  assert.match(userId, /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/)
  assert.equal(words.split(' ').length, 24)
  assert.equal(await call('km_get_user_id'), userId)
  await restart()
  const [{ createdAt, updatedAt, ...listed }] = await call('local_vault_list')
  assert.equal(createdAt, updatedAt)
  assert.deepEqual(listed, { userId, displayName: 'Laptop', hasPassword: true, recoveryConfirmed: false })
  const [{ serverMode, profile, remembered }] = await call('accounts_list')
  assert.deepEqual(
    { serverMode, profile, remembered },
    { serverMode: 'local', profile: { email: '', name: 'Laptop', image: null }, remembered: false },
  )
})

test('it opens with its password alone', async () => {
  assert.equal(await call('km_get_user_id'), 'Not logged in')
  for (const [input, answer] of [
    [{ password: '87654321' }, wrongPassword],
    [{ password: null }, 'This vault is protected by a password'],
    [{ userId: 'u1', password }, 'No local account with this id on this device'],
    [{ password }, null],
  ])
    assert.equal(await vault('unlock', { userId, ...input }), answer)
  assert.equal(await call('km_get_user_id'), userId)
})

test('it opens by itself where that was chosen', async () => {
  const restored = () => call('km_local_vault_restore_session', { userId })
  const session = await call('sek_store_session', { userId })
  assert.deepEqual([session.encryptedDekLocal.length, session.sekNonce.length], [64, 16])
  await call('cache_store_remembered_session', { userId, ...session, createdAt: Date.now() })
  await restart()
  assert.deepEqual(await restored(), { success: true, reason: null })
  assert.equal(await call('cache_get_active_user_id'), userId)
  assert.equal(await call('sek_disable_auto_unlock', { userId }), null)
  assert.equal(await call('cache_delete_remembered_session', { userId }), null)
  await restart()
  assert.deepEqual(await restored(), { success: false, reason: 'no_remembered_session' })
})

test('of two password changes the first one wins', async () => {
  const passwords = ['first one', 'second one']
  const answers = await Promise.all(
    passwords.map(newPassword =>
      vault('change_password', { userId, currentPassword: password, newPassword }),
    ),
  )
  const winner = answers.indexOf(null)
  const changedMeanwhile = 'The password of this account changed meanwhile. Try again with the current one.'
  assert.ok([changedMeanwhile, wrongPassword].includes(answers[1 - winner]), answers)
  assert.equal(await vault('unlock', { userId, password: passwords[1 - winner] }), wrongPassword)
  assert.equal(await vault('unlock', { userId, password: passwords[winner] }), null)
})

test('its words open it when the password is lost', async () => {
  await lock()
  const recover = recoveryKeyMnemonic =>
    vault('recover', { userId, recoveryKeyMnemonic, newPassword: password })
  assert.equal(await recover(`${'abandon '.repeat(11)}about`), wrongWords)
  assert.equal(await recover(words), null)
  const newWords = await call('km_local_vault_new_recovery_key', { userId, password })
  assert.equal(await recover(words), wrongWords)
  assert.equal(await recover(newWords), null)
})

test('a vault without a password opens on its device with none', async () => {
  assert.equal(await vault('create', {}), "Another account's vault is open. Lock it first.")
  await lock()
  const { userId } = await vault('create', {})
  await restart()
  for (const [password, answer] of [
    ['x', wrongPassword],
    ['', null],
    [undefined, null],
  ])
    assert.equal(await vault('unlock', { userId, password }), answer)
  await lock()
  assert.equal(await vault('create', {}), 'account_limit_reached')
})
