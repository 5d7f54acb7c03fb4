// An agent asks while the person doesn't look at the main window.
// Desktop wide: SESSION_SCREEN=2400x1400
import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { after, before, test } from 'node:test'
import { createInterface } from 'node:readline'

import { allowOnce, connectAgent, letAgentsIn, shareHost } from './agent-client.mjs'
import { output, windowIds } from './device.mjs'
import { openWindow, until } from './driver.mjs'
import { connect, press, storeHost } from './person.mjs'
import { startServer } from './server.mjs'
import { closeWindow, detachedPageOf, makeRoom, pageOfWindow, windowsShow } from './windows.mjs'

let window, server, desktop, lines, agent

const nextLine = async () => (await lines.next()).value

before(async () => {
  makeRoom()
  desktop = spawn(process.env.NOTIFICATIONS, { stdio: ['pipe', 'pipe', 'inherit'] })
  lines = createInterface(desktop.stdout)[Symbol.asyncIterator]()
  assert.equal(await nextLine(), 'ready')
  server = await startServer()
  window = await openWindow()
  await window.openVault()
  const hostId = await storeHost(window, server, 'web')
  await window.reload()
  await connect(window, 'web')
  agent = await connectAgent(await letAgentsIn(window))
  await shareHost(window, hostId, { commands: 'ask' })
})
after(async () => {
  await agent.client.close()
  desktop.stdin.end()
  server.stop()
  await window.close()
  await once(desktop, 'exit')
})

test('one notice and the task bar tell of all questions while another program has the keyboard', async () => {
  const [id] = windowIds()
  const isUrgent = () => output('xprop', '-id', id, 'WM_HINTS').includes('urgency hint bit is set')
  const other = spawn('xmessage', ['another program'])
  await until(() => window.run(() => !document.hasFocus()))
  const run = () => agent.use('run_command', { server: 'web', command: 'id -un' })
  const running = [run(), run(), run()]
  assert.match(await nextLine(), /^Notify 0 Bot needs your approval/)
  await until(isUrgent)
  const { approvals } = await until(
    () => window.call('agents_get_state'),
    ({ approvals }) => approvals.length === running.length,
  )
  other.kill()
  await until(() => !isUrgent())
  for (const { id } of approvals) await window.call('agents_answer_approval', { id, answer: 'once' })
  for (const result of running) assert.match(await result, /anna/)
  assert.equal(await nextLine(), 'CloseNotification 1')
})

test('a notice tells of the question, and leads to the main window, which has it', async () => {
  press('ctrl+shift+n')
  const other = await detachedPageOf(window, 'web')
  await closeWindow(window)
  await windowsShow(1)

  const running = agent.use('run_command', { server: 'web', command: 'id -un' })
  assert.equal(
    await nextLine(),
    'Notify 0 Bot needs your approval: It wants to run a command on web. Open velith to allow or deny it.',
  )
  desktop.stdin.write('2\n')
  window = await pageOfWindow(other)
  await window.sees('Bot wants to run a command')
  await allowOnce(window)
  assert.match(await running, /anna/)
  assert.equal(await nextLine(), 'CloseNotification 2')
})
