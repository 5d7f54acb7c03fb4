import assert from 'node:assert/strict'
import { once } from 'node:events'
import { readFileSync } from 'node:fs'
import { createServer } from 'node:http'
import { after, before, test } from 'node:test'

import { freePort, until } from './driver.mjs'
import { focusIsOn, press } from './person.mjs'
import { loadHost, openTerminal, startServer } from './server.mjs'
import { closeAnyway, closeWindow, openWatched } from './windows.mjs'

const web = createServer((_, answer) => answer.setHeader('Connection', 'close').end('hello'))

let window
let exitCode
let server
let unknownServer

before(async () => {
  server = await startServer()
  unknownServer = await startServer()
  await once(web.listen(0, '127.0.0.1'), 'listening')
  ;({ window, exitCode } = await openWatched())
})
after(async () => {
  server.stop()
  unknownServer.stop()
  web.close()
  await window.close()
})

const visit = port =>
  fetch(`http://127.0.0.1:${port}`).then(
    answer => answer.text(),
    failure => failure.cause.code,
  )

/** A new account with a logged terminal "s" and a forward. */
async function openTerminalAndForward() {
  await window.openVault()
  const hostEntryId = await loadHost(window, server, 'web')
  await window.run(async () => {
    await velith.listen('tunnels-changed', ({ payload }) => (globalThis.tunnels = payload))
  })
  const { answer } = await openTerminal(window, hostEntryId, 's', { sessionLog: 'on' })
  const localPort = await freePort()
  const forwards = [{ id: 'f1', localPort, targetHost: '127.0.0.1', targetPort: web.address().port }]
  const { failed, opened } = await window.call('tunnel_start', { input: { hostEntryId, forwards } })
  assert.deepEqual([failed, opened], [[], true])
  await until(() => window.run(() => globalThis.tunnels?.[0]?.state === 'open'))
  assert.equal(await visit(localPort), 'hello')
  return { localPort, log: answer.sessionLog.path }
}

test('terminals, questions and forwards end with their account', async () => {
  const { localPort } = await openTerminalAndForward()
  await window.run(
    async hostEntryId => {
      const { promise: isAsked, resolve } = Promise.withResolvers()
      await velith.listen('ssh-fingerprint-question-waiting', resolve)
      const input = { hostEntryId, connectionId: 'waiting' }
      globalThis.waiting = velith.call('ssh_connect_with_vault_entry', { input }).catch(refusal => refusal)
      await isAsked
    },
    await loadHost(window, unknownServer, 'unknown'),
  )

  assert.equal(await window.call('km_logout'), null)
  assert.equal(await window.run(() => globalThis.waiting), 'Connection cancelled')
  await until(() => window.run(() => globalThis.tunnels.length === 0))
  assert.equal(await visit(localPort), 'ECONNREFUSED')
  assert.equal(await window.call('ssh_get_session_history', { sessionId: 's' }), "SSH session 's' not found.")
  await until(() => server.goodbyes() === 2 && unknownServer.goodbyes() === 1)
})

test('whoever closes the window is asked about forwards; quitting leaves logs complete', async () => {
  const { localPort, log } = await openTerminalAndForward()
  const goodbyes = server.goodbyes()
  await window.call('ssh_send_data', { sessionId: 's', data: [...Buffer.from('seq 3000\n')] })
  await until(() => window.run(() => globalThis.output.includes('\n3000\r')))
  const output = await window.run(() => globalThis.output)

  const question = 'Close 1 port forward?'
  await closeWindow(window)
  await window.sees(question)
  await focusIsOn(window, 'Cancel')
  press('Return')
  await window.vanishes('[role=alertdialog]')
  assert.equal(await visit(localPort), 'hello')
  await closeAnyway(window, question)
  assert.equal(await exitCode(), 0)
  assert.ok(readFileSync(log, 'utf8').startsWith(output))
  await until(() => server.goodbyes() === goodbyes + 2)
})
