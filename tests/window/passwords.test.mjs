import assert from 'node:assert/strict'
import { existsSync, readFileSync, rmSync } from 'node:fs'
import { after, before, test } from 'node:test'

import { data } from './device.mjs'
import { openWindow, until } from './driver.mjs'
import { openSettings, press, settingOf } from './person.mjs'
import { fromAccountMenu, saveWords } from './server-account.mjs'

let window
let words
before(async () => {
  window = await openWindow()
  await window.openVault()
})
after(() => window.close())

const restart = async () => {
  await window.close()
  window = await openWindow()
  await window.canBeUsed()
}

async function choosePassword(password) {
  await window.type('New password', password)
  await window.type('Confirm new password', password)
  press('Return')
}

test('a vault gets a password and a recovery key later', async () => {
  await openSettings(window, 'Security')
  await window.click('button', 'Set password…')
  await choosePassword('seven77')
  await window.sees('A password needs at least 8 characters.')
  await choosePassword('eight888')
  await window.sees('Not saved')
  // The button that opened the dialog is no longer there.
  await until(() =>
    window.run(() => {
      const dialogs = document.querySelectorAll('[role=dialog]')
      return dialogs.length === 1 && dialogs[0].contains(document.activeElement)
    }),
  )

  await window.click('button', 'New recovery key…')
  await window.type('Confirm with your password', 'eight888')
  press('Return')
  await window.sees('Save these 24 words.')
  words = await saveWords(window, 'Done')
  await window.seesNoMore('Not saved')
})

test('auto-unlock opens the vault at the start, but not after it was locked', async () => {
  await window.click('switch', 'Auto-unlock')
  const file = `${data}/settings.local.json`
  await until(() => existsSync(file) && readFileSync(file, 'utf8').includes('autoUnlockByUser'))
  await restart()
  await fromAccountMenu(window, 'Lock')
  await window.click('button', 'Other accounts')
  await window.click('button', 'Test')
  await window.sees('Unlock Test')
  assert.equal(await window.call('km_get_user_id'), 'Not logged in')
})

test('the words open it, however they are written, and it opens by itself as before', async () => {
  await window.click('link', 'Use recovery key')
  await window.type('Recovery key', ` ${words.replaceAll(' ', '  ').toUpperCase()} `)
  await choosePassword('nine99999')
  await window.sees('No hosts yet')
  await restart()
  await window.sees('No hosts yet')
})

test('auto-unlock shows as on, and can be turned off, when its setting was lost', async () => {
  const isOn = async () =>
    window.ask('GET', `${await window.find('switch', 'Auto-unlock')}/attribute/aria-checked`)
  await window.close()
  rmSync(`${data}/settings.local.json`)
  await restart()
  await openSettings(window, 'Security')
  assert.equal(await isOn(), 'true')
  press('Escape')

  await fromAccountMenu(window, 'Lock')
  await window.click('checkbox', 'Unlock by itself when velith starts')
  await window.type('Password', 'nine99999')
  press('Return')
  await window.sees('No hosts yet')
  await window.canBeUsed()
  assert.equal((await window.call('accounts_list'))[0].remembered, false)
  await openSettings(window, 'Security')
  assert.equal(await isOn(), 'false')
  await window.click('switch', 'Auto-unlock')
  await until(isOn, on => on === 'true')
  press('Escape')
})

test('only the password removes itself, and auto-unlock goes with it', async () => {
  await openSettings(window, 'Security')
  await window.click('button', 'Remove…')
  await window.type('Current password', 'eight888')
  press('Return')
  await window.sees('Your password is incorrect.')
  await window.type('Current password', 'nine99999')
  press('Return')
  await window.sees('Password removed')
  const [{ userId, hasPassword }] = await window.call('local_vault_list')
  assert.equal(hasPassword, false)
  assert.equal((await settingOf(window, 'autoUnlockByUser'))[userId], false)
})
