// One account on two devices, each in its real window.
import assert from 'node:assert/strict'
import { spawnSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { after, before, test } from 'node:test'
import { isDeepStrictEqual } from 'node:util'

import { chooseFile } from './desktop.mjs'
import { data, logs, output, run, xdotool } from './device.mjs'
import { anotherDevice, openWindow, until } from './driver.mjs'
import { answer, dialogIsGone, fromRowMenu, rowsOf } from './lists.mjs'
import { focusIsOn, hasPrompt, openSettings, pick, press } from './person.mjs'
import { chooseServer, isAt, isOpen, signIn, signUp } from './server-account.mjs'
import { startServer } from './server.mjs'
import { startRelay, startStandIn } from './stand-in.mjs'

const anna = { email: 'anna@example.com', password: 'Quagga!4711' }
const hostPassword = 'top.secret'
const stateFolder = mkdtempSync(`${process.env.HOME}/server-`)

let standIn, line, other, ssh, words, a, b, canBeFull
before(async () => {
  mkdirSync(data, { recursive: true })
  canBeFull = spawnSync('mount', ['-t', 'tmpfs', '-o', 'size=150m', 'tmpfs', data]).status === 0
  ;[standIn, other, ssh] = await Promise.all([
    startStandIn(`--state=${stateFolder}`),
    anotherDevice(),
    startServer(),
  ])
  ssh.changePassword(hostPassword)
  line = await startRelay(standIn)
  ;[a, b] = await Promise.all([openWindow(), other.openWindow()])
  await Promise.all([chooseServer(a, line.url), chooseServer(b, standIn.url)])
  words = await signUp(a, standIn, anna)
})
after(async () => {
  ssh.stop()
  await Promise.all([a.close(), b.close()])
  await other.close()
  if (canBeFull) run('umount', ['-l', data])
})

async function addHost(window, name, address = 'zebra.example') {
  await window.click('button', 'New host')
  for (const field of Object.entries({ Name: name, Address: address, User: 'anna', Password: hostPassword }))
    await window.type(...field)
  await window.click('button', 'Add host')
  await dialogIsGone(window)
}

async function rename(window, from, to) {
  await fromRowMenu(window, from, 'Edit')
  await window.type('Name', to)
  await window.click('button', 'Save')
  await showAll(window)
}

async function showAll(window) {
  await dialogIsGone(window)
  await window.click('link', 'Hosts')
}

/** Whichever is selected. */
const shows = (window, ...names) =>
  until(
    () => rowsOf(window),
    rows => rows.join().replaceAll('*', '') === names.join(),
  )

function setDown(isDown) {
  line.isDown = isDown
  line.cut()
}

test('a second device has the hosts with their passwords, and follows each change by itself', async () => {
  await addHost(a, 'okapi.1')
  await a.find('button', 'Synced')
  await signIn(b, anna)
  await shows(b, 'okapi.1')
  const [{ id }] = await b.call('host_list_cached')
  assert.equal((await b.call('host_get_data', { hostId: id, includePassword: true })).password, hostPassword)

  await addHost(b, 'tapir')
  await shows(a, 'okapi.1', 'tapir')
  await rename(a, 'tapir', 'gecko')
  await shows(b, 'gecko', 'okapi.1')
  await fromRowMenu(b, 'gecko', 'Delete')
  await b.click('button', 'Delete host')
  await showAll(b)
  await shows(a, 'okapi.1')
})

test('what was added without the server outlasts a restart and arrives when the server is back', async () => {
  setDown(true)
  await addHost(a, 'zebu')
  await a.find('button', 'Offline')
  await until(async () => (await a.call('accounts_list'))[0].pendingChanges === 1)
  await a.close()
  a = await openWindow()
  await isOpen(a)
  await shows(a, 'okapi.1', 'zebu')
  setDown(false)
  await shows(b, 'okapi.1', 'zebu')
  await a.find('button', 'Synced')
})

test('of two renames the first wins, and the other can be restored', async () => {
  setDown(true)
  await rename(a, 'zebu', 'zebu of A')
  await rename(b, 'zebu', 'zebu of B')
  await until(async () => (await b.call('accounts_list'))[0].pendingChanges === 0)
  setDown(false)
  await shows(a, 'okapi.1', 'zebu of B')
  await a.click('button', 'Sync needs attention')
  await a.sees('Changed on another device first')
  await a.click('button', 'Restore')
  await a.sees('which becomes a kept copy here.')
  const id = output('xdotool', 'getactivewindow')
  await rename(b, 'zebu of B', 'zebu again')
  await until(
    () => a.call('host_list_cached'),
    hosts => hosts.some(({ name }) => name === 'zebu again'),
  )
  xdotool('windowactivate', '--sync', id)
  press('Tab', 'Return')
  await a.sees('This entry was changed or moved meanwhile. Try again.')
  press('Return')
  await shows(b, 'okapi.1', 'zebu of A')
  await a.sees('Replaced by a copy that was restored')
  await a.find('button', 'Discard')
  press('Escape')
  await dialogIsGone(a)
})

test('a host key that one device has trusted is listed on the other, and can be removed there', async () => {
  await addHost(a, 'web', `127.0.0.1:${ssh.port}`)
  await shows(a, 'okapi.1', 'web', 'zebu of A')
  await pick(a, 'web')
  await a.click('button', 'Trust and connect')
  await hasPrompt(a, 'web')

  await b.click('link', 'Fingerprints')
  await shows(b, '127.0.0.1')
  await b.use('textbox', 'Search fingerprints', field =>
    b.ask('POST', `${field}/value`, { text: '\ue015\ue017' }),
  ) // Down, Delete
  await b.click('button', 'Remove')
  await b.sees('No fingerprints yet')
  await until(async () => (await a.call('fingerprint_list_all')).length === 0)
})

test('a restore that finds the disk full stores nothing, and the next one reaches both devices', async t => {
  if (!canBeFull) return t.skip('no disk can be mounted here')
  const hosts = window =>
    window.query('SELECT "id", "payloadNonce", "source" FROM cache_encrypted_host ORDER BY "id"')
  // More than fits into the room that the database already has.
  const large = {
    host: 'large.example',
    port: 22,
    username: 'anna',
    authType: 'none',
    notes: 'x'.repeat(100_000),
  }
  for (let i = 0; i < 60; ++i) await a.storeRecord('cache_encrypted_host', { name: `large ${i}`, ...large })
  await a.reload()
  await openSettings(a, 'Backup & import')
  await a.click('button', 'Export…')
  await a.click('radio', 'Only entries on this device')
  const password = 'a long password'
  await a.type('Backup password', password)
  await a.type('Confirm backup password', password)
  await a.type('Your account password', anna.password)
  press('Return')
  await a.sees('Backup of 60 entries saved')
  const before = await hosts(a)

  await a.click('button', 'Import…')
  await focusIsOn(a, 'Choose file…')
  press('Return')
  const downloads = `${process.env.HOME}/Downloads`
  await chooseFile('Choose a velith backup', `${downloads}/${readdirSync(downloads)[0]}`)
  await answer(a, 'Backup password', password)
  await a.click('switch', 'Also copies of the 60 entries that you still have')
  await a.find('button', 'Import 60 entries')
  spawnSync('dd', ['if=/dev/zero', `of=${data}/filler`, 'bs=64k'])
  await a.click('button', 'Import 60 entries')
  await a.sees('The disk is full.')
  assert.deepEqual(await hosts(a), before)

  rmSync(`${data}/filler`)
  await a.click('button', 'Import 60 entries')
  await a.sees('60 entries imported')
  const synced = (await hosts(a)).filter(({ source }) => source === 'cloud')
  assert.equal(synced.length, before.length)
  await until(
    () => hosts(b),
    now => isDeepStrictEqual(now, synced),
  )
  await a.find('button', 'Synced')
  press('Escape')
  await dialogIsGone(a)
})

test('the server never hears a secret, and no log holds a session token', () => {
  const state = readFileSync(`${stateFolder}/state.json`, 'utf8')
  const heard = state + JSON.stringify(line.requests)
  // Each has a character that Base64 lacks: five letters alone can come up by chance in what is sealed.
  for (const secret of ['okapi.1', 'zebra.example', hostPassword, anna.password, words.slice(0, 20)])
    assert.ok(!heard.includes(secret), secret)
  const logged = logs()
  for (const token of Object.keys(JSON.parse(state).sessions)) assert.ok(!logged.includes(token))
})

test('a session that the server has ended leads to the sign-in page', async () => {
  await standIn.test('account', { email: anna.email, action: 'end-sessions' })
  await Promise.all([a, b].map(window => isAt(window, '/auth/sign-in')))
})
