// A screen of 1024 × 768, of which the desktop keeps a strip for itself.
// Desktop small: SESSION_SCREEN=1024x768
import assert from 'node:assert/strict'
import { mkdirSync, writeFileSync } from 'node:fs'
import { after, before, test } from 'node:test'

import { data, run } from './device.mjs'
import { openWindow, until } from './driver.mjs'
import { shownWindows, windowsShow } from './windows.mjs'

let window

before(() => {
  const folder = `${process.env.HOME}/.config/openbox`
  mkdirSync(folder, { recursive: true })
  writeFileSync(
    `${folder}/rc.xml`,
    '<openbox_config xmlns="http://openbox.org/3.4/rc"><margins><bottom>40</bottom></margins></openbox_config>',
  )
  run('openbox', ['--reconfigure'])
})
after(() => window.close())

const isInSight = ({ x, y, width, height }) => x >= 0 && y >= 0 && x + width <= 1024 && y + height <= 728

test('every window opens with all its edges in sight, also one that was larger on another screen', async () => {
  window = await openWindow()
  await window.openVault()
  await windowsShow(1)
  await until(shownWindows, ([main]) => isInSight(main) && main.width === 1024 && main.height === 728)
  const { right } = await window.boxOf('main button')
  assert.ok(right <= 1024)

  const windowId = await window.call('session_create_window', { windowType: 'file-editor' })
  const config = { title: 'here', tabType: 'welcome', status: 'connected', metadata: {} }
  await window.call('session_create_tab', { windowId, config })
  const source = { sourceX: 0, sourceY: 0, sourceWidth: 1024, sourceHeight: 728 }
  await window.call('open_file_editor_window', { windowId, ...source })
  await windowsShow(2)
  await until(shownWindows, shown => shown.every(isInSight))

  await window.close()
  const main = { x: 500, y: 300, width: 1900, height: 600, isMaximised: false, isFullscreen: false }
  writeFileSync(`${data}/.window-state.json`, JSON.stringify({ main }))
  window = await openWindow()
  await windowsShow(1)
  await until(shownWindows, ([main]) => isInSight(main) && main.width === 1024 && main.height === 600)
})
