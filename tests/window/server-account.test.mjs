import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { after, before, test } from 'node:test'

import { logs } from './device.mjs'
import { openWindow, until } from './driver.mjs'
import { press } from './person.mjs'
import {
  addHost,
  chooseServer,
  fillSignIn,
  fromAccountMenu,
  isAt,
  isOpen,
  saveWords,
  signIn,
  signUp,
} from './server-account.mjs'
import { startRelay, startStandIn } from './stand-in.mjs'
import { refuse } from './windows.mjs'

const anna = { email: 'anna@example.com', password: 'Quagga!4711', name: 'Anna' }
const stateFolder = `${process.env.HOME}/server`
const serverState = () => readFileSync(`${stateFolder}/state.json`, 'utf8')
const secrets = [anna.password, 'zebra-host', '10.77.0.1']

let standIn, relay, window
const restart = async () => {
  await window?.close()
  window = await openWindow()
}
before(async () => {
  standIn = await startStandIn(`--state=${stateFolder}`)
  relay = await startRelay(standIn)
  await restart()
})
after(() => window.close())

const asked = path => relay.requests.filter(request => request.path === path)

test('a fresh device chooses a server and makes an account there', async () => {
  await chooseServer(window, relay.url)
  secrets.push(await signUp(window, standIn, anna))
  const [{ serverMode, personalSyncMode, hasOfflineSession }] = await window.call('accounts_list')
  assert.deepEqual([serverMode, personalSyncMode, hasOfflineSession], ['standalone', 'synced', true])
  assert.equal(asked('/api/auth/email-otp/send-verification-otp').length, 1)
  await addHost(window, 'zebra-host')
})

test('with auto-unlock it opens though the server is silent, and each start with the server renews the permit', async () => {
  const permitEnd = async () => (await window.call('accounts_list'))[0].offlineExpiresAt
  relay.fault = () => 'silence'
  await restart()
  await isOpen(window)
  await window.sees('zebra-host')
  const before = await permitEnd()
  relay.fault = () => {}
  // Another name, as if it had been changed on the server.
  relay.afterServer = request =>
    void (
      request.path === '/api/auth/get-session' && (request.answer = request.answer.replace('"Anna"', '"Ann"'))
    )
  await restart()
  await isOpen(window)
  await until(permitEnd, end => end > before)
  await window.find('button', 'Account Ann')
  relay.afterServer = () => {}
})

test('once locked it opens only with its password, which only the server can check', async () => {
  relay.fault = () => 'cut'
  await fromAccountMenu(window, 'Lock')
  await window.sees("The server can't be reached.")
  await window.click('button', 'Lock')
  const unlock = async password => {
    await window.type('Password', password)
    await window.click('button', 'Unlock')
  }
  await unlock(anna.password)
  await window.sees('Your password could not be checked. Please try again; confirming it needs the server.')
  relay.fault = () => {}
  await window.reload()
  // An expired permit is renewed in this way, while the vault is still locked.
  const [{ userId }] = await window.call('accounts_list')
  const url = `${relay.url}/api/encryption/data?deviceId=d`
  const { body } = await window.call('selfhosted_fetch', { url, method: 'GET', headers: {}, userId })
  assert.equal(JSON.parse(body).offlinePermit.deviceId, 'd')
  await unlock('not this one')
  await window.sees('Incorrect password. Please try again.')
  await unlock(anna.password)
  await isOpen(window)
  await window.sees('zebra-host')
})

test('its password is changed, its recovery key replaced, and a backup takes the new password', async () => {
  await fromAccountMenu(window, 'Account settings')
  await window.sees(anna.email)
  await window.click('tab', 'Security')
  await window.click('button', 'Change password…')
  await window.sees('Your other devices are signed out, and what runs there ends.')
  await window.type('Current password', anna.password)
  secrets.push((anna.password = 'Okapi!0815'))
  await window.type('New password', anna.password)
  await window.type('Confirm new password', anna.password)
  await window.click('button', 'Change password')
  await window.sees('Password changed')

  await window.click('button', 'New recovery key…')
  await window.type('Confirm with your password', anna.password)
  await window.click('button', 'Create recovery key')
  secrets.push(await saveWords(window, 'Done'))
  await window.sees('Recovery key saved')

  await window.click('tab', 'Backup & import')
  await window.click('button', 'Export…')
  await window.type('Backup password', 'a long backup password')
  await window.type('Confirm backup password', 'a long backup password')
  await window.type('Your account password', anna.password)
  press('Return')
  await window.sees('Backup of 1 entry saved')
})

test('after signing out only the right password opens it, and Enter twice signs in once', async () => {
  await window.reload()
  await fromAccountMenu(window, 'Sign out')
  await isAt(window, '/auth/sign-in')
  assert.equal(asked('/api/auth/sign-out').at(-1).status, 200)
  const before = asked('/api/auth/opaque/login/start').length
  await fillSignIn(window, { ...anna, password: secrets[0] })
  await window.sees('Incorrect email or password.')
  await window.type('Password', anna.password)
  press('Return', 'Return')
  await isOpen(window)
  await window.sees('zebra-host')
  assert.equal(asked('/api/auth/opaque/login/start').length, before + 2)
})

test('the server has learnt no secret, and no token is with the page or in a log', async () => {
  const atServer = serverState() + JSON.stringify(relay.requests)
  for (const secret of secrets) assert.ok(!atServer.includes(secret), secret)

  const tokens = new Set(
    relay.requests.flatMap(({ headers }) => headers.authorization?.slice('Bearer '.length) ?? []),
  )
  assert.ok(tokens.size >= 3)
  const userId = await window.call('km_get_user_id')
  const url = `${relay.url}/api/auth/get-session`
  const answer = await window.call('selfhosted_fetch', { url, method: 'GET', headers: {}, userId })
  assert.match(answer.body, /"token":"velith-session:/)
  const onDevice = [
    JSON.stringify(answer),
    await window.run(() => JSON.stringify([localStorage, sessionStorage])),
    await window.call('cache_load_offline_session', { userId }),
    logs(),
  ].join()
  for (const secret of [...tokens, ...secrets]) assert.ok(!onDevice.includes(secret), secret)
})

test('a device that was signed out from afar no longer opens offline; one whose session was merely lost does', async () => {
  for (const [action, end] of [
    ['lose-sessions', () => isOpen(window)],
    ['end-sessions', () => isAt(window, '/auth/sign-in')],
  ]) {
    await refuse(window, 'keychain_delete_token')
    await standIn.test('account', { email: anna.email, action })
    await window.run(() => void dispatchEvent(new Event('online')))
    await isAt(window, '/auth/sign-in')
    relay.fault = () => 'cut'
    await restart()
    await end()
    relay.fault = () => {}
    await window.reload()
    await isAt(window, '/auth/sign-in')
    await signIn(window, anna)
  }
})

test('a device from which its last account was removed can begin again', async () => {
  await fromAccountMenu(window, 'Sign out')
  await window.click('button', 'Remove from this device')
  await window.click('button', 'Remove')
  await until(() => window.run(() => document.querySelector('h1')?.textContent === 'Sign in'))
  assert.deepEqual(await window.call('accounts_list'), [])
  await signIn(window, anna)
  await restart()
  await window.sees('zebra-host')
})
