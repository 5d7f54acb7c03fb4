import assert from 'node:assert/strict'
import { once } from 'node:events'
import { connect as dial, createServer } from 'node:net'
import { after, before, test } from 'node:test'

import { connectAgent, letAgentsIn, shareHost } from './agent-client.mjs'
import { freePort, openWindow, until } from './driver.mjs'
import { chooseItem } from './file-sides.mjs'
import { startLine } from './line.mjs'
import { rowAt } from './lists.mjs'
import {
  changeElsewhere,
  changeSetting,
  connect,
  enter,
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
import { fromAccountMenu } from './server-account.mjs'
import { startServer } from './server.mjs'

let window
let server
let line
let shopLine
let office
let isPatient = false
const service = createServer(socket => {
  socket.on('error', () => {}).write('hello')
  if (!isPatient) socket.end()
})
const ports = {}

before(async () => {
  await once(service.listen(0, '127.0.0.1'), 'listening')
  server = await startServer()
  line = await startLine(server)
  shopLine = await startLine(server)
  window = await openWindow()
  await window.openVault()
  for (const name of ['lasting', 'sticky', 'moved', 'later', 'asked']) ports[name] = await freePort()
  ports.taken = service.address().port
  office = await storeHost(window, line, 'office', {
    portForwards: forwards('lasting', 'sticky', 'taken'),
  })
  await storeHost(window, shopLine, 'shop', {
    authType: 'none',
    sshKeyId: undefined,
    portForwards: forwards('asked'),
  })
  const userId = await window.call('km_get_user_id')
  await changeSetting(window, 'tunnelStickToSessionByUser', { [userId]: { [office]: ['sticky'] } })
  await window.reload()
  await window.sees('anna@127.0.0.1')
})
after(async () => {
  server.stop()
  service.close()
  await window.close()
})

const forwards = (...ids) =>
  ids.map(id => ({
    kind: 'local',
    id,
    name: id,
    localPort: ports[id],
    targetHost: '127.0.0.1',
    targetPort: ports.taken,
  }))

const answerAt = port =>
  new Promise(resolve => {
    let answer = ''
    const socket = dial(port, '127.0.0.1')
    socket.on('data', text => (answer += text))
    socket.on('error', () => {}).on('close', () => resolve(answer))
  })
const leads = port => until(async () => (await answerAt(port)) === 'hello')
const isShut = port => until(async () => (await answerAt(port)) === '')

const button = () =>
  window.run(() => document.querySelector('button[aria-label^="Port forwarding"]')?.ariaLabel)
const popover = () => window.run(() => document.querySelector('[role=dialog]')?.innerText ?? '')
const popoverSays = pattern => until(popover, text => pattern.test(text))

async function startFromMenu(row) {
  await pointer.moveTo(window, rowAt(row))
  pointer.click(3)
  await window.click('menuitem', 'Start port forwards')
}

async function closePopover() {
  // The first closes a tooltip, where one is open.
  await until(async () => {
    press('Escape')
    return (await popover()) === ''
  })
}

test("a host's menu starts its forwards, and one that fails says why", async () => {
  assert.equal(await button(), null)
  await startFromMenu(1)
  await window.sees(`Could not forward port ${ports.taken}`)
  await leads(ports.lasting)
  assert.equal(await answerAt(ports.sticky), '')
  await window.click('button', 'Port forwarding, 1 port, with errors')
  await popoverSays(new RegExp(`office\\s+open[^]*${ports.lasting} → 127.0.0.1:${ports.taken}\\s+lasting`))
  await popoverSays(/taken\s+Port \d+ is already in use/)
})

test('one forward stops and starts again; all stop, and the host stays until it is removed, also while one runs', async () => {
  await window.click('button', `Stop port ${ports.lasting}`)
  await isShut(ports.lasting)
  await window.click('button', `Start port ${ports.lasting}`)
  await leads(ports.lasting)
  await window.click('button', 'Stop all')
  await isShut(ports.lasting)
  await popoverSays(/office\s+stopped/)
  await window.click('button', `Start port ${ports.lasting}`)
  await leads(ports.lasting)
  await window.click('button', 'Remove office from the list')
  await until(button, name => name === null)
})

test('a sticky forward lives as long as the last terminal of its host, also under another name', async () => {
  const edit = changes =>
    changeElsewhere(window, office, {
      portForwards: [...forwards('lasting', 'taken'), { ...forwards('sticky')[0], ...changes }],
    })
  await connect(window, 'office')
  await leads(ports.sticky)
  assert.equal(await answerAt(ports.lasting), '')
  isPatient = true
  const client = dial(ports.sticky, '127.0.0.1')
  await once(client, 'data')
  isPatient = false
  await edit({ name: 'renamed' })
  const calls = await window.watchCalls()
  await pick(window, 'office')
  await hasPrompt(window, 'office (1)')
  await until(async () => (await calls()).some(([name]) => name === 'tunnel_start'))
  await window.reload()
  await until(button, name => name === 'Port forwarding, 1 port')
  const goodbyes = server.goodbyes()
  await window.click('button', 'Close office')
  await until(() => server.goodbyes() > goodbyes)
  await stripIs(window, 'office (1)*')
  assert.ok(!client.destroyed)
  press('ctrl+shift+w')
  await stripIs(window)
  assert.equal(await button(), 'Port forwarding, 1 port') // whoever is connected isn't cut off
  await edit({ targetHost: 'trial' })
  await window.click('button', 'Port forwarding, 1 port')
  await popoverSays(/Changed to \d+ → trial:\d+. Stop and start it to lead there./)
  await closePopover()
  await edit({})
  client.destroy()
  await isShut(ports.sticky)
})

test("an agent's terminal starts no sticky forward, and keeps none", async t => {
  const agent = await connectAgent(await letAgentsIn(window))
  t.after(() => agent.client.close())
  await shareHost(window, office, { commands: 'ask', files: 'none', rules: [] })
  const { terminal_id } = JSON.parse(await agent.use('open_terminal', { server: office }))
  await stripIs(window, 'office')
  await window.reload()
  await stripIs(window, 'office')
  await pick(window, 'office')
  await hasPrompt(window, 'office (1)')
  await leads(ports.sticky)
  await until(button, name => name === 'Port forwarding, 1 port')
  await window.click('button', 'Port forwarding, 1 port')
  await window.click('button', `Stop port ${ports.sticky}`)
  await isShut(ports.sticky)
  await window.click('button', `Start port ${ports.sticky}`)
  await leads(ports.sticky)
  await closePopover()
  press('ctrl+shift+w')
  await stripIs(window, 'office*')
  await isShut(ports.sticky)
  await agent.use('close_terminal', { terminal_id })
  await window.click('button', 'Close office')
  await stripIs(window)
})

test('a sticky forward that somebody else has changed starts at a press, and by itself from then on', async () => {
  const [sticky] = forwards('sticky')
  const moveTo = localPort =>
    changeElsewhere(window, office, { portForwards: [{ ...sticky, localPort }, ...forwards('lasting')] })
  await moveTo(ports.moved)
  await window.reload()
  await window.sees('anna@127.0.0.1')
  const calls = await window.watchCalls()
  await connect(window, 'office')
  await window.sees(`changed elsewhere: ${ports.moved} → 127.0.0.1:${ports.taken}`)
  assert.ok(!(await calls()).some(([name]) => name === 'tunnel_start'))
  await moveTo(ports.later) // while the person reads, so what they have read starts
  await window.click('button', 'Start')
  await leads(ports.moved)
  await window.sees(`changed elsewhere: ${ports.later} →`)
  await moveTo(ports.moved)
  await window.seesNoMore('changed elsewhere')
  const close = async () => {
    press('ctrl+shift+w')
    await stripIs(window)
    await isShut(ports.moved)
  }
  await close()
  await connect(window, 'office')
  await leads(ports.moved)
  await close()

  const other = await startLine(server)
  await changeElsewhere(window, office, { port: other.port })
  await connect(window, 'office')
  await window.sees(`its host was changed elsewhere to 127.0.0.1:${other.port}: ${ports.moved} →`)
  assert.equal(await answerAt(ports.moved), '')
  await window.click('button', 'Start')
  await leads(ports.moved)
  await close()

  const { connections } = other
  other.hold()
  await pick(window, 'office')
  await until(() => other.connections > connections)
  await changeElsewhere(window, office, { port: line.port }) // while the terminal connects
  const callsSince = await window.watchCalls()
  other.release()
  await window.sees(`its host was changed elsewhere to 127.0.0.1:${line.port}: ${ports.moved} →`)
  await window.click('button', 'Start')
  await leads(ports.moved)
  assert.equal((await callsSince()).filter(([name]) => name === 'tunnel_start').length, 1)
  await close()
})

test('a host that has come back with another key is lost until somebody reconnects it', async t => {
  const impostor = await startServer()
  t.after(impostor.stop)
  await window.click('button', 'Port forwarding, 0 ports')
  await window.click('button', `Start port ${ports.lasting}`)
  await leads(ports.lasting)
  line.target = impostor
  line.cut()
  await popoverSays(/office\s+lost/)
  line.target = server
  await window.click('button', 'Reconnect office')
  await leads(ports.lasting)
  await window.click('button', 'Stop office')
  await closePopover()
})

test("running forwards move to their host's new address only when the person says so", async () => {
  await window.click('button', 'Port forwarding, 0 ports')
  await window.click('button', `Start port ${ports.lasting}`)
  await leads(ports.lasting)
  const other = await startLine(server)
  await changeElsewhere(window, office, { port: other.port, portForwards: forwards('lasting', 'later') })
  await window.click('button', `Start port ${ports.later}`)
  await window.sees(`office leads to 127.0.0.1:${other.port} now`)
  assert.equal(await answerAt(ports.lasting), 'hello')
  assert.equal(other.connections, 0)
  await window.click('button', 'Move them')
  await leads(ports.later)
  await leads(ports.lasting)
  assert.equal(other.connections, 1)

  await window.click('button', 'Port forwarding, 2 ports')
  await window.click('button', `Stop port ${ports.later}`)
  await isShut(ports.later)
  await changeElsewhere(window, office, { port: line.port })
  await window.click('button', `Start port ${ports.later}`)
  await window.sees('office leads to')
  await window.click('button', 'Stop office')
  await window.seesNoMore('office leads to') // no forward is left that could move
  await closePopover()
})

test("a forward that is added from a terminal's menu starts once it is saved", async () => {
  const port = await freePort()
  await connect(window, 'office')
  await pointer.moveTo(window, '.xterm')
  pointer.click(3)
  await chooseItem(window, 'Forward a port…')
  await focusIsOn(window, 'Local port')
  write(port)
  press('Tab', 'Tab')
  enter(ports.taken)
  await leads(port)
  await hasPrompt(window, 'office')
  press('ctrl+shift+w')
  await stripIs(window)
  await window.click('button', 'Port forwarding, 1 port')
  await window.click('button', 'Stop office')
  await isShut(port)
  await closePopover()
})

test('a question about forwards takes no keys from a terminal', async () => {
  const till = await startLine(server)
  const id = await storeHost(window, till, 'till', {
    authType: 'password',
    password: 'secret',
    sshKeyId: undefined,
    portForwards: forwards('sticky'),
  })
  const userId = await window.call('km_get_user_id')
  await changeSetting(window, 'tunnelStickToSessionByUser', { [userId]: { [id]: ['sticky'] } })
  await window.reload()
  await pick(window, 'till')
  await window.sees('Trust this server?')
  till.hold()
  await window.click('button', 'Trust and connect')
  await until(() => till.connections === 2) // the second is the forward's
  await hasPrompt(window, 'till')
  server.changePassword('changed')
  write('echo ')
  till.release()
  await until(async () => {
    write('x')
    return (await popover()).includes('Sign in to till')
  })
  enter(' unasked')
  await shows(window, 'x unasked')
  await focusIsOn(window, 'Password')
  enter('changed')
  await leads(ports.sticky)
  server.changePassword('secret')
  press('ctrl+shift+w')
  await stripIs(window)
})

test('a host without a login asks for one, and for its key, and its forwards come back with that', async () => {
  await startFromMenu(2)
  await window.sees('Sign in to shop')
  await focusIsOn(window, 'Password')
  enter('secret')
  await window.click('button', 'Trust and connect')
  await leads(ports.asked)
  await connect(window, 'shop')
  press('ctrl+shift+w')
  await stripIs(window)
  shopLine.cut()
  await leads(ports.asked)
})

test('deleting or leaving the account asks first, and ends its forwards', async () => {
  await fromAccountMenu(window, 'Account settings')
  await window.click('button', 'Delete account…')
  await window.click('checkbox', 'Delete this account and everything in it.')
  await window.click('button', 'Delete account')
  await window.sees('Close 1 port forward?')
  await window.click('button', 'Cancel')
  await window.vanishes('[role=alertdialog]')
  press('Escape')
  await window.vanishes('[role=dialog]')

  await fromAccountMenu(window, 'Other accounts')
  await window.sees('Close 1 port forward?')
  await window.click('button', 'Lock')
  await isShut(ports.asked)
})
