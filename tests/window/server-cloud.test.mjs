// A build that has a cloud, which is the stand-in on this computer.
import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { after, before, test } from 'node:test'

import { run } from './device.mjs'
import { openWindow } from './driver.mjs'
import {
  addHost,
  beginUpgrade,
  enterCode,
  fillUpgrade,
  fromAccountMenu,
  isOpen,
  mailedCode,
  makeLocalVault,
  signUp,
} from './server-account.mjs'
import { startRelay, startStandIn } from './stand-in.mjs'

const anna = { email: 'anna@example.com', password: 'Quagga!4711', name: 'Anna' }
const bert = { email: 'bert@example.com', password: 'Okapi!0815' }

let standIn, cloud, window
const [key, cert] = ['key', 'cert'].map(name => `${process.env.HOME}/cloud.${name}`)
const start = async () => (window = await openWindow(`--cloud=${cloud.url}`, `--release-ca=${cert}`))
before(async () => {
  const subject = ['-subj', '/CN=cloud', '-addext', 'subjectAltName=IP:127.0.0.1']
  run('openssl', ['req', '-x509', '-newkey', 'ed25519', '-noenc', '-keyout', key, '-out', cert, ...subject])
  standIn = await startStandIn()
  cloud = await startRelay(standIn, { key: readFileSync(key), cert: readFileSync(cert) })
  await start()
})
after(() => window.close())

const termsAccepted = () =>
  cloud.requests
    .filter(({ path }) => path.endsWith('register/finish'))
    .map(({ body }) => JSON.parse(body).termsAccepted)

test('an account is made there, opens without it too, and is asked for new terms', async () => {
  await window.canBeUsed()
  await window.sees('On velith Cloud.')
  await signUp(window, standIn, anna)
  assert.deepEqual(termsAccepted(), [true])
  await addHost(window, 'zebra-host')
  await window.find('button', 'Synced')

  cloud.isDown = true
  cloud.cut()
  await window.close()
  await start()
  await isOpen(window)
  await window.sees('zebra-host')
  cloud.isDown = false

  await standIn.test('account', { email: anna.email, action: 'require-terms' })
  await window.close()
  await start()
  await window.find('button', 'Read the terms')
  await window.click('button', 'Accept and continue')
  await isOpen(window)
  await window.sees('zebra-host')
})

test('a local vault moves there beside it', async () => {
  await fromAccountMenu(window, 'Add account')
  await window.click('link', 'Use without an account')
  await makeLocalVault(window, bert.password, 'okapi-host')
  await beginUpgrade(window)
  await window.sees('On velith Cloud.')
  const code = await mailedCode(standIn, bert.email, 'email-verification', () => fillUpgrade(window, bert))
  await enterCode(window, code)
  await window.sees('Your entries are still only on this device')
  await window.sees('okapi-host')
  assert.deepEqual(termsAccepted(), [true, true])
  const accounts = await window.call('accounts_list')
  assert.deepEqual(
    accounts.map(({ serverMode }) => serverMode),
    ['cloud', 'cloud'],
  )
})
