import assert from 'node:assert/strict'
import { readFileSync, statSync } from 'node:fs'
import { dirname } from 'node:path'
import { after, before, test } from 'node:test'

import { openWindow, until } from './driver.mjs'
import { loadHost, startServer } from './server.mjs'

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

const call = (command, args) => window.call(command, args)

test('a host of the vault opens a terminal once its key is trusted', async () => {
  const hostEntryId = await loadHost(window, server, 'web')
  // All in the page, as a terminal of it would.
  const { answer, questions } = await window.run(async hostEntryId => {
    const [connectionId, sessionId] = ['c1', 's1']
    const questions = []
    globalThis.output = ''
    await velith.listen(`ssh-data-${sessionId}`, ({ payload }) => {
      globalThis.output += new TextDecoder().decode(new Uint8Array(payload))
    })
    await velith.listen(`ssh-disconnected-${sessionId}`, ({ payload }) => {
      globalThis.end = payload
    })
    await velith.listen(`ssh-fingerprint-question-${connectionId}`, ({ payload }) => {
      questions.push(payload)
      void velith.call('ssh_confirm_fingerprint', { connectionId, accept: true, hostId: payload.hostId })
    })
    const input = { hostEntryId, connectionId, sessionId }
    return { answer: await velith.call('ssh_connect_with_vault_entry', { input }), questions }
  }, hostEntryId)
  assert.deepEqual(JSON.parse(answer), { connectionId: 'c1', sessionId: 's1', sessionLog: null })
  assert.deepEqual(
    questions.map(({ kind, fingerprint, expected, hostName }) => [kind, fingerprint, expected, hostName]),
    [['firstUse', server.fingerprint, null, 'web']],
  )

  const send = text => call('ssh_send_data', { sessionId: 's1', data: [...Buffer.from(text)] })
  assert.equal(await send('echo $((6 * 7)); exit 7\n'), null)
  await until(() => window.run(() => globalThis.output.includes('42')))
  assert.deepEqual(await until(() => window.run(() => globalThis.end)), { exitStatus: 7, lost: null })
})

test('what a terminal prints is kept in a file of the user alone', async () => {
  const hostEntryId = await loadHost(window, server, 'my host!!')
  const answer = await window.run(async hostEntryId => {
    const [connectionId, sessionId] = ['c2', 's2']
    globalThis.printed = ''
    globalThis.logStates = []
    await velith.listen(`ssh-data-${sessionId}`, ({ payload }) => {
      globalThis.printed += new TextDecoder().decode(new Uint8Array(payload))
    })
    await velith.listen('ssh-session-log', ({ payload }) => {
      globalThis.logStates.push(payload.state)
    })
    await velith.listen(`ssh-fingerprint-question-${connectionId}`, ({ payload }) => {
      void velith.call('ssh_confirm_fingerprint', { connectionId, accept: true, hostId: payload.hostId })
    })
    const input = { hostEntryId, connectionId, sessionId, sessionLog: 'on' }
    return velith.call('ssh_connect_with_vault_entry', { input })
  }, hostEntryId)
  const { path } = JSON.parse(answer).sessionLog
  assert.match(path, /\/session-logs\/[0-9a-f]{16}\/my_host_\d{4}-\d\d-\d\d_\d{6}\.log$/)
  assert.deepEqual(
    [path, dirname(path)].map(place => statSync(place).mode & 0o777),
    [0o600, 0o700],
  )
  await call('ssh_send_data', { sessionId: 's2', data: [...Buffer.from('seq 3000; exit\n')] })
  await until(
    () => window.run(() => globalThis.logStates.join()),
    states => states === 'on,closed',
  )
  const printed = await until(
    () => window.run(() => globalThis.printed),
    text => text.includes('\n3000\r'),
  )
  await until(() => readFileSync(path, 'utf8') === printed)
})
