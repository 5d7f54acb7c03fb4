// Choosing a server, and two accounts on one device.
import assert from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import { after, before, test } from 'node:test'

import { data } from './device.mjs'
import { openWindow, until } from './driver.mjs'
import { focusIsOn } from './person.mjs'
import {
  addHost,
  answerAutoUnlock,
  beginUpgrade,
  saveWords,
  enterCode,
  fillSignUp,
  fromAccountMenu,
  isAt,
  isOpen,
  mailedCode,
  signUp,
  useServer,
} from './server-account.mjs'
import { startRelay, startStandIn } from './stand-in.mjs'

const anna = { email: 'anna@example.com', password: 'Quagga!4711', name: 'Anna' }
const moved = { email: 'test@example.com', password: 'Tapir!2024' }

let standIn, relay, window
before(async () => {
  standIn = await startStandIn()
  relay = await startRelay(standIn)
  window = await openWindow()
  await window.openVault()
  await addHost(window, 'local-host')
})
after(() => window.close())

async function showsOnly(host, other) {
  await window.sees(host)
  await window.canBeUsed()
  assert.ok(!(await window.run(() => document.body.innerText)).includes(other))
}

test('an address that is no velith server locks nobody out', async () => {
  await fromAccountMenu(window, 'Add account')
  await window.click('button', 'Choose a server')
  await useServer(window, 'http://example.com')
  await window.sees('Use https://, or http:// only on this computer.')
  await useServer(window, 'http://127.0.0.1:1')
  await window.sees('No velith server answers at http://127.0.0.1:1. Failed to connect')

  const other = await startRelay(standIn)
  other.fault = ({ path }) => path === '/api/version' && { status: 404 }
  await useServer(window, other.url.replace('http:', 'https:'))
  await window.sees("That port doesn't speak HTTPS")
  await useServer(window, other.url)
  await window.sees('Can’t connect yet')
  await window.click('button', 'Open Test')
  await showsOnly('local-host', 'Can’t connect yet')
  await fromAccountMenu(window, 'Add account')
  await window.click('button', 'Choose another server')
  await useServer(window, relay.url)
  await window.find('button', 'Sign in')
  await focusIsOn(window, 'Email')
})

test('each account shows its own hosts, and the server hears nothing while the local one is open', async () => {
  await signUp(window, standIn, anna)
  await window.sees('Account added')
  await addHost(window, 'server-host')
  await showsOnly('server-host', 'local-host')

  await fromAccountMenu(window, 'Test')
  await showsOnly('local-host', 'server-host')
  await window.close()
  const heard = relay.requests.length
  window = await openWindow()
  await isOpen(window)
  await addHost(window, 'another-host')
  assert.deepEqual(relay.requests.slice(heard), [])

  await fromAccountMenu(window, 'Anna')
  await showsOnly('server-host', 'local-host')
})

test('new terms come first once the server asks for them', async () => {
  await standIn.test('account', { email: anna.email, action: 'require-terms' })
  const isTerms = ({ path }) => path === '/api/account/terms'
  await window.reload()
  await window.find('button', 'Read the terms')
  await until(() =>
    window.run(() => document.querySelector('form [aria-busy], form button:disabled') === null),
  )
  await window.click('button', 'Accept and continue')
  await showsOnly('server-host', 'local-host')
  assert.equal(relay.requests.filter(isTerms).at(-1).status, 200)
})

test('a server of another version closes no terminal unasked', async () => {
  relay.fault = ({ path }) => path === '/api/version' && { status: 404 }
  await window.reload()
  await window.sees('Can’t connect yet')
  const config = { title: 'work', tabType: 'ssh', status: 'connected', metadata: {} }
  const { id: tabId } = await window.call('session_create_tab', { windowId: null, config })
  for (const way of ['Choose another server', 'Open Test']) {
    await window.click('button', way)
    await window.sees('Close 1 open terminal?')
    await window.click('button', 'Cancel')
    await window.vanishes('[role=alertdialog]')
  }
  await window.call('session_close_tab', { tabId })
  relay.fault = () => {}
  await showsOnly('server-host', 'Can’t connect yet')
})

test('a third account is signed out again, and a signed-out one can be taken off the device', async () => {
  await fromAccountMenu(window, 'Sign out')
  const bert = { email: 'bert@example.com', password: 'Okapi!0815' }
  await enterCode(
    window,
    await mailedCode(standIn, bert.email, 'email-verification', () => fillSignUp(window, bert)),
  )
  await window.sees('This device already holds two accounts.')
  const signOuts = relay.requests.filter(({ path }) => path === '/api/auth/sign-out')
  assert.deepEqual(
    signOuts.map(({ status }) => status),
    [200, 200],
  )

  await window.click('link', 'Back')
  await window.click('button', 'Remove from this device')
  await window.click('button', 'Remove')
  await until(
    () => window.call('accounts_list'),
    accounts => accounts.length === 1,
  )
  await window.click('button', 'Test')
  await window.sees('local-host')
})

test('a vault without a password gets one, and a recovery key, when it moves to a server', async () => {
  await window.canBeUsed()
  await beginUpgrade(window)
  const fill = async (email, password) => {
    await window.type('Email', email)
    await window.type('Password for the cloud account', password)
    await window.type('Confirm password', password)
    await window.click('button', 'Create cloud account')
  }
  await fill(anna.email, anna.password)
  await window.sees('This email already has an account.')
  await enterCode(
    window,
    await mailedCode(standIn, moved.email, 'email-verification', () => fill(moved.email, moved.password)),
  )
  await isAt(window, '/recovery/generate')
  await saveWords(window)
  await answerAutoUnlock(window, false)
  await window.sees('local-host')
})

test('whoever needs a server for their password is told that it does not answer', async () => {
  relay.fault = () => 'cut'
  await window.close()
  window = await openWindow()
  await window.sees('The server could not be reached')
  const fields = await window.run(() => [...document.querySelectorAll('input')].map(({ value }) => value))
  assert.ok(fields.includes(moved.email))
  relay.fault = () => {}
  await window.type('Password', moved.password)
  await window.click('button', 'Sign in')
  await isOpen(window)

  await fromAccountMenu(window, 'Add account')
  await window.find('button', 'Sign in')
  await window.openVault()
  relay.fault = () => 'cut'
  await fromAccountMenu(window, 'Test')
  await window.sees("The server of that account can't be reached.")
  await window.click('button', 'Cancel')
  relay.fault = () => {}
})

test('damaged settings shut nobody out of an account on their own server', async () => {
  await window.close()
  writeFileSync(`${data}/settings.local.json`, '{')
  window = await openWindow()
  await isOpen(window)
  await fromAccountMenu(window, 'Test')
  await window.type('Password', moved.password)
  await window.click('button', 'Unlock')
  await isOpen(window)
  await window.find('button', 'Account Test')
  assert.equal(
    (await window.call('accounts_list')).find(({ isActive }) => isActive)?.serverMode,
    'standalone',
  )
})
