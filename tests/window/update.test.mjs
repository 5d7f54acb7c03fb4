// One installation's way: forged updates, a real one, and back again.
import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { after, before, test } from 'node:test'

import { data } from './device.mjs'
import { until } from './driver.mjs'
import { openSettings } from './person.mjs'
import { marker, readJson, record, startReleaseService } from './release-service.mjs'

let service, window, velith
before(async () => {
  service = await startReleaseService()
})
after(async () => {
  velith?.kill('SIGKILL')
  await window?.close()
  service.stop()
})

async function checkEndsIn(text) {
  const before = record().lastCheckedAt
  await window.click('button', 'Check for updates')
  await until(() => record().lastCheckedAt !== before)
  await window.sees(text)
}

test('a release that was tampered with changes nothing', async () => {
  service.publish('1.4.1')
  // It must not keep any update from being recorded.
  mkdirSync(data, { recursive: true })
  writeFileSync(`${data}/update-state.local.json`, '{"updateState":')
  window = await service.openWindow()
  assert.equal(
    readFileSync(`${data}/updates/run.marker`, 'utf8'),
    '{"version":"1.4.1","crashes":0,"rollbackAttempts":0}',
  )
  await window.openVault()
  await until(() => record()?.lastAutomaticCheckDay)
  await openSettings(window, 'Version')

  service.publish('1.4.2')
  for (const [file, from, to] of [
    ['api/releases/manifests', '"mandatory":false', '"mandatory":true '],
    ['files/velith-1.4.2-linux-x64', 'ELF', 'ELG'],
  ]) {
    const path = `${service.site}/${file}`
    const genuine = readFileSync(path)
    const forged = Buffer.from(genuine)
    forged.write(to, genuine.indexOf(from))
    writeFileSync(path, forged)
    await checkEndsIn('The update could not be verified.')
    assert.ok(
      service.isInstalled('1.4.1') && !record().pendingUpdate && !existsSync(`${data}/updates/pending`),
    )
    writeFileSync(path, genuine)
  }
})

test('the old version becomes the new one', async () => {
  await checkEndsIn('velith 1.4.2 is ready to install.')
  await window.click('button', 'Restart and update')
  await service.runs('1.4.2')
  await window.kill()
  assert.ok(service.isInstalled('1.4.2'))
  assert.deepEqual(readJson(`${data}/updates/confirmed-good.json`), { version: '1.4.1' })
})

test('after three crashes the version that worked is back, and stays', async () => {
  let log = ''
  const start = () => {
    velith = spawn(service.binary, service.args, { stdio: ['ignore', 'pipe', 'ignore'] })
    velith.stdout.on('data', text => (log += text))
  }
  const crash = () => (velith.kill('SIGKILL'), once(velith, 'exit'))
  for (const crashes of [1, 2]) {
    start()
    await until(marker, now => now?.version === '1.4.2' && now.crashes === crashes)
    await crash()
  }
  start()
  await until(() => log.includes('[CrashGuard] Rolled back to 1.4.1; restarting'))
  await until(() => marker()?.version === '1.4.1')
  assert.ok(service.isInstalled('1.4.1'))
  await crash()

  window = await service.openWindow()
  await window.sees('velith 1.4.2 kept failing, so velith went back to 1.4.1.')
  await window.canBeUsed()
  await window.appears('section[aria-label=Hosts]')
  await openSettings(window, 'Version')
  await checkEndsIn('velith is up to date.')
})
