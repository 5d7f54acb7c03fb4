import assert from 'node:assert/strict'
import { readFileSync, statSync } from 'node:fs'
import { dirname } from 'node:path'
import { after, before, test } from 'node:test'

import { openWindow, until } from './driver.mjs'
import { loadHost, openTerminal, startServer } from './server.mjs'
import { listenTo } from './windows.mjs'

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
  const heard = await listenTo(window, 'ssh-disconnected-s1')
  const { answer, questions } = await openTerminal(window, hostEntryId, 's1')
  assert.deepEqual(answer, { connectionId: 'to-s1', sessionId: 's1', sessionLog: null })
  assert.deepEqual(
    questions.map(({ kind, fingerprint, expected, hostName }) => [kind, fingerprint, expected, hostName]),
    [['firstUse', server.fingerprint, null, 'web']],
  )

  const send = text => call('ssh_send_data', { sessionId: 's1', data: [...Buffer.from(text)] })
  assert.equal(await send('echo $((6 * 7)); exit 7\n'), null)
  await until(() => window.run(() => globalThis.output.includes('42')))
  const [[, end]] = await until(heard, events => events.length > 0)
  assert.deepEqual(end, { exitStatus: 7, lost: null })
})

test('what a terminal prints is kept in a file of the user alone', async () => {
  const hostEntryId = await loadHost(window, server, 'my host!!')
  await window.run(async () => {
    globalThis.logStates = []
    await velith.listen('ssh-session-log', ({ payload }) => void logStates.push(payload.state))
  })
  const { answer } = await openTerminal(window, hostEntryId, 's2', { sessionLog: 'on' })
  const { path } = answer.sessionLog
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
    () => window.run(() => globalThis.output),
    text => text.includes('\n3000\r'),
  )
  await until(() => readFileSync(path, 'utf8') === printed)
})
