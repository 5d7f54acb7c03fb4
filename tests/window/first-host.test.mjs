// From an empty vault to a terminal, by pressing what can be seen.
import assert from 'node:assert/strict'
import { mkdirSync, writeFileSync } from 'node:fs'
import { after, before, test } from 'node:test'

import { chooseFile, copied } from './desktop.mjs'
import { openWindow, until } from './driver.mjs'
import { choose, rowAt, rowsAre, valueOf } from './lists.mjs'
import { enter, hasPrompt, pointer, press } from './person.mjs'
import { startServer } from './server.mjs'

let window
let server
before(async () => {
  server = await startServer()
  window = await openWindow()
  await window.openVault()
})
after(async () => {
  server.stop()
  await window.close()
})

const hasChosen = (field, name) =>
  until(async () => (await window.ask('GET', `${await window.find('combobox', field)}/text`)) === name)

async function pressOnRow(place, label) {
  await window.vanishes('[role=dialog], [role=menu]')
  await pointer.moveTo(window, rowAt(place))
  await pointer.moveTo(window, `${rowAt(place)} [aria-label="${label}"]`)
  pointer.click()
}

async function hasCopied(notice) {
  await window.sees(notice)
  return copied()
}

test('a key from a file is added over the host dialog, and the row of the host connects', async () => {
  mkdirSync(`${process.env.HOME}/.ssh`)
  writeFileSync(`${process.env.HOME}/.ssh/id_lab`, server.userKey)
  await window.click('button', 'New host')
  await window.type('Name', 'lab')
  await window.type('Address', `anna@127.0.0.1:${server.port}`)
  await choose(window, 'Sign in with', 'SSH key')
  await window.click('button', 'New key')
  await window.click('radio', 'Add a key you have')
  await window.click('button', 'Choose a file…')
  await chooseFile('Choose a private key', 'id_lab') // it begins in the folder of the user's keys
  await until(async () => (await valueOf(window, 'Private key')).includes('PRIVATE KEY'))
  await window.click('button', 'Add key')
  await hasChosen('SSH key', 'id_lab')
  await window.click('button', 'Add host')
  await rowsAre(window, 'lab*')

  await pressOnRow(1, 'Connect')
  await hasPrompt(window, 'lab')
  press('ctrl+shift+w')
})

test('the only key is chosen already, and an identity is made over the form too', async () => {
  await window.click('button', 'New host')
  await window.type('Address', 'web.example')
  await choose(window, 'Sign in with', 'SSH key')
  await hasChosen('SSH key', 'id_lab')
  await choose(window, 'Sign in with', 'Identity')
  await window.click('button', 'New identity')
  await until(() =>
    window.run(() => document.activeElement.closest('[role=dialog]')?.innerText.startsWith('New identity')),
  )
  enter('\tdeploy\tQuagga!4711')
  await hasChosen('Identity', 'deploy')
  await window.click('button', 'Add host')
  await window.sees('deploy@web.example')
})

test('the rows of the vault copy what they hold', async () => {
  await window.click('link', 'Vault')
  await rowsAre(window, 'id_lab*')
  await pressOnRow(1, 'Copy public key')
  assert.match(await hasCopied('Public key copied'), /^ssh-ed25519 /)
  await pressOnRow(1, 'More actions')
  await window.click('menuitem', 'Copy private key')
  assert.match(await hasCopied('Private key copied'), /^-----BEGIN OPENSSH PRIVATE KEY/)

  await window.click('tab', 'Identities')
  await pressOnRow(1, 'Copy user name')
  assert.equal(await hasCopied('User name copied'), 'deploy')
  await pressOnRow(1, 'Copy password')
  assert.equal(await hasCopied('Password copied'), 'Quagga!4711')
})
