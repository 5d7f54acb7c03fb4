import { execFileSync } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'

import { fill, paneOf } from '../../../tests/window/file-sides.mjs'
import {
  connect,
  enter,
  focusIsOn,
  pointer,
  press,
  shows,
  storeHost,
  stripIs,
} from '../../../tests/window/person.mjs'
import { startServer } from '../../../tests/window/server.mjs'
import { onRow, openFiles } from '../../../tests/window/transfer-panel.mjs'
import {
  detachedPageOf,
  hasTheFocus,
  holdAt,
  pane,
  placeOf,
  tab,
  takeHold,
} from '../../../tests/window/windows.mjs'
import { inWindow, large, resize, small, take } from '../camera.mjs'

const server = await startServer()
const served = mkdtempSync(`${tmpdir()}/served-`)
fill(served, { 'nginx.conf': 'server {\n    listen 443 ssl;\n    server_name example.org;\n}\n' })

const themes = ['dark', 'light']
const everyWay = { themes, sizes: [large, small] }
const moveActive = (x, y) => execFileSync('xdotool', ['getactivewindow', 'windowmove', String(x), String(y)])

async function open(window, name, command, keys) {
  await connect(window, name, keys)
  enter(String.raw`PS1='\[\e[1;32m\]anna@${name}\[\e[0m\]:\w$ '; clear; ${command}`)
  await shows(window, `anna@${name}:~$`)
}

await inWindow(async main => {
  await main.openVault()
  for (const name of ['app-1', 'app-2', 'queue', 'cache', 'gateway', 'lab'])
    await storeHost(main, server, name)
  await main.reload()
  await main.sees('anna@127.0.0.1')
  moveActive(0, 0)
  await open(main, 'gateway', 'uname -a')
  await open(main, 'cache', 'df -h /')
  await open(main, 'app-1', 'ls --color -l /')
  press('ctrl+shift+n')
  const other = await detachedPageOf(main, 'app-1')
  await hasTheFocus(other)
  moveActive(1280, 850)
  await focusIsOn(other, 'terminal app-1')
  await open(other, 'app-2', 'cat /etc/os-release')
  await take(other, 'two-tabs', everyWay)
  press('Menu')
  await other.sees('Move to the main window')
  await take(other, 'menu', { themes })
  press('Escape')
  await focusIsOn(other, 'terminal app-2')

  await open(other, 'queue', 'uptime', 'ctrl+shift+d')
  await open(other, 'lab', 'id', 'ctrl+shift+e')
  press('ctrl+shift+Left')
  await focusIsOn(other, 'terminal app-2')
  press('ctrl+shift+e')
  await focusIsOn(other, 'Find a host')
  await take(other, 'four-panes', everyWay)
  press('ctrl+shift+t')
  await other.sees('Hosts')
  await take(other, 'new-tab', { themes })

  await takeHold(other, tab('app-1'))
  for (const size of [large, small]) {
    const hold = async (place, selector) => {
      await holdAt([300, 24], () => main.has('[data-drop-gap]'))
      await hasTheFocus(main)
      await resize(main, size)
      await holdAt(await place(), () => main.has(selector))
    }
    await hold(() => placeOf(main, tab('cache'), [0, 0.5]), '[data-drop-gap]')
    await take(main, 'ghost', { themes, sizes: [size] })
    await hold(() => placeOf(main, pane('cache'), [0.85, 0.5]), '[data-placement-preview]')
    await take(main, 'dock', { themes, sizes: [size] })
    await hold(() => placeOf(main, pane('cache')), '[data-drag-title] p')
    await take(main, 'over-the-middle', { themes, sizes: [size] })
  }
  await holdAt([100, 24], () => main.has('[data-drop-gap]'))
  pointer.up()
  await hasTheFocus(main)
  await focusIsOn(main, 'terminal app-1')

  const there = paneOf(main, 'lab', served)
  await openFiles({ window: main, here: paneOf(main, 'this computer', process.env.HOME), there })
  await onRow(main, there, 'nginx.conf', 'F4')
  const editor = await detachedPageOf(main, 'nginx.conf')
  await hasTheFocus(editor)
  await focusIsOn(editor, 'Text of the file')
  enter('# moved to the new gateway')
  await stripIs(editor, 'nginx.conf, unsaved*')
  await take(editor, 'editor', everyWay)
}).finally(() => {
  server.stop()
  rmSync(served, { recursive: true })
})
