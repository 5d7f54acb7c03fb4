import assert from 'node:assert/strict'
import { once } from 'node:events'
import { createServer } from 'node:net'
import { after, before, test } from 'node:test'

import { copied } from './desktop.mjs'
import { openWindow, until } from './driver.mjs'
import { answer, choose, dialogIsGone, fill, rowAt, rowsAre } from './lists.mjs'
import { focusIsOn, hasPrompt, pick, pointer, press, pressWhole, storeHost, tabUntil } from './person.mjs'
import { keysArgument, plugInKey } from './security-key.mjs'
import { startServer } from './server.mjs'

let window
let server
let key
let hostId

before(async () => {
  server = await startServer()
  window = await openWindow(keysArgument)
  await window.openVault()
  hostId = await storeHost(window, server, 'web')
  await window.reload()
})
after(async () => {
  await window.close()
  server.stop()
  key?.stop()
})

const canGenerate = () =>
  until(() =>
    window.run(() => [...document.querySelectorAll('[role=dialog] [type=submit]')].at(-1).disabled === false),
  )

/** Picks the next option of the select that has the focus. */
async function pickNextOption(name) {
  press('space')
  await until(() => window.run(() => document.activeElement.role === 'option'))
  await pressWhole(window, 'Down')
  await focusIsOn(window, name)
  press('Return')
  await until(() => window.run(() => document.activeElement.role === 'combobox'))
}

test('by keyboard alone, a security key is made, put on a host and signs in', async () => {
  await rowsAre(window, 'web*')
  await tabUntil(window, 'Hosts')
  press('F2')
  await window.sees('Sign in with')
  await tabUntil(window, 'Sign in with')
  await pickNextOption('Security key')
  await window.sees('For terminals and port forwards. Files need a key, a password or an identity.')
  await tabUntil(window, 'New security key')
  press('Return')
  await fill(window, 'Name', 'desk')
  await window.sees('Plug in your security key')
  key = await plugInKey('blue')
  await window.sees('Can be found on the key')
  await tabUntil(window, 'Ask for the PIN at every sign-in')
  press('space')

  const calls = await window.watchCalls()
  await tabUntil(window, 'PIN')
  await answer(window, 'PIN', '9999')
  await window.sees('Incorrect PIN. 7 attempts left')
  await canGenerate()
  await key.tell('wait for touches')
  await answer(window, 'PIN', '1234')
  await window.sees('Touch your security key')
  await pressWhole(window, 'Escape')
  await key.tell('touch')
  await window.sees('Add this line to ~/.ssh/authorized_keys on your servers.')
  assert.ok(!(await calls()).some(([name]) => name === 'fido2_verify_pin'))
  await focusIsOn(window, 'Copy')
  press('Return')
  await window.sees('Public key copied')
  assert.match(copied(), /^sk-ssh-ed25519@openssh.com \S+ desk$/)
  server.authorize(`verify-required ${copied()}`)
  press('Escape')
  await focusIsOn(window, 'New security key')
  await tabUntil(window, 'Save')
  press('Return')
  await dialogIsGone(window)

  await key.tell('wait for touches')
  await pick(window, 'web')
  await answer(window, 'PIN', '1234')
  await window.sees('Please touch your security key to authenticate')
  await key.tell('touch')
  await hasPrompt(window, 'web')
  assert.match(server.log(), /Accepted publickey for anna .* ED25519-SK/)
  assert.deepEqual(await key.tell(), { tries: 8, touches: 2 })
  press('ctrl+shift+w')
})

test("a jump host's touch prompt goes once it has signed in", async () => {
  const silent = createServer().listen(0, '127.0.0.1').unref()
  await once(silent, 'listening')
  const connection = once(silent, 'connection')
  await storeHost(window, server, 'behind', { port: silent.address().port, jumpHostIds: [hostId] })
  await window.reload()
  await key.tell('wait for touches')
  await pick(window, 'behind')
  await answer(window, 'PIN', '1234')
  await window.sees('Please touch your security key to authenticate')
  await key.tell('touch')
  const [socket] = await connection
  await dialogIsGone(window)
  await window.sees('Connecting to behind')
  press('ctrl+shift+w')
  socket.destroy()
  silent.close()
})

test('a host that wants a password after the touch gets both', async () => {
  const strict = await startServer('AuthenticationMethods publickey,password')
  const { fido2KeyId } = (await window.call('host_list_cached')).find(({ id }) => id === hostId)
  const { publicKey } = await window.call('vm_get_entry_data', {
    entryId: fido2KeyId,
    includeSensitive: false,
  })
  strict.authorize(`verify-required ${publicKey}`)
  const login = { username: 'anna', authType: 'fido2Key', fido2KeyId }
  await window.storeRecord('cache_encrypted_host', {
    name: 'strict',
    host: '127.0.0.1',
    port: strict.port,
    ...login,
  })
  await window.reload()
  await pick(window, 'strict')
  await answer(window, 'PIN', '1234')
  await window.sees('and asks for a password as well.')
  await answer(window, 'Password', 'secret')
  await window.click('button', 'Trust and connect')
  await answer(window, 'PIN', '1234')
  await hasPrompt(window, 'strict')
  press('ctrl+shift+w')
  strict.stop()
})

test('an identity that holds a security key says so', async () => {
  const { fido2KeyId } = (await window.call('host_list_cached')).find(({ id }) => id === hostId)
  const identity = { type: 'identity', label: 'anna', username: 'anna', sshKeyId: fido2KeyId }
  await window.storeRecord('cache_encrypted_identity', identity)
  await window.reload()
  await window.click('link', 'Vault')
  await window.click('tab', 'Identities')
  await rowsAre(window, 'anna*')
  await window.run(() => document.querySelector('main [role=listbox]').focus())
  press('Return')
  await until(() =>
    window.run(() => document.querySelector('[role=dialog] [role=combobox]')?.innerText.trim() === 'desk'),
  )
  press('Escape')
  await dialogIsGone(window)
  await window.click('tab', 'SSH keys')
})

test('a key without Ed25519 is offered ECDSA, and a credential that could not be stored is kept', async () => {
  await key.tell('drop Ed25519')
  await key.tell('drop the PIN')
  const { touches } = await key.tell()
  await window.click('link', 'Vault')
  await window.click('button', 'New key')
  await window.click('radio', 'Security key')
  await canGenerate()
  await window.click('button', 'Generate key')
  await window.sees("This security key can't make Ed25519 keys.")

  // The new entry gets an id that is taken.
  const [{ id }] = await window.query('SELECT "id" FROM cache_encrypted_keys')
  await window.run(id => void (crypto.randomUUID = () => id), id)
  await window.click('button', 'Generate key')
  await window.sees('The key was made, but not stored')
  await window.run(() => delete crypto.randomUUID)
  await pressWhole(window, 'Escape')
  await window.click('button', 'Store again')
  await window.sees('sk-ecdsa-sha2-nistp256@openssh.com')
  await window.click('button', 'Done')
  await rowsAre(window, 'Key of behind', 'Key of web', 'blue*', 'desk')
  assert.equal((await key.tell()).touches, touches + 1)
})

test('deleting a security key names its hosts, and it is no choice among SSH keys', async () => {
  await pointer.moveTo(window, rowAt(4), [0.3, 0.5])
  pointer.click()
  await rowsAre(window, 'Key of behind', 'Key of web', 'blue', 'desk*')
  press('Delete')
  await until(
    () => window.run(() => document.querySelector('[role=alertdialog]')?.innerText),
    text => /\bweb\b/.test(text),
  )
  await window.click('button', 'Cancel')

  await window.click('link', 'Hosts')
  await window.click('button', 'New host')
  await choose(window, 'Sign in with', 'SSH key')
  await window.click('combobox', 'SSH key')
  await window.find('option', 'Key of web')
  const options = await window.run(() =>
    [...document.querySelectorAll('[data-radix-select-viewport] [role=option]')].map(option =>
      option.innerText.trim(),
    ),
  )
  assert.deepEqual(options, ['Key of behind', 'Key of web'])
})
