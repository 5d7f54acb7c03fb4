// A local vault becomes an account of a server, against a server that lies and with a change of mind in between.
import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'

import { anotherDevice, openWindow, until } from './driver.mjs'
import { focusIsOn, press, step, write } from './person.mjs'
import {
  beginUpgrade,
  chooseServer,
  fromAccountMenu,
  signIn,
  enterCode,
  fillUpgrade,
  isAt,
  isOpen,
  mailedCode,
  makeLocalVault,
  saveWords,
  useServer,
} from './server-account.mjs'
import { startRelay, startStandIn } from './stand-in.mjs'

const anna = { email: 'anna@example.com', password: 'Quagga!4711' }

let standIn, relay, window, userId
before(async () => {
  standIn = await startStandIn()
  relay = await startRelay(standIn)
  window = await openWindow()
  userId = await makeLocalVault(window, anna.password, 'zebra-host')
})
after(() => window.close())

const asked = route => relay.requests.filter(({ path }) => path === `/api/encryption/${route}`)

test('the vault stays on the device when the server says yes and keeps nothing', async () => {
  await beginUpgrade(window)
  await useServer(window, relay.url)
  await focusIsOn(window, 'Email')
  await step(window, 'shift+Tab')
  assert.equal(await window.run(() => document.activeElement.value), 'Laptop')
  press('ctrl+a')
  write('Anna')
  await until(() => window.run(() => document.activeElement.value === 'Anna')) // the driver can overtake keys
  await fillUpgrade(window, { ...anna, password: 'not this one' })
  await window.sees('This is not the password of this account.')

  relay.fault = ({ method, path }) =>
    method === 'POST' && path.startsWith('/api/encryption/') && { status: 200, body: '{}' }
  await window.type("This account's password", anna.password)
  await enterCode(
    window,
    await mailedCode(standIn, anna.email, 'email-verification', () => press('Return', 'Return')),
  )
  await window.sees("The server did not keep the vault's key. This account stays on this device.")
  assert.equal((await window.call('local_vault_list')).length, 1)
  const signUps = relay.requests.filter(({ path }) => path.endsWith('register/finish'))
  assert.deepEqual(
    signUps.map(({ body }) => JSON.parse(body).name),
    ['Anna'],
  )

  await fillUpgrade(window, { ...anna, email: 'other@example.com' })
  await window.sees(`started with ${anna.email}. Use that email to finish it.`)
})

test('after "Stop upgrade" and a new recovery key, the old one on the server is not marked as saved', async () => {
  relay.fault = ({ path }) => path.endsWith('confirm-recovery-key') && 'cut'
  await fillUpgrade(window, anna)
  await window.sees('The server could not be reached')
  await window.click('button', 'Cancel')
  await window.click('tab', 'Security')
  await window.sees('the server already has its recovery key')
  await window.click('button', 'Stop cloud upgrade…')
  await window.click('button', 'Stop upgrade')
  await window.click('button', 'New recovery key…')
  await window.type('Confirm with your password', anna.password)
  await window.click('button', 'Create recovery key')
  await saveWords(window, 'Done')
  await window.sees('Recovery key saved')

  relay.fault = () => {}
  const confirmations = asked('confirm-recovery-key').length
  await window.click('tab', 'Account')
  await window.click('button', 'Create cloud account…')
  await fillUpgrade(window, anna)
  await isAt(window, '/recovery/generate')
  assert.equal(asked('confirm-recovery-key').length, confirmations)
  await saveWords(window)
})

test('it ends as the same account, with its entries still on the device alone', async () => {
  await isOpen(window)
  await window.sees('zebra-host')
  await window.sees('Your entries are still only on this device')
  assert.deepEqual(await window.call('local_vault_list'), [])
  const [account] = await window.call('accounts_list')
  assert.deepEqual(
    [account.userId, account.serverMode, account.personalSyncMode, account.deviceOnlyEntries],
    [userId, 'standalone', 'device', 1],
  )
  assert.ok(!relay.requests.some(({ path }) => path.startsWith('/api/hosts')))
  await window.close()
  window = await openWindow()
  await window.sees('zebra-host')
})

test('after "Sync my entries" another device has the hosts, by the password that the vault always had', async t => {
  await window.canBeUsed()
  await fromAccountMenu(window, 'Account settings')
  await window.click('tab', 'Sync')
  await window.click('switch', 'Sync my entries')
  await window.sees('Use the same settings on all your devices?')
  const device = await anotherDevice()
  const other = await device.openWindow()
  t.after(() => other.close().then(device.close))
  await chooseServer(other, standIn.url)
  await signIn(other, anna)
  await other.sees('zebra-host')
})
