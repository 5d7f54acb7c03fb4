import assert from 'node:assert/strict'
import { test } from 'node:test'

import { until } from './driver.mjs'
import { enter, focusIsIn, focusIsOn, pick, press, shows } from './person.mjs'
import { bringMandatoryUpdate, openWithTerminal, record } from './release-service.mjs'
import {
  closeWindow,
  detachedPageOf,
  hasTheFocus,
  pageOfWindow,
  windowIdOf,
  windowsShow,
} from './windows.mjs'

const refusal = what =>
  `A mandatory update to version 1.4.2 is ready to install. Finish current work and let the update install before starting a new ${what}.`

test('a mandatory update lets a terminal go on, refuses the next, and comes when it has ended', async t => {
  const { service, server, window } = await openWithTerminal(t)

  await bringMandatoryUpdate({ service, window }, 'terminals are closed')
  await focusIsIn(window, '.xterm')
  assert.equal((await window.call('update_get_runtime_activity_snapshot')).activeSshSessions, 1)
  const upload = { sessionId: 's', localPath: '/a', remotePath: '/b' }
  assert.equal(await window.call('sftp_enqueue_upload', upload), refusal('file upload'))

  enter('echo still $((6 * 7))')
  await shows(window, 'still 42')
  await pick(window, 'web')
  await window.sees(refusal('SSH session'))
  assert.ok(service.isInstalled('1.4.1'))

  // Whoever is told to wait for it in another window gets the main one back, which installs it.
  press('alt+1')
  await focusIsOn(window, 'terminal web')
  press('ctrl+shift+n')
  const other = await detachedPageOf(window, 'web')
  await hasTheFocus(other)
  await closeWindow(window)
  await windowsShow(1)
  assert.equal(await other.call('sftp_enqueue_upload', upload), refusal('file upload'))
  await closeWindow(await pageOfWindow(other))
  await windowsShow(1)
  await other.call('focus_detached_window', { windowId: await windowIdOf(other, 'web') })
  await hasTheFocus(other)
  await pick(other, 'web')
  await other.sees(refusal('SSH session'))
  await pageOfWindow(other)

  server.killConnections()
  await until(() => record().installAttempts)
  await service.runs('1.4.2')
  assert.equal(record().pendingUpdate.installMode, 'now')
})
