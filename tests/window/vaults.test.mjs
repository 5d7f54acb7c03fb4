import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'

import { openWindow } from './driver.mjs'

let window
const start = async () => void (window = await openWindow())
const restart = async () => {
  await window.close()
  await start()
}
before(start)
after(() => window.close())

const vault = (command, input) => window.call(`km_local_vault_${command}`, { input })
const signedIn = () => window.call('km_get_user_id')
const password = '12345678'

test('a vault opens again after it was locked, and after a restart', async () => {
  assert.equal(await vault('create', { password: '1234567' }), 'A password needs at least 8 characters')
  const { userId, recoveryKeyMnemonic } = await vault('create', { password, displayName: '  Laptop ' })
  assert.match(userId, /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/)
  assert.equal(recoveryKeyMnemonic.split(' ').length, 24)
  assert.equal(await signedIn(), userId)
  assert.equal(await window.call('km_get_dek_version'), 1)

  for (const close of [() => window.call('km_logout'), restart]) {
    await close()
    assert.equal(await signedIn(), 'Not logged in')
    for (const [input, answer] of [
      [{ password: '87654321' }, 'Wrong password'],
      [{ password: null }, 'This vault is protected by a password'],
      [{ userId: 'u1', password }, 'No local account with this id on this device'],
      [{ password }, null],
    ])
      assert.equal(await vault('unlock', { userId, ...input }), answer)
    assert.equal(await signedIn(), userId)
  }
})

test('a vault without a password opens on its device, with none', async () => {
  await window.call('km_logout')
  const { userId } = await vault('create', {})
  await restart()
  for (const [password, answer] of [
    ['x', 'Wrong password'],
    ['', null],
    [undefined, null],
  ])
    assert.equal(await vault('unlock', { userId, password }), answer)
  assert.equal(await vault('create', {}), "Another account's vault is open. Lock it first.")
  await window.call('km_logout')
  assert.equal(await vault('create', {}), 'account_limit_reached')
})
