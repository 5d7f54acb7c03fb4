import { press } from '../../../tests/window/person.mjs'
import { inWindow, large, small, take } from '../camera.mjs'

const sizes = [large, small]

await inWindow(async window => {
  await window.sees('Create local account')
  await take(window, 'create', { sizes })

  await window.type('Name (optional)', 'Laptop')
  await window.type('Password', '12345678')
  await window.type('Confirm password', '12345678')
  await window.click('button', 'Create local account')
  await window.sees('Your recovery key')
  await take(window, 'recovery-key', { sizes })

  await window.click('checkbox', 'I have saved my recovery key.')
  await window.click('button', 'Continue')
  await window.sees('Turn on auto-unlock')
  await take(window, 'auto-unlock')

  await window.click('button', 'Ask for the password')
  await window.click('button', 'Account Laptop')
  await window.click('menuitem', 'Account settings')
  await take(window, 'settings')
  await window.click('tab', 'Security')
  await take(window, 'security')
  press('Escape')
  await window.click('button', 'Account Laptop')
  await take(window, 'menu')

  await window.click('menuitem', 'Lock')
  await window.sees('Unlock Laptop')
  await take(window, 'unlock')

  await window.type('Password', 'not this one')
  await window.click('button', 'Unlock')
  await window.sees('Incorrect password')
  await take(window, 'wrong-password', { sizes })

  await window.click('link', 'Use recovery key')
  await window.sees('Recover Laptop')
  await take(window, 'recover', { sizes })

  await window.click('link', 'Back')
  await window.sees('Choose an account')
  await take(window, 'accounts')
})
