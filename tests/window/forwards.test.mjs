import assert from 'node:assert/strict'
import { spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import { after, before, test } from 'node:test'

import { run } from './device.mjs'
import { freePort, openProgram, program, until } from './driver.mjs'
import { loadHost, startServer } from './server.mjs'

const exitCode = `${process.env.HOME}/exit-code`
const web = createServer((_, answer) => answer.setHeader('Connection', 'close').end('hello'))

let window
let server
let unknownServer

before(async () => {
  server = await startServer()
  unknownServer = await startServer()
  await once(web.listen(0, '127.0.0.1'), 'listening')
  // The driver starts the program, and doesn't tell how it ended.
  const watched = `${process.env.HOME}/watched`
  writeFileSync(watched, `#!/bin/sh\n'${program}' "$@"\necho $? >'${exitCode}'\n`, { mode: 0o755 })
  window = await openProgram(watched)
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
    await velith.listen('ssh-fingerprint-question-c', ({ payload: { connectionId, hostId } }) => {
      void velith.call('ssh_confirm_fingerprint', { connectionId, accept: true, hostId })
    })
    await velith.listen('tunnels-changed', ({ payload }) => (globalThis.tunnels = payload))
    globalThis.output = ''
    await velith.listen('ssh-data-s', ({ payload }) => {
      globalThis.output += new TextDecoder().decode(new Uint8Array(payload))
    })
  })
  const connected = await window.call('ssh_connect_with_vault_entry', {
    input: { hostEntryId, connectionId: 'c', sessionId: 's', sessionLog: 'on' },
  })
  const localPort = await freePort()
  const forwards = [{ id: 'f1', localPort, targetHost: '127.0.0.1', targetPort: web.address().port }]
  const { failed, opened } = await window.call('tunnel_start', { input: { hostEntryId, forwards } })
  assert.deepEqual([failed, opened], [[], true])
  await until(() => window.run(() => globalThis.tunnels?.[0]?.state === 'open'))
  assert.equal(await visit(localPort), 'hello')
  return { localPort, log: JSON.parse(connected).sessionLog.path }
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

  const search = ['search', '--onlyvisible', '--name', '^velith$']
  const windows = () => spawnSync('xdotool', search, { encoding: 'utf8' }).stdout.split('\n').filter(Boolean)
  const [main] = windows()
  const closeAndAnswer = async (...keys) => {
    // Again and again: the question before may be gone from the screen, but not answered yet.
    const question = await until(async () => {
      await window.call('plugin:window|close', { label: 'main' })
      return windows().find(id => id !== main)
    })
    assert.ok(windows().includes(main))
    run('xdotool', ['windowactivate', '--sync', question, 'key', ...keys])
    await until(() => !windows().includes(question))
  }

  await closeAndAnswer('Return') // Cancel is preselected
  assert.equal(await visit(localPort), 'hello')
  // As the page does while it holds unsaved text.
  await window.run(async () => {
    globalThis.release = await velith.listen('window-close-requested', () => (globalThis.wasAsked = true))
  })
  await closeAndAnswer('Tab', 'Return')
  await until(() => window.run(() => globalThis.wasAsked))
  await window.run(() => globalThis.release())
  await window.call('plugin:window|close', { label: 'main' }).catch(() => {}) // the driver loses its window
  assert.equal(await until(() => existsSync(exitCode) && readFileSync(exitCode, 'utf8')), '0\n')
  assert.ok(readFileSync(log, 'utf8').startsWith(output))
  await until(() => server.goodbyes() === goodbyes + 2)
})
