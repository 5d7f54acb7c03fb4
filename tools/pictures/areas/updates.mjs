import { renameSync, rmSync } from 'node:fs'

import { changeSetting, press } from '../../../tests/window/person.mjs'
import { record, startReleaseService } from '../../../tests/window/release-service.mjs'
import { small, take } from '../camera.mjs'

process.env.GDK_SCALE = '1'
const service = await startReleaseService()
service.publish('1.4.2')
const window = await service.openWindow()
const scene = async (name, text, options = { themes: ['dark'] }) => {
  await window.sees(text)
  await take(window, name, options)
}
const change = members =>
  window.call('plugin:store|set', {
    store: 'update-state.local.json',
    key: 'updateState',
    value: { ...record(), ...members },
  })

try {
  await window.canBeUsed()
  service.demandNewerClients()
  await changeSetting(window, 'serverMode', 'standalone')
  await changeSetting(window, 'selfHostedUrl', service.origin)
  await window.run(() => void (location.href = '/auth/sign-in'))
  await scene('too-old', 'Update now', { themes: ['dark', 'light'] })
  const manifests = `${service.site}/api/releases/manifests`
  renameSync(manifests, `${manifests}.away`)
  await window.click('button', 'Update now')
  await scene('too-old-failed', 'The update could not be installed.')
  renameSync(`${manifests}.away`, manifests)
  await changeSetting(window, 'serverMode', 'cloud')

  await window.openVault()
  await scene('notice', 'is ready to install.')
  press('ctrl+comma')
  await window.click('tab', 'Privacy')
  await scene('privacy', 'Report failed updates')
  await window.click('tab', 'Version')
  await scene('downloaded', 'Install when I quit', { themes: ['light'], sizes: [small] })

  const { pendingUpdate } = record()
  const mandatory = { installScheduled: true, installMode: 'deadline', deadlineAt: Date.now() + 86_400_000 }
  await change({ pendingUpdate: { ...pendingUpdate, ...mandatory } })
  await scene('scheduled', 'mandatory')
  await change({
    pendingUpdate: null,
    installedHistory: [{ version: '1.4.1', rolledBackFromVersion: '1.4.2' }],
  })
  await window.click('button', 'Check for updates')
  await scene('rolled-back', 'velith is up to date.')
  rmSync(service.site, { recursive: true })
  await window.click('button', 'Check for updates')
  await scene('failed', 'Could not check for updates.')

  await change({ pendingUpdate })
  await window.run(() => void (location.href = '/auth/sign-in'))
  await scene('sign-in', 'Restart and update')
} finally {
  await window.close()
  service.stop()
}
