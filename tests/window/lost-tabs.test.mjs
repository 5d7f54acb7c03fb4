// What somebody meets who comes back after a gap in the network, or with a password that no longer serves.
import assert from 'node:assert/strict'
import { mkdtempSync, rmdirSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { after, before, test } from 'node:test'

import { openWindow, pause, until } from './driver.mjs'
import { becomes, chooseItem, fill, openFiles, paneOf } from './file-sides.mjs'
import { startLine } from './line.mjs'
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
  shows,
  storeHost,
  stripIs,
  write,
} from './person.mjs'
import { startServer } from './server.mjs'

let window, server, line, lab

before(async () => {
  server = await startServer()
  line = await startLine(server)
  window = await openWindow()
  await window.openVault()
  lab = await storeHost(window, line, 'lab')
  await storeHost(window, server, 'steady')
  const login = { authType: 'password', password: 'secret', sshKeyId: undefined }
  for (const name of ['web', 'shop']) await storeHost(window, line, name, login)
  await window.reload()
  await window.sees('anna@127.0.0.1')
})
after(async () => {
  server.stop()
  await window.close()
})

const tabs = async () => Object.values((await window.call('session_get_state')).tabs)
const statuses = async () => (await tabs()).map(({ title, status }) => `${title} ${status}`).sort()
const isSettled = () => until(() => window.run(() => !document.querySelector('[aria-busy]')))
async function closeAll() {
  for (let left = (await tabs()).length; left > 0; --left) {
    press('ctrl+shift+w')
    await until(tabs, ({ length }) => length < left)
  }
}

test('one press brings back all tabs and panes that were lost, but not what had ended by itself', async () => {
  await connect(window, 'lab')
  enter('exit')
  await window.sees('Session ended')
  await pick(window, 'lab')
  await hasPrompt(window, 'lab (1)')
  await pick(window, 'lab', 'ctrl+shift+d')
  await hasPrompt(window, 'lab (2)')
  await openFiles(window)
  line.cut()
  const lost = ['lab (1) disconnected', 'lab (2) disconnected', 'lab (3) disconnected', 'lab disconnected']
  await becomes(statuses, lost)
  await window.find('button', 'Reconnect all 3')

  line.target = { port: 1 } // the network isn't back yet
  press('ctrl+shift+r')
  await until(statuses, now => now.some(status => status.endsWith('error')))
  await isSettled()
  assert.equal((await statuses()).filter(status => status.endsWith('error')).length, 1, 'one try is enough')
  await window.find('button', 'Reconnect all 3')
  line.target = server
  const { connections } = line
  press('ctrl+shift+r')
  await becomes(
    statuses,
    lost.map(status => (status.startsWith('lab (') ? status.replace('disconnected', 'connected') : status)),
  )
  assert.equal(line.connections, connections + 3)
  await closeAll()
})

test('a tab tells of a lost pane, whichever pane has the keyboard', async () => {
  await connect(window, 'lab')
  await pick(window, 'steady', 'ctrl+shift+d')
  await hasPrompt(window, 'steady')
  await stripIs(window, 'steady, 2 panes*')
  line.cut()
  await stripIs(window, 'steady, 2 panes, 1 ended*')
  press('ctrl+shift+Left')
  await stripIs(window, 'lab, 2 panes, 1 ended*')
  await closeAll()
})

/** Whether "Reconnect" bears the sign of the Enter key. */
const namesEnter = isExpected =>
  until(
    () => window.run(() => document.querySelector('[aria-keyshortcuts^=Enter] svg')?.checkVisibility()),
    is => is === isExpected,
  )

test('Enter reconnects the files too, and in a terminal only after a pause', async () => {
  await openFiles(window)
  const empty = mkdtempSync(`${tmpdir()}/empty-`)
  fill(empty, { './': '' })
  await paneOf(window, 'lab').goTo(empty)
  await window.sees('This folder is empty')
  line.cut()
  await window.sees('This folder was empty when it was last read')
  rmdirSync(empty)
  await namesEnter(true)
  press('Tab') // to this computer's files, where Enter opens one
  await namesEnter(false)
  press('Tab')
  await namesEnter(true)
  line.hold()
  press('Return')
  await window.click('button', 'Cancel')
  await window.sees('Not connected to lab')
  line.release()
  await window.click('button', 'Try again')
  await becomes(statuses, ['lab connected'])
  assert.equal((await tabs()).length, 1)
  await closeAll()

  await connect(window, 'lab')
  line.cut()
  await namesEnter(true)
  write('rm -r *\n') // in one go: a busy machine can pause before another program types
  assert.deepEqual(await statuses(), ['lab disconnected'])
  await pause(1000)
  press('Return')
  await becomes(statuses, ['lab connected'])
  await closeAll()
})

test('a terminal that comes back to another machine says so, but not at another address of its own', async () => {
  const all = status => ['lab (1)', 'lab (2)', 'lab'].map(name => `${name} ${status}`)
  /** The page has read the change once its search shows the new port. */
  const move = async changes => {
    await changeElsewhere(window, lab, changes)
    press('ctrl+shift+t')
    await window.sees(`anna@127.0.0.1:${changes.port}`)
    press('ctrl+shift+w')
    await becomes(statuses, all('connected'))
  }
  await openFiles(window)
  await pick(window, 'lab')
  await hasPrompt(window, 'lab (1)')
  await pick(window, 'lab')
  await hasPrompt(window, 'lab (2)')
  const moved = await startLine(server)
  await move({ port: moved.port })
  line.cut()
  await becomes(statuses, all('disconnected'))
  press('ctrl+shift+r')
  await becomes(statuses, all('connected'))
  await window.seesNoMore('no longer to')

  const otherServer = await startServer()
  const other = await startLine(otherServer)
  await move({ port: other.port, authType: 'password', password: 'secret' })
  moved.cut()
  await becomes(statuses, all('disconnected'))
  press('ctrl+shift+r')
  await window.click('button', 'Trust and connect')
  await becomes(statuses, all('connected'))
  const notice = `Connected to 127.0.0.1:${other.port} now, no longer to 127.0.0.1:${moved.port}, since lab was edited.`
  await window.sees(notice)
  other.cut() // before it was read
  await becomes(statuses, all('disconnected'))
  press('ctrl+shift+r')
  await becomes(statuses, all('connected'))
  await window.sees(notice)
  await window.click('button', 'Dismiss')
  await window.seesNoMore(notice)
  await changeElsewhere(window, lab, { port: line.port, authType: 'publicKey', password: null })
  await closeAll()
  otherServer.stop()

  const { connections } = line
  line.hold()
  await pick(window, 'lab')
  await until(() => line.connections > connections)
  await changeElsewhere(window, lab, { port: moved.port }) // while it connects to the old address
  line.release()
  await becomes(statuses, ['lab connected'])
  await hasPrompt(window, 'lab')
  await pointer.moveTo(window, '.xterm')
  pointer.click(3)
  await chooseItem(window, 'Open files') // which may be another machine's
  await window.sees(`Connected to 127.0.0.1:${moved.port} now, no longer to 127.0.0.1:${line.port}`)
  press('ctrl+shift+w')
  await hasPrompt(window, 'lab')
  await changeElsewhere(window, lab, { port: line.port })
  await closeAll()
})

test('a refused password is tried at one host, and at no other', async () => {
  for (const name of ['web', 'shop']) {
    await pick(window, name)
    if (name === 'web') await window.click('button', 'Trust and connect')
    await hasPrompt(window, name)
  }
  server.changePassword('another')
  line.cut()
  await becomes(statuses, ['shop disconnected', 'web disconnected'])
  press('ctrl+shift+r')
  await window.sees('The host refused this sign-in.')
  await isSettled()
  assert.deepEqual(await statuses(), ['shop connecting', 'web disconnected'])
  assert.equal(server.log().split('Failed password').length - 1, 1)
  await focusIsOn(window, 'Password')
  enter('another')
  await hasPrompt(window, 'shop')
  server.changePassword('secret')
  await closeAll()
})

test('a host that wants a new password says so, and takes it in a terminal', async () => {
  server.expirePassword()
  await findHost(window, 'web')
  press('ctrl+Return')
  await window.sees('This host wants a new password first. Open a terminal there, and it asks for one.')
  await pick(window, 'web')
  await shows(window, 'Current password')
  enter('secret')
  await shows(window, 'New password')
  enter('ohnTeu7aeb4')
  await shows(window, 'Retype new password')
  write('ohnTeu7aeb4\n')
  await window.sees('Session ended')
  await shows(window, 'password updated successfully')
  await closeAll()
})
