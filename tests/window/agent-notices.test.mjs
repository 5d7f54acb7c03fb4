// An agent asks while the person has only detached windows open.
// Desktop wide: SESSION_SCREEN=2400x1400
import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { after, before, test } from 'node:test'
import { createInterface } from 'node:readline'

import { allowOnce, connectAgent, letAgentsIn, shareHost } from './agent-client.mjs'
import { openWindow } from './driver.mjs'
import { connect, press, storeHost } from './person.mjs'
import { startServer } from './server.mjs'
import { closeWindow, detachedPageOf, makeRoom, pageOfWindow, windowsShow } from './windows.mjs'

let window, server, desktop, lines

const nextLine = async () => (await lines.next()).value

before(async () => {
  makeRoom()
  desktop = spawn(process.env.NOTIFICATIONS, { stdio: ['pipe', 'pipe', 'inherit'] })
  lines = createInterface(desktop.stdout)[Symbol.asyncIterator]()
  assert.equal(await nextLine(), 'ready')
  server = await startServer()
  window = await openWindow()
  await window.openVault()
})
after(async () => {
  desktop.stdin.end()
  server.stop()
  await window.close()
  await once(desktop, 'exit')
})

test('a notice tells of the question, and leads to the main window, which has it', async () => {
  const hostId = await storeHost(window, server, 'web')
  await window.reload()
  await connect(window, 'web')
  const agent = await connectAgent(await letAgentsIn(window))
  await shareHost(window, hostId, { commands: 'ask' })
  press('ctrl+shift+n')
  const other = await detachedPageOf(window, 'web')
  await closeWindow(window)
  await windowsShow(1)

  const running = agent.use('run_command', { server: 'web', command: 'id -un' })
  assert.equal(
    await nextLine(),
    'Notify 0 Bot needs your approval: It wants to run a command on web. Open velith to allow or deny it.',
  )
  desktop.stdin.write('1\n')
  window = await pageOfWindow(other)
  await window.sees('Bot wants to run a command')
  await allowOnce(window)
  assert.match(await running, /anna/)
  assert.equal(await nextLine(), 'CloseNotification 1')
  await agent.client.close()
})
