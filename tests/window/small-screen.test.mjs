// A screen of 1024 × 768, with a window manager that shows every window as large as it wants to be.
// Desktop small: SESSION_SCREEN=1024x768 SESSION_WM=xfwm4
import assert from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import { after, test } from 'node:test'

import { data, output, xdotool } from './device.mjs'
import { openWindow, until } from './driver.mjs'
import { press } from './person.mjs'
import { placeOfWindow, shownWindows, windowsShow } from './windows.mjs'

let window
after(() => window.close())

const isInSight = ({ x, y, width, height }) => x >= 0 && y >= 0 && x + width <= 1024 && y + height <= 768

test('every window opens with all its edges in sight, also one that was larger on another screen', async () => {
  window = await openWindow()
  await window.openVault()
  const [main] = await windowsShow(1)
  assert.ok(isInSight(main), JSON.stringify(main))
  const { right } = await window.boxOf('main button')
  assert.ok(right <= 1024)

  xdotool('getactivewindow', 'windowsize', 512, 768)
  await until(shownWindows, ([main]) => main.width === 512)
  xdotool('getactivewindow', 'windowsize', 1024, 768)
  await until(shownWindows, ([main]) => main.width === 1024)

  const windowId = await window.call('session_create_window', { windowType: 'file-editor' })
  const config = { title: 'here', tabType: 'welcome', status: 'connected', metadata: {} }
  await window.call('session_create_tab', { windowId, config })
  const source = { sourceX: 0, sourceY: 0, sourceWidth: 1024, sourceHeight: 768 }
  await window.call('open_file_editor_window', { windowId, ...source })
  await windowsShow(2)
  await until(shownWindows, shown => shown.every(isInSight))
  await window.click('button', 'Import from an SSH configuration…')
  await window.click('button', 'Other file…')
  const title = '^Choose an SSH configuration$'
  const chooser = await until(() => output('xdotool', 'search', '--onlyvisible', '--name', title).trim())
  await until(() => isInSight(placeOfWindow(chooser)))
  press('Escape')

  await window.close()
  const larger = { x: 500, y: 300, width: 1900, height: 600, isMaximised: false, isFullscreen: false }
  writeFileSync(`${data}/.window-state.json`, JSON.stringify({ main: larger }))
  window = await openWindow()
  // The window manager can still list the one before.
  await until(shownWindows, shown =>
    shown.some(main => isInSight(main) && main.width === 1024 && main.height === 600),
  )
})
