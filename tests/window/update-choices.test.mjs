import assert from 'node:assert/strict'
import { rmSync, writeFileSync } from 'node:fs'
import { test } from 'node:test'

import { data } from './device.mjs'
import { openWindow, until } from './driver.mjs'
import { openSettings } from './person.mjs'
import { marker, record, startReleaseService } from './release-service.mjs'
import { useServer } from './server-account.mjs'

test('a server that needs a newer velith leads to it', async t => {
  const service = await startReleaseService()
  t.after(service.stop)
  service.publish('1.4.2')
  service.demandNewerClients()
  const window = await service.openWindow()
  t.after(window.kill)
  await window.canBeUsed()
  await window.click('link', 'Sign in to an account')
  await window.click('button', 'Choose a server')
  await useServer(window, service.origin)
  await window.click('button', 'Update now')
  await service.runs('1.4.2')
  assert.ok(service.isInstalled('1.4.2'))
})

test('"Install when I quit" restarts nothing, and the next start is the new version', async t => {
  const service = await startReleaseService()
  t.after(service.stop)
  service.publish('1.4.2')
  rmSync(`${data}/update-state.local.json`) // the test above has updated already
  const before = await service.openWindow()
  t.after(before.close)
  await before.openVault()
  await openSettings(before, 'Version')
  await before.click('button', 'Install when I quit')
  await before.sees('velith 1.4.2 takes over when you next start velith.')
  await until(() => service.isInstalled('1.4.2'))
  assert.equal(await before.call('plugin:app|version'), '1.4.1')
  await before.close()
  await until(() => marker() === undefined)

  const after = await service.openWindow()
  t.after(after.close)
  assert.equal(await after.call('plugin:app|version'), '1.4.2')
  await until(() => record().currentVersion === '1.4.2')
})

test('a build without keys asks no service, and still starts nothing that an overdue update would cut off', async t => {
  const service = await startReleaseService()
  t.after(service.stop)
  service.publish('1.4.2')
  const window = await openWindow(...service.args.filter(argument => argument.startsWith('--release-')))
  t.after(window.close)
  assert.equal(await window.call('plugin:app|bundle_type'), null)
  await window.openVault()
  await openSettings(window, 'Version')
  await window.sees("Updates aren't set up in this build.")

  const pendingUpdate = { targetVersion: '2.4.0', installScheduled: true, installMode: 'deadline' }
  writeFileSync(`${data}/update-state.local.json`, JSON.stringify({ updateState: { pendingUpdate } }))
  const input = { hostEntryId: 'h' }
  const transfer = { sessionId: 's', localPath: '/a', remotePath: '/b' }
  for (const [command, args, what] of [
    ['ssh_connect_with_vault_entry', { input }, 'SSH session'],
    ['sftp_open_session', { input }, 'SFTP session'],
    ['sftp_enqueue_upload', transfer, 'file upload'],
    ['sftp_enqueue_download', transfer, 'file download'],
    ['sftp_enqueue_directory_upload', transfer, 'folder upload'],
    ['sftp_enqueue_directory_download', transfer, 'folder download'],
    ['tunnel_start', { input }, 'SSH tunnel'],
  ])
    assert.equal(
      await window.call(command, args),
      `A mandatory update to version 2.4.0 is ready to install. Finish current work and let the update install before starting a new ${what}.`,
    )
  assert.deepEqual(service.requests, [])
})
