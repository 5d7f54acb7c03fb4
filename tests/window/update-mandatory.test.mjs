import assert from 'node:assert/strict'
import { test } from 'node:test'

import { until } from './driver.mjs'
import { connect, enter, focusIsOn, pick, press, shows, storeHost } from './person.mjs'
import { record, startReleaseService } from './release-service.mjs'
import { startServer } from './server.mjs'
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
  const [service, server] = await Promise.all([startReleaseService(), startServer()])
  t.after(() => (service.stop(), server.stop()))
  service.publish('1.4.1')
  const window = await service.openWindow()
  t.after(() => window.kill())
  await window.openVault()
  await until(() => record()?.lastAutomaticCheckDay)
  await storeHost(window, server, 'web')
  await window.reload()
  await connect(window, 'web')

  service.publish('1.4.2', { mandatory: true })
  press('ctrl+comma')
  await window.click('tab', 'Version')
  await window.click('button', 'Check for updates')
  await window.sees('velith restarts as 1.4.2 once your terminals are closed.')
  press('Escape')
  await until(() => window.run(() => document.activeElement.closest('.xterm') !== null))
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
