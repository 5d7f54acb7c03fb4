import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'

import { openWindow, pause, until } from './driver.mjs'
import { paneOf } from './file-sides.mjs'
import { startLine } from './line.mjs'
import { choose, dialogIsGone, fromRowMenu, searchHost } from './lists.mjs'
import {
  changeElsewhere,
  connect,
  enter,
  findHost,
  focusIsOn,
  hasPrompt,
  pick,
  pointer,
  press,
  screensOf,
  shows,
  storeHost,
  stripIs,
  tabCalled,
  write,
} from './person.mjs'
import { startServer } from './server.mjs'

let window
let server
let impostor
let strict
let hasty
let keysOnly
/** Each host has an address of its own, so that what is known of one says nothing of the next. */
const lines = {}
const ids = {}

before(async () => {
  server = await startServer()
  impostor = await startServer()
  strict = await startServer('AuthenticationMethods publickey,password')
  hasty = await startServer('MaxAuthTries 1')
  keysOnly = await startServer('PasswordAuthentication no\nKbdInteractiveAuthentication no')
  window = await openWindow()
  await window.openVault()
  const password = password => ({ authType: 'password', password, sshKeyId: undefined })
  const hosts = {
    // With its system known, only a new key makes the page write its record.
    web: { ...password('secret'), os: { id: 'debian' } },
    late: password('secret'),
    stale: password('old'),
    asks: { authType: 'none', sshKeyId: undefined },
    door: { authType: 'none', sshKeyId: undefined },
    edited: { authType: 'none', sshKeyId: undefined },
    shell: {},
    orphan: { sshKeyId: 'gone' },
    silent: password('secret'),
  }
  for (const [name, login] of Object.entries(hosts)) {
    lines[name] = await startLine(server)
    ids[name] = await storeHost(window, lines[name], name, login)
  }
  ids.twin = await storeHost(window, lines.web, 'twin', hosts.web)
  lines.unknown = await startLine(server)
  await storeHost(window, { port: lines.unknown.port, userKey: impostor.userKey }, 'unknown')
  await storeHost(window, server, 'behind', { jumpHostIds: [ids.asks] })
  ids.room = await storeHost(window, server, 'room', { jumpHostIds: [ids.door] })
  ids.cellar = await storeHost(window, server, 'cellar', { ...hosts.asks, jumpHostIds: [ids.door] })
  ids.gate = await storeHost(window, strict, 'gate')
  const inner = { authType: 'none', sshKeyId: undefined, jumpHostIds: [ids.gate] }
  await storeHost(window, server, 'inner', inner)
  await storeHost(window, hasty, 'hasty', hosts.asks)
  await storeHost(window, keysOnly, 'rented', hosts.late)
  await window.reload()
  await window.sees('anna@127.0.0.1')
})
after(async () => {
  server.stop()
  impostor.stop()
  strict.stop()
  hasty.stop()
  keysOnly.stop()
  await window.close()
})

const fingerprints = () =>
  window.run(() => [...document.querySelectorAll('[role=alertdialog] code')].map(code => code.textContent))

async function trust(title, button = 'Trust and connect') {
  await window.sees(title)
  await window.click('button', button)
}

async function closeTab() {
  await dialogIsGone(window)
  press('ctrl+shift+w')
  await stripIs(window)
}

async function typePassword(password) {
  await focusIsOn(window, 'Password')
  enter(password)
}

const isRemembered = name => {
  const isStored = login => login.hostId === ids[name] && login.isStored
  return until(async () => (await window.call('vm_list_logins')).some(isStored))
}

test('no password goes to a server before its key is trusted, and it is trusted once', async () => {
  await pick(window, 'web')
  await window.sees('Trust this server?')
  await focusIsOn(window, 'Cancel')
  assert.deepEqual(await fingerprints(), [server.fingerprint])
  assert.doesNotMatch(server.log(), /anna/)
  await trust('Trust this server?')
  await hasPrompt(window, 'web')
  assert.match(server.log(), /Accepted \S+ for anna/)
  await closeTab()
  await connect(window, 'web')
  await closeTab()
})

test('a changed key shows beside the old one, and Enter does not trust it', async () => {
  lines.web.target = impostor
  await pick(window, 'web')
  await window.sees('The key of this server has changed')
  await focusIsOn(window, 'Cancel')
  assert.deepEqual(await fingerprints(), [server.fingerprint, impostor.fingerprint])
  press('Return')
  await focusIsOn(window, 'Try again')
  assert.doesNotMatch(impostor.log(), /anna/)
  press('Return')
  await trust('The key of this server has changed', 'Trust the new key')
  await hasPrompt(window, 'web')
  await closeTab()
})

test("a trusted key is written into the host's record, also when it was known from another host", async () => {
  await connect(window, 'twin')
  await closeTab()
  for (const hostId of [ids.web, ids.twin]) await window.call('host_unload', { hostId })
  await window.reload()
  await window.sees('anna@127.0.0.1')
  const holders = await window.call('host_forget_host_key', { hostname: '127.0.0.1', port: lines.web.port })
  assert.deepEqual(holders, [ids.web, ids.twin].sort())
})

test('a host without a login asks before the server hears of it, again when refused, and then until "Forget login"', async () => {
  await pick(window, 'asks')
  await window.sees('Sign in to asks')
  assert.equal(lines.asks.connections, 0)
  await typePassword('wrong')
  await window.sees('Trust this server?')
  await focusIsOn(window, 'Cancel')
  assert.equal(await window.run(() => getComputedStyle(document.activeElement).outlineStyle), 'solid')
  await trust('Trust this server?')
  await window.sees('The host refused this sign-in.')
  await typePassword('secret')
  await hasPrompt(window, 'asks')

  await pick(window, 'asks', 'ctrl+shift+d')
  await hasPrompt(window, 'asks (1)')
  await window.click('button', 'Close asks (1)')
  await stripIs(window)
  await connect(window, 'asks')
  await closeTab()
  await fromRowMenu(window, 'asks', 'Edit')
  await window.sees('The login of "anna" is used until you lock the vault.')
  await window.click('button', 'Forget login')
  await window.seesNoMore('Forget login')
  press('Escape')
  await dialogIsGone(window)
})

test('a password on which the host hangs up is asked for anew', async () => {
  await pick(window, 'hasty')
  await typePassword('wrong')
  await trust('Trust this server?')
  await window.sees('The host refused this sign-in.')
  await typePassword('secret')
  await hasPrompt(window, 'hasty')
  await closeTab()
})

test('a host that takes only keys says so, and no password is asked for', async () => {
  await pick(window, 'rented')
  await trust('Trust this server?')
  await window.sees('This host wants an SSH key, not just a password. Edit the host to choose one.')
  await window.click('button', 'Edit host')
  await focusIsOn(window, 'Name')
  press('Escape')
  await closeTab()
})

test('a host whose key is gone asks as if it had none, also for its files', async () => {
  for (const [keys, opens] of [
    ['Return', () => hasPrompt(window, 'orphan')],
    ['ctrl+Return', () => paneOf(window, 'orphan').isIn('/home/anna')],
  ]) {
    await findHost(window, 'orphan')
    press(keys)
    await window.sees("The key or identity of this host isn't here.")
    await typePassword('secret')
    if (keys === 'Return') await trust('Trust this server?')
    await opens()
    await closeTab()
    await window.call('vm_forget_login', { hostId: ids.orphan })
  }
})

test('a login that is remembered is not asked for again, and serves on the way to other hosts', async () => {
  await pick(window, 'asks')
  await window.click('checkbox', 'Remember for this host')
  await window.type('Password', 'secret')
  await window.click('button', 'Connect')
  await hasPrompt(window, 'asks')
  await isRemembered('asks')
  await closeTab()
  await connect(window, 'asks')
  await closeTab()
  const { connections } = lines.asks
  await connect(window, 'behind')
  assert.equal(lines.asks.connections, connections + 1)
  await closeTab()
})

test('a jump host that wants a password after its key asks for it, as the target does', async () => {
  await pick(window, 'inner')
  await window.sees('Sign in to inner')
  await typePassword('secret')
  await window.sees('Sign in to gate')
  await window.sees('It is a jump host on the way to "inner".')
  await window.sees('The host accepted the key "Key of gate", and asks for a password as well.')
  await typePassword('wrong')
  await trust('Trust this server?')
  await window.sees('The host accepted the key "Key of gate", but not the password.')
  await typePassword('secret')
  await trust('this server?')
  await hasPrompt(window, 'inner')
  await pick(window, 'inner', 'ctrl+shift+d')
  await hasPrompt(window, 'inner (1)')
  await window.click('button', 'Close inner (1)')
  await stripIs(window)
})

test('a host that is moved while its jump host asks for a login is reached only at another try', async () => {
  await pick(window, 'door')
  await typePassword('secret')
  await trust('Trust this server?')
  await hasPrompt(window, 'door')
  await closeTab()
  for (const [key, isOpen] of [
    ['Return', () => hasPrompt(window, 'room')],
    ['ctrl+Return', () => focusIsOn(window, 'Files on room')],
  ]) {
    await window.call('vm_forget_login', { hostId: ids.door })
    await findHost(window, 'room')
    press(key)
    await window.sees('Sign in to door')
    const moved = await startLine(server)
    await changeElsewhere(window, ids.room, { port: moved.port })
    const { connections } = lines.door
    await typePassword('secret')
    await window.sees("This server's address or login was changed meanwhile. Try again.")
    assert.equal(lines.door.connections, connections)
    await window.click('button', 'Try again') // for which the login still serves
    await isOpen()
    assert.equal(lines.door.connections, connections + 1)
    await closeTab()
  }
})

test('whoever edits a jump host of theirs is asked about that one, and behind it only for what was typed', async () => {
  const connectByEditedDoor = async (signIn = () => {}) => {
    const { port } = await startLine(server)
    await changeElsewhere(window, ids.door, { port })
    await pick(window, 'cellar')
    await window.sees('Sign in to door')
    await typePassword('secret')
    await signIn()
    await trust('Trust this server?')
    await hasPrompt(window, 'cellar')
  }
  await pick(window, 'cellar')
  await typePassword('secret')
  await trust('Trust this server?')
  await hasPrompt(window, 'cellar')
  await closeTab()
  // By the new way, its address could be another machine's.
  await connectByEditedDoor(async () => {
    await window.sees('Sign in to cellar')
    await window.click('checkbox', 'Remember for this host')
    await window.type('Password', 'secret')
    await window.click('button', 'Connect')
  })
  await isRemembered('cellar')
  await closeTab()
  await connectByEditedDoor()
  await closeTab()
})

test('an edited host is used as edited, whatever was typed or remembered for it before', async () => {
  const edit = async change => {
    await window.click('link', 'Hosts')
    await searchHost(window, 'edited')
    press('Down', 'F2')
    await focusIsOn(window, 'Name')
    await change()
    await window.click('button', 'Save')
    await dialogIsGone(window)
  }
  await pick(window, 'edited')
  await typePassword('secret')
  await trust('Trust this server?')
  await hasPrompt(window, 'edited')

  // With its first tab still open.
  const moved = await startLine(server)
  await edit(() => window.type('Port', `${moved.port}`))
  await pick(window, 'edited')
  await window.sees('Sign in to edited')
  assert.equal(moved.connections, 0)
  await window.click('checkbox', 'Remember for this host')
  await window.type('Password', 'secret')
  await window.click('button', 'Connect')
  await trust('Trust this server?')
  await hasPrompt(window, 'edited (1)')
  await pick(window, 'edited')
  await hasPrompt(window, 'edited (2)')

  await edit(() => window.sees('is remembered on this device'))
  await edit(() => window.type('User', 'nobody'))
  const connections = moved.connections + lines.edited.connections
  await pick(window, 'edited')
  await window.sees('Sign in to edited')

  // The card was for the old address.
  await edit(() => window.type('Port', `${lines.edited.port}`))
  await window.click('tab', 'edited (3), connecting')
  await window.type('Password', 'secret')
  await window.click('button', 'Connect')
  await window.sees('was changed meanwhile. Try again.')
  assert.equal(moved.connections + lines.edited.connections, connections)
  for (const tab of ['edited (3)', 'edited (2)', 'edited (1)', 'edited'])
    await window.click('button', `Close ${tab}`)
  await stripIs(window)
})

test('a new password replaces the stored one only once it has worked', async () => {
  const stored = async () =>
    (await window.call('host_get_data', { hostId: ids.stale, includePassword: true })).password
  const save = async password => {
    await window.sees('The host refused this sign-in.')
    await window.type('Password', password)
    await window.click('button', 'Connect')
  }
  await pick(window, 'stale')
  await trust('Trust this server?')
  await window.click('checkbox', 'Save') // which the next question keeps
  const { connections } = lines.stale
  await save('guess')
  await until(() => lines.stale.connections > connections)
  await window.sees('The host refused this sign-in.')
  assert.equal(await stored(), 'old')
  lines.stale.target = { port: 1 }
  await save('secret')
  await window.sees('Could not connect to stale')
  assert.equal(await stored(), 'old')
  lines.stale.target = server
  await window.click('button', 'Try again')
  await hasPrompt(window, 'stale')
  await until(stored, password => password === 'secret')
  await closeTab()
})

test('what somebody types on while their login is refused reaches neither the card nor the shell after it', async () => {
  await changeElsewhere(window, ids.stale, { password: 'old' })
  await pick(window, 'stale')
  const isRefused = () => document.body.innerText.includes('The host refused this sign-in.')
  await until(() => {
    write('lost')
    return window.run(isRefused)
  })
  const { connections } = lines.stale
  enter('lost')
  await pause(1000)
  assert.equal(await window.run(() => document.querySelector('[type=password]').value), '')
  assert.equal(lines.stale.connections, connections)
  await window.type('Password', 'secret')
  await window.click('button', 'Connect')
  await hasPrompt(window, 'stale')
  assert.doesNotMatch((await screensOf(window))[0], /lost/)
  await closeTab()
})

test('a terminal names the key that its host has refused when a password served', async () => {
  const notice = 'unknown refused the key "Key of unknown" for "anna" and took the password.'
  await pick(window, 'unknown')
  await window.sees('The host refused the key "Key of unknown".')
  await typePassword('secret')
  await trust('this server?')
  await hasPrompt(window, 'unknown')
  await window.sees(notice)
  await window.click('button', 'Dismiss')
  await window.seesNoMore(notice)

  // As somebody does who has installed the key, and wants to see whether it works.
  enter('exit')
  await window.click('button', 'Reconnect')
  await hasPrompt(window, 'unknown')
  await window.sees(notice)
  await closeTab()
})

test('a question that opens while somebody types takes none of their keys', async () => {
  await connect(window, 'shell')
  await pick(window, 'late', 'ctrl+shift+d')
  await window.sees('Trust this server?')
  await focusIsOn(window, 'Cancel')
  press('Return')
  await focusIsOn(window, 'Try again')
  press('ctrl+shift+Left')
  await focusIsOn(window, 'terminal shell')
  enter('echo reading-$((2*2)); cat -v')
  await shows(window, 'reading-4')
  // From within the page, where a busy machine makes no pauses between the keys.
  const askWhileTyping = async () => {
    await window.find('button', 'Try again')
    await window.run(() => {
      globalThis.typing = setInterval(() => dispatchEvent(new KeyboardEvent('keydown')), 50)
      const buttons = [...document.querySelectorAll('button')]
      buttons.find(({ textContent }) => textContent === 'Try again').click()
    })
    await window.sees('Trust this server?')
  }
  // What would lead to another terminal does nothing now, and what is typed for that one must not run in this one.
  const leave = [() => press('ctrl+shift+Right'), () => pointer.click()]
  await pointer.moveTo(window, '[data-tab-strip]', [0.98, 0.5])
  for (const goElsewhere of leave) {
    await askWhileTyping()
    goElsewhere()
    enter('meant for another')
    await window.run(() => clearInterval(typing))
    await focusIsOn(window, 'Cancel')
    press('Return')
    await focusIsOn(window, 'terminal shell')
  }
  await askWhileTyping()
  press('a', 'space', 'Escape', 'b', 'Return')
  await shows(window, 'reading-4\na ^[b\na ^[b')
  await window.run(() => clearInterval(typing))
  await focusIsOn(window, 'Cancel')
  await window.click('button', 'Trust and connect')
  await stripIs(window, 'shell, 2 panes*')
  await focusIsOn(window, 'terminal shell')
  press('ctrl+shift+w')
  await window.click('button', 'Close anyway')
  await stripIs(window, 'late*')
  await closeTab()
})

test('a security key asks for its PIN and its touch, and cancelling leaves no question behind', async () => {
  // A server that is silent before its key is trusted would soon be given up.
  await pick(window, 'silent')
  await window.sees('Trust this server?')
  lines.silent.mute()
  await window.click('button', 'Trust and connect')
  await dialogIsGone(window)
  const { sshSessionId: sessionId } = await tabCalled(window, 'silent')
  const emit = (event, payload) =>
    window.call('plugin:event|emit', { event, payload: { sessionId, deviceName: 'Blue key', ...payload } })

  const calls = await window.watchCalls()
  await emit('fido2-pin-required', { promptId: 7, retries: 2 })
  await window.sees('2 tries left')
  await focusIsOn(window, 'PIN')
  enter('123')
  await window.sees('A security key PIN is 4 to 63 characters long.')
  enter('4')
  const answer = await until(async () => (await calls()).find(([name]) => name === 'fido2_answer_pin_prompt'))
  assert.deepEqual(answer[1], { sessionId, promptId: 7, pin: '1234' })

  await emit('fido2-touch-required', { message: 'Touch the blinking key' })
  await window.sees('Touch the blinking key')
  await focusIsOn(window, 'Cancel')
  press('Return')
  await window.sees('Not connected to silent')
  await until(() => lines.silent.open() === 0)
  await dialogIsGone(window)
})

test('closing its tab, or loading the page again, ends a connect', async () => {
  lines.silent.hold()
  await window.click('button', 'Try again')
  await until(() => lines.silent.open() === 1)
  await window.reload()
  await window.sees('Not connected to silent')
  await until(() => lines.silent.open() === 0)

  await window.click('button', 'Try again')
  await until(() => lines.silent.open() === 1)
  await closeTab()
  await until(() => lines.silent.open() === 0)
})
