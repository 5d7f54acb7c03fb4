import assert from 'node:assert/strict'
import { readdirSync, writeFileSync } from 'node:fs'
import { after, before, test } from 'node:test'

import { data, lockKeyring, unlockKeyring } from './device.mjs'
import { openWindow, until } from './driver.mjs'
import { press } from './person.mjs'

let window
const restart = async () => {
  await window?.close()
  window = await openWindow()
  await window.canBeUsed()
}
before(restart)
after(() => window.close())

const names = async () => (await window.call('local_vault_list')).map(vault => vault.displayName).sort()

async function create(name) {
  await window.type('Name (optional)', name)
  await window.click('switch', 'Protect with a password')
  await window.click('button', 'Create local account')
}

async function fromMenu(account, item) {
  await window.click('button', `Account ${account}`)
  await window.click('menuitem', item)
}

async function deleteAccount() {
  await window.click('button', 'Delete account…')
  await window.click('checkbox', 'Delete this account and everything in it.')
  await window.click('button', 'Delete account')
  await window.sees('Account deleted')
}

test('an account without a password shows no recovery key, and the next start asks nothing', async () => {
  await create('Home')
  await window.sees('No hosts yet')
  const login = { username: 'root', authType: 'none' }
  await window.storeRecord('cache_encrypted_host', { name: 'router', host: '10.0.0.1', port: 22, ...login })
  await restart()
  await window.sees('router')
  assert.equal(await window.run(() => location.pathname), '/hosts')
})

test('a second account has hosts of its own, and there is no room for a third', async () => {
  await fromMenu('Home', 'Other accounts')
  await window.click('link', 'Use without an account')
  await create('Work')
  await window.sees('No hosts yet')
  await fromMenu('Work', 'Other accounts')
  await window.click('link', 'Use without an account')
  await create('Third')
  await window.sees(
    'This device already holds two accounts. Whether one is removed is for its owner to decide',
  )
  await window.click('link', 'Back')
  await window.click('button', 'Home')
  await window.sees('router')
  assert.deepEqual(await names(), ['Home', 'Work'])
})

test('an account loses its name and is deleted, and the other one stays', async () => {
  await fromMenu('Home', 'Account settings')
  await window.type('Name', 'Flat')
  press('Escape')
  await window.sees('Name saved')
  await fromMenu('Flat', 'Account settings')
  await window.type('Name', ' ')
  press('Return')
  assert.deepEqual(await until(names, all => !all.includes('Flat')), ['Work', null])
  await deleteAccount()
  assert.deepEqual(await names(), ['Work'])
  await window.click('button', 'Work')
  await window.sees('No hosts yet')
})

test('a vault whose password is forgotten can be taken off the device', async () => {
  await fromMenu('Work', 'Other accounts')
  await window.click('link', 'Use without an account')
  await window.type('Name (optional)', 'Forgotten')
  for (const field of ['Password', 'Confirm password']) await window.type(field, 'Okapi!0815')
  await window.click('button', 'Create local account')
  await window.sees('They open the vault only together with its keyring')
  await window.click('checkbox', 'I have saved my recovery key.')
  await window.click('button', 'Continue')
  await window.click('button', 'Ask for the password')
  await window.sees('No hosts yet')
  const login = { username: 'root', authType: 'none' }
  await window.storeRecord('cache_encrypted_host', { name: 'router', host: '10.0.0.1', port: 22, ...login })
  await restart()
  await window.click('button', 'Other accounts')
  await window.click('button', 'Remove from this device')
  await window.sees('gone for good: 1 entry that is only on this device.')
  await window.click('button', 'Remove')
  assert.deepEqual(await until(names, all => all.length === 1), ['Work'])
  await window.click('button', 'Work')
  await window.sees('No hosts yet')
})

test('with a locked keyring nobody is offered a new vault, and the old one opens once it is unlocked', async () => {
  await window.close()
  lockKeyring()
  window = await openWindow()
  await window.canBeUsed()
  await window.sees('which must be running and unlocked')
  assert.doesNotMatch(await window.run(() => document.body.innerText), /Create|without an account/)

  await unlockKeyring()
  await window.click('button', 'Try again')
  await window.sees('No hosts yet')
})

test('the last account takes old copies of the cache along, and another one can follow', async () => {
  writeFileSync(`${data}/cache.db.set-aside-1`, 'old')
  await fromMenu('Work', 'Account settings')
  await deleteAccount()
  assert.ok(!readdirSync(data).some(name => name.includes('set-aside')))
  // A device that has nothing yet is where most backups are wanted.
  await window.click('link', 'Restore a backup')
  await window.sees('First make the vault that it goes into.')
  await create('New')
  await window.sees('Brings the entries of a velith backup into your personal workspace')
  await restart()
  await window.sees('No hosts yet')
  assert.deepEqual(await names(), ['New'])
})

test('what takes long to load says so in the middle of the window', async () => {
  const off = await window.run(async () => {
    const port = Object.getPrototypeOf(webkit.messageHandlers.velith)
    const { postMessage } = port
    port.postMessage = function (message) {
      if (!message.includes('\0local_vault_list\0')) postMessage.call(this, message)
    }
    history.pushState({}, '', '/auth/sign-in')
    dispatchEvent(new PopStateEvent('popstate', { state: {} }))
    const find = () => document.querySelector('main [role=status]')
    while (!find()?.innerText) await new Promise(requestAnimationFrame)
    const content = document.createRange()
    content.selectNodeContents(find())
    const { left, right } = content.getBoundingClientRect()
    return (left + right - innerWidth) / 2
  })
  assert.ok(Math.abs(off) < 20, `${off} pixels off`)
})
