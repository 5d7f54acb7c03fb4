// The ways back into an account: after a kill, a forgotten password, an ended session, a link.
import assert from 'node:assert/strict'
import { spawnSync } from 'node:child_process'
import { after, before, test } from 'node:test'

import { openWindow, program, until } from './driver.mjs'
import {
  addHost,
  answerAutoUnlock,
  chooseServer,
  enterCode,
  fillSignIn,
  fillSignUp,
  isAt,
  isOpen,
  mailedCode,
  saveWords,
} from './server-account.mjs'
import { startRelay, startStandIn } from './stand-in.mjs'

const anna = { email: 'anna@example.com', password: 'Quagga!4711' }

let standIn, relay, window, words
before(async () => {
  standIn = await startStandIn()
  relay = await startRelay(standIn)
  window = await openWindow()
})
after(() => window.close())

const onServer = action => standIn.test('account', { email: anna.email, action })

/** The server does what is asked at that path, and the program is killed before it hears of it. */
async function killAt(path, action) {
  let isReached = false
  relay.afterServer = request => request.path === path && (isReached = true) && new Promise(() => {})
  await action()
  await until(() => isReached)
  await window.kill()
  relay.afterServer = () => {}
  window = await openWindow()
  await window.canBeUsed()
}

test('a set-up that was killed goes on at the next sign-in', async () => {
  await chooseServer(window, relay.url)
  const code = await mailedCode(standIn, anna.email, 'email-verification', () => fillSignUp(window, anna))
  await killAt('/api/encryption/complete-setup', () => enterCode(window, code))
  await fillSignIn(window, anna)
  await isAt(window, '/recovery/generate')
  words = await saveWords(window)
  await answerAutoUnlock(window, true)
  await isOpen(window)
  await addHost(window, 'zebra-host')
})

test('a sign-in link is refused while a vault is open', async () => {
  spawnSync(program, [(await onServer('sign-in-link')).url])
  await window.sees('Sign out before you use a sign-in link.')
  assert.ok(!relay.requests.some(({ path }) => path === '/api/oauth/exchange'))
})

test('a session that has ended leads to the sign-in page, and a forgotten password to the recovery words', async () => {
  await onServer('end-sessions')
  await window.reload()
  await isAt(window, '/auth/sign-in')
  assert.equal(await window.call('km_is_logged_in'), false)

  await window.click('link', 'Forgot password?')
  await window.sees('You will need your 24 recovery words.')
  await window.type('Email', anna.email)
  const code = await mailedCode(standIn, anna.email, 'forget-password', () =>
    window.click('button', 'Send code'),
  )
  anna.password = 'Okapi!0815'
  await window.type('Verification code', code)
  await window.type('New password', anna.password)
  await window.type('Confirm new password', anna.password)
  await window.click('button', 'Set new password')

  const recover = async words => {
    await window.type('Recovery key', words)
    await window.click('button', 'Recover and unlock')
  }
  await recover(`${'abandon '.repeat(23)}art`)
  await window.sees('This recovery key does not open this vault.')
  const numbered = words.split(' ').map((word, i) => `${i + 1}. ${word}`)
  await recover(numbered.with(11, '12. zebrra').join(', '))
  await window.sees('A word is misspelt, or not in its place.')
  relay.fault = ({ path }) => path === '/api/encryption/complete-recovery' && 'lose-answer'
  await recover(numbered.join(', '))
  await window.sees('The server could not be reached')
  relay.fault = () => {}
  await window.click('button', 'Recover and unlock')
  await isOpen(window)
  await window.sees('zebra-host')
})

test('a link proves no password, and a second factor is asked for each time', async () => {
  await onServer('end-sessions')
  await onServer('require-second-factor')
  await window.reload()
  await isAt(window, '/auth/sign-in')
  spawnSync(program, ['velith://auth/callback?error=denied'])
  await window.sees('The sign-in link was refused.')

  const { url } = await onServer('sign-in-link')
  const secondFactor = async action =>
    enterCode(window, await mailedCode(standIn, anna.email, 'second-factor', action))
  await secondFactor(() => spawnSync(program, [url]))
  await isAt(window, '/auth/sign-in')
  assert.equal(await window.call('km_is_logged_in'), false)
  await secondFactor(() => fillSignIn(window, anna))
  await isOpen(window)
  await window.sees('zebra-host')
})
