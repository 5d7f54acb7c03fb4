import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'

import { openWindow, pause, until } from './driver.mjs'
import { choose, dialogIsGone, fill, rowsAre, searchHost, valueOf } from './lists.mjs'
import { enter, focusIsOn, hasPrompt, pointer, press, settingOf, write } from './person.mjs'
import { startServer } from './server.mjs'

let window
let server
let gate
before(async () => {
  server = await startServer()
  window = await openWindow()
  await window.openVault()
  const login = { username: 'anna', authType: 'password', password: 'secret' }
  gate = await window.storeRecord('cache_encrypted_host', {
    name: 'gate',
    host: '127.0.0.1',
    port: server.port,
    ...login,
  })
  await window.reload()
})
after(async () => {
  server.stop()
  await window.close()
})

/** As the back end has it. */
async function hostNamed(name) {
  const { id } = await until(async () =>
    (await window.call('host_list_cached')).find(host => host.name === name),
  )
  const { metadata, ...secrets } = await window.call('host_get_data', { hostId: id, includePassword: true })
  const { loginDigest: _, ...members } = metadata
  return { ...members, ...secrets }
}

async function edit(name) {
  await searchHost(window, name)
  press('Down', 'F2')
  await focusIsOn(window, 'Name')
}

test('a double click opens a dialog, and only a later press beside it closes it', async () => {
  const button = 'section[aria-label=Hosts] header > button:last-child'
  await pointer.moveTo(window, button)
  pointer.click(1, 2)
  await focusIsOn(window, 'Name')
  await pause(500)
  assert.ok(await window.has('[role=dialog]'))
  pointer.click()
  await dialogIsGone(window)
})

test('a host is added with all that lies behind "More", once, and not before its faults are mended', async () => {
  await window.click('button', 'New host')
  await fill(window, 'Name', 'web\t')
  await window.call('plugin:clipboard-manager|write_text', { text: 'ssh://deploy@[::1]:70000' })
  await focusIsOn(window, 'Address')
  press('ctrl+v')
  await until(async () => (await valueOf(window, 'User')) === 'deploy')
  press('Return')
  await window.sees('A port is a whole number from 1 to 65535.')
  await focusIsOn(window, 'Port')
  await window.type('Port', '2222')
  await window.type('Password', 'Quagga!4711')

  await window.click('button', 'More')
  await window.type('Add a jump host', 'gat')
  await window.sees('anna@127.0.0.1')
  press('Return')
  await window.click('button', 'Add a port forward')
  await fill(window, 'Local port', '8080\tdb\t5432\tDatabase\t ')
  await until(() => window.run(() => document.activeElement.ariaChecked === 'true'))
  await window.type('Notes', 'Ask Anna')
  await window.type('Tags', 'nginx, eu,,eu')
  press('Tab', 'Return')
  await window.click('option', 'Off')
  await focusIsOn(window, 'Session log')
  await window.run(() => [1, 2].forEach(() => document.querySelector('[role=dialog] form').requestSubmit()))
  await dialogIsGone(window)
  await rowsAre(window, 'gate', 'web*')

  await window.reload()
  await rowsAre(window, 'gate*', 'web')
  const { id, createdAt, portForwards, ...host } = await hostNamed('web')
  assert.deepEqual(host, {
    ...{ name: 'web', host: '::1', port: 2222, username: 'deploy', authType: 'password' },
    ...{
      password: 'Quagga!4711',
      passwordLength: 11,
      jumpHostIds: [gate],
      tags: ['nginx', 'eu'],
      notes: 'Ask Anna',
    },
  })
  const [{ id: forwardId, ...forward }] = portForwards
  assert.deepEqual(forward, {
    kind: 'local',
    name: 'Database',
    localPort: 8080,
    targetHost: 'db',
    targetPort: 5432,
  })
  const user = await window.call('km_get_user_id')
  assert.deepEqual(await settingOf(window, 'tunnelStickToSessionByUser'), { [user]: { [id]: [forwardId] } })
  assert.deepEqual(await settingOf(window, 'stickyForwardRoutes'), {
    [user]: { [id]: { [forwardId]: '8080:db:5432', '@': '::1:2222' } },
  })
  assert.deepEqual(await settingOf(window, 'hostSessionLogs'), { [user]: { [id]: 'off' } })
})

test('a stored password is dots until the eye asks for it, and stays through an edit and in a copy', async () => {
  await edit('web')
  await choose(window, 'Sign in with', 'SSH key')
  await window.sees('Saving deletes the password of this host.')
  await choose(window, 'Sign in with', 'Password')
  await window.seesNoMore('Saving deletes')
  assert.equal(await valueOf(window, 'Password'), '•'.repeat(11))
  await until(async () => (await valueOf(window, 'Notes')) === 'Ask Anna')
  await window.click('button', 'Show')
  await until(async () => (await valueOf(window, 'Password')) === 'Quagga!4711')
  await window.type('Name', 'www')
  await window.click('button', 'Save')
  await dialogIsGone(window)
  await window.reload()

  await focusIsOn(window, 'Hosts')
  press('End', 'Menu')
  await window.click('menuitem', 'Duplicate')
  await rowsAre(window, 'gate', 'www', 'www copy*')
  const { password, notes, jumpHostIds } = await hostNamed('www copy')
  assert.deepEqual([password, notes, jumpHostIds], ['Quagga!4711', 'Ask Anna', [gate]])
})

const besideDialog = async () => {
  await pause(500) // sooner, it could be the second half of the double click that has opened the dialog
  await pointer.moveTo(window, '.dialog-backdrop', [0.02, 0.5])
  pointer.click()
}

test('undo and redo work in fields, and undo gives a stored password back', async () => {
  const has = (label, text) => until(async () => (await valueOf(window, label)) === text)
  await edit('www copy')
  write('a b')
  await has('Name', 'a b')
  press('ctrl+z', 'ctrl+z')
  await has('Name', 'www copy')
  press('ctrl+shift+z')
  await has('Name', 'a ')
  press('ctrl+z')
  await has('Name', 'www copy')

  await pointer.moveTo(window, '[type=password]')
  pointer.click()
  write('x')
  await has('Password', 'x')
  press('ctrl+z')
  await has('Password', '•'.repeat(11))
  await window.click('button', 'Save')
  await dialogIsGone(window)
  assert.equal((await hostNamed('www copy')).password, 'Quagga!4711')
})

test('only a button or a second Escape throws away what was typed into a form', async () => {
  await edit('www copy')
  await besideDialog()
  await dialogIsGone(window)

  await edit('www copy')
  write('x')
  await until(async () => (await valueOf(window, 'Name')) === 'x')
  await besideDialog()
  await focusIsOn(window, 'Name')
  press('Escape')
  await window.sees('Press Esc again')
  write('y')
  await window.seesNoMore('Press Esc again')
  assert.equal(await valueOf(window, 'Name'), 'xy')
  press('Escape')
  await window.sees('Press Esc again')
  press('Escape')
  await dialogIsGone(window)
})

test('an edit that could not be stored is not kept for the next one, and its dialog keeps what was typed', async () => {
  await edit('gate')
  // The cache refuses the next write of a host.
  await window.run(() => {
    const port = Object.getPrototypeOf(webkit.messageHandlers.velith)
    const { postMessage } = port
    port.postMessage = function (message) {
      const spoilt = message.replace('UPDATE cache_encrypted_host SET \\"encryptedCek', '$&_gone')
      if (spoilt !== message) port.postMessage = postMessage
      return postMessage.call(this, spoilt)
    }
  })
  enter('lost')
  await window.appears('[role=dialog] [role=alert]')
  assert.equal(await valueOf(window, 'Name'), 'lost')
  assert.equal(
    (await window.call('host_get_data', { hostId: gate, includePassword: false })).metadata.name,
    'gate',
  )
  await window.click('button', 'Cancel')
  await dialogIsGone(window)
})

test('what is typed goes to no other server, and over no other notes, when the host changes meanwhile', async () => {
  const personalWorkspaceId = await window.call('km_get_user_id')
  const changeElsewhere = changes =>
    window.call('host_update_and_encrypt', {
      hostId: gate,
      updatesJson: JSON.stringify(changes),
      personalWorkspaceId,
    })
  const clashes = [
    ['Password', { host: '127.0.0.9' }, { host: '127.0.0.1' }],
    ['Notes', { notes: 'theirs' }, { notes: null }],
  ]
  for (const [field, changes, back] of clashes) {
    await edit('gate')
    await window.click('button', 'More')
    await window.vanishes('[role=dialog] textarea:disabled')
    await window.type(field, 'typed')
    await changeElsewhere(changes)
    await window.click('button', 'Save')
    await window.sees('was changed meanwhile, so nothing was saved')
    const { password, notes } = await hostNamed('gate')
    assert.deepEqual([password, notes], ['secret', changes.notes])
    await changeElsewhere(back)
    await window.click('button', 'Cancel')
    await dialogIsGone(window)
  }
})

test('what closes a menu leaves the dialog below it with all that was typed', async () => {
  await edit('gate')
  write('typed')
  await until(async () => (await valueOf(window, 'Name')) === 'typed') // a click can overtake keys
  for (const close of [besideDialog, () => press('Escape')]) {
    await pointer.moveTo(window, '[role=dialog] input')
    pointer.click(3)
    await window.appears('[role=menu]')
    await close()
    await window.vanishes('[role=menu]')
    await focusIsOn(window, 'Name')
    assert.equal(await valueOf(window, 'Name'), 'typed')
  }
  await window.click('button', 'Cancel')
  await dialogIsGone(window)
})

test('a server whose key was forgotten is a stranger again, also after a new start', async () => {
  const connect = async () => {
    await searchHost(window, 'gate')
    press('Return')
    await window.sees('Trust this server?')
  }
  await connect()
  await window.click('button', 'Trust and connect')
  await hasPrompt(window, 'gate')
  await until(async () => (await hostNamed('gate')).os)
  press('ctrl+shift+w')
  await rowsAre(window, 'gate*', 'www', 'www copy')

  await edit('gate')
  await window.click('button', 'More')
  await window.click('button', 'Forget host key')
  await window.sees('Host key forgotten')
  await window.close()
  window = await openWindow()
  await window.canBeUsed()
  assert.equal((await hostNamed('gate')).os, undefined)
  await connect()
})
