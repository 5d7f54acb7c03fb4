import { press } from '../../../tests/window/person.mjs'
import {
  answerAutoUnlock,
  beginUpgrade,
  enterCode,
  fillSignIn,
  fillUpgrade,
  fromAccountMenu,
  isOpen,
  mailedCode,
  makeLocalVault,
  saveWords,
} from '../../../tests/window/server-account.mjs'
import { startRelay, startStandIn } from '../../../tests/window/stand-in.mjs'
import { inWindow, large, small, take } from '../camera.mjs'

const anna = { email: 'anna@example.com', password: 'Quagga!4711' }
const standIn = await startStandIn()
const relay = await startRelay(standIn)
const codeOf = (type, action, email = anna.email) => mailedCode(standIn, email, type, action)

await inWindow(async window => {
  const whole = scene => take(window, scene, { themes: ['dark', 'light'], sizes: [large, small] })
  const once = scene => take(window, scene, { themes: ['dark'] })
  const seeing = async (text, scene, how = once) => {
    await window.sees(text)
    await how(scene)
  }
  /** The screen while the server keeps it waiting at that route, then as it is after the server's failure. */
  async function busyAndFailed(scene, route, action) {
    const [reached, released] = [Promise.withResolvers(), Promise.withResolvers()]
    relay.fault = ({ path }) => path.endsWith(route) && (reached.resolve(), released.promise)
    await action()
    await reached.promise
    await once(`${scene}-busy`)
    released.resolve({
      status: 503,
      body: '{"error":"The server is being restarted. Try again in a minute."}',
    })
    await seeing(route === 'health' ? 'status 503' : 'being restarted', `${scene}-error`)
    relay.fault = () => {}
  }
  const pressing = name => () => window.click('button', name)

  await makeLocalVault(window, anna.password, 'web-1')
  await fromAccountMenu(window, 'Add account')
  await seeing('Choose a server', 'sign-in-without-server')
  await window.click('button', 'Choose a server')
  await window.type('Server address', relay.url)
  await whole('server')
  await busyAndFailed('server', 'health', pressing('Use this server'))
  relay.fault = ({ path }) => path === '/api/version' && { status: 404 }
  await window.click('button', 'Use this server')
  await seeing('Can’t connect yet', 'incompatible', whole)
  relay.fault = () => {}

  await window.click('link', 'Create an account')
  await window.type('Name (optional)', 'Anna')
  await window.type('Email', anna.email)
  await window.type('Password', anna.password)
  await window.type('Confirm password', anna.password)
  await whole('sign-up')
  await busyAndFailed('sign-up', 'register/start', pressing('Create account'))
  const code = await codeOf('email-verification', pressing('Create account'))
  await seeing('Verify your email', 'verify-email', whole)
  await busyAndFailed('verify-email', 'verify-email', () => enterCode(window, code))
  await busyAndFailed('set-up', 'complete-setup', () => enterCode(window, code))
  await window.click('button', 'Try again')
  const words = await saveWords(window)
  await seeing('Turn on auto-unlock', 'auto-unlock')
  await answerAutoUnlock(window, false)
  await isOpen(window)

  await window.click('button', 'Account Anna')
  await once('menu')
  await window.click('menuitem', 'Account settings')
  await whole('settings')
  await window.click('tab', 'Security')
  await once('security')
  press('Escape')
  await fromAccountMenu(window, 'Lock')
  await seeing('Unlock Anna', 'unlock', whole)

  await window.click('link', 'Forgot password?')
  await seeing('24 recovery words', 'forgot-password', whole)
  await busyAndFailed('forgot-password', 'send-verification-otp', pressing('Send code'))
  await window.type('Verification code', await codeOf('forget-password', pressing('Send code')))
  await window.type('New password', anna.password)
  await window.type('Confirm new password', anna.password)
  await whole('reset-password')
  await busyAndFailed('reset-password', 'reset/start', pressing('Set new password'))
  await window.click('button', 'Set new password')
  await window.type('Recovery key', words)
  await whole('recover')
  await busyAndFailed('recover', 'complete-recovery', pressing('Recover and unlock'))
  await window.reload()
  await seeing('Enter the password of', 'password-first')
  await window.type('Password', anna.password)
  await window.click('button', 'Continue')
  await window.type('Recovery key', words)
  await standIn.test('account', { email: anna.email, action: 'require-terms' })
  await window.click('button', 'Recover and unlock')
  await seeing('Terms of service', 'terms', whole)
  await busyAndFailed('terms', 'account/terms', pressing('Accept and continue'))

  await window.click('button', 'Sign out')
  await seeing('Signed out of', 'sign-in', whole)
  await busyAndFailed('sign-in', 'login/start', () => fillSignIn(window, anna))
  await standIn.test('account', { email: anna.email, action: 'require-second-factor' })
  await window.click('button', 'Sign in')
  await seeing('second factor', 'second-factor')
  await busyAndFailed('second-factor', '2fa/verify', () => enterCode(window, '123456'))
  await window.click('link', 'Back')
  await window.click('button', 'Remove from this device')
  await seeing('stays on its server', 'remove')
  await window.click('button', 'Cancel')

  await window.click('button', 'Laptop')
  await window.type('Password', anna.password)
  await window.click('button', 'Unlock')
  await isOpen(window)
  await beginUpgrade(window)
  await seeing('Another server is chosen', 'upgrade', whole)
  const laptop = { ...anna, email: 'laptop@example.com' }
  const laptopCode = await codeOf('email-verification', () => fillUpgrade(window, laptop), laptop.email)
  await seeing('Enter the code sent to', 'upgrade-code')
  await busyAndFailed('upgrade', 'save-recovery-key', () => enterCode(window, laptopCode))
  await window.click('button', 'Cancel')
  await once('settings-of-local')
  await window.click('tab', 'Security')
  await seeing('Stop cloud upgrade…', 'half-upgraded')
})
