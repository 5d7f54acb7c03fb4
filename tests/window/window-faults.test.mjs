// Whatever goes wrong with a detached window or a drag, the tab stands in a window that people can see.
// Desktop wide: SESSION_SCREEN=2400x1400
import assert from 'node:assert/strict'
import { chmodSync, existsSync, mkdtempSync, readdirSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { after, before, test } from 'node:test'

import { logs, output } from './device.mjs'
import { openWindow, pause, until } from './driver.mjs'
import { enter, openShells, pointer, press, stripIs, tabCalled } from './person.mjs'
import { startServer } from './server.mjs'
import {
  answerQuestion,
  makeRoom,
  modelHasWindows,
  moveTo,
  refuse,
  shownWindows,
  sparePage,
  tab,
  takeHold,
  takesKeys,
  windowAt,
  windowsShow,
} from './windows.mjs'

let main, server, pid, mainPage
// The server has homes of its own, but this folder is the same for both.
const shared = mkdtempSync(`${tmpdir()}/served-`)
chmodSync(shared, 0o777)

const logged = text => logs().split(text).length - 1
const starts = label => logged(`[Page ${label}] [Platform] Detected`)
const newestPage = () => Number(output('pgrep', '--newest', '-P', pid, 'WebKitWebProces'))

before(async () => {
  makeRoom()
  server = await startServer()
  main = await openWindow()
  await main.openVault()
  await openShells(main, server, 'one', 'two')
  pid = output('xdotool', 'getwindowpid', shownWindows()[0].id)
  mainPage = Number(output('pgrep', '--oldest', '-P', pid, 'WebKitWebProces'))
})
after(async () => {
  pointer.up()
  server.stop()
  await main.close()
  rmSync(shared, { recursive: true })
})

test('a tab whose move is refused is back in its place', async () => {
  for (const [command, move] of [
    ['create_detached_window', () => press('ctrl+shift+n')],
    ['drag_detach_tab', () => takeHold(main, tab('two')).then(() => (moveTo([1300, 200]), pointer.up()))],
  ]) {
    await refuse(main, command)
    await move()
    await main.sees(`Command ${command}_refused not`)
    await main.sees('Could not move the tab')
    await stripIs(main, 'one', 'two*')
    await modelHasWindows(main, 1)
    await takesKeys(main, 'two')
    await refuse(main, null)
  }
})

test('a window for which no descriptors are left is refused, and the program goes on', async () => {
  const open = readdirSync(`/proc/${pid}/fd`).length
  output('prlimit', '--pid', pid, `--nofile=${open + 4}:`)
  press('ctrl+shift+n')
  await main.sees('Too many connections and files are open')
  await stripIs(main, 'one', 'two*')
  output('prlimit', '--pid', pid, '--nofile=10000:')
})

/** The process of the spare with that number, once its page has started. */
async function spareProcess(number) {
  const label = await until(
    () => [...logs().matchAll(/\[spare\] Built spare window (\S+)/g)][number - 1]?.[1],
  )
  await until(() => starts(label))
  return newestPage()
}

let label, page

test('a tab gets its window though the button is up at once', async () => {
  const input = { tabId: (await tabCalled(main, 'two')).id, screenX: 0, screenY: 1000, allowMixedTabs: false }
  Object.assign(input, {
    tabOffsetX: 100,
    tabOffsetY: 20,
    grabOffsetX: 0,
    windowWidth: 900,
    windowHeight: 600,
  })
  page = await spareProcess(1)
  const spare = await sparePage(main)
  await spare.call('spare_window_ready')
  moveTo([1300, 200])
  label = `detached-${await main.call('drag_detach_tab', { input })}`
  await windowAt(1200, 180)
  await takesKeys(spare, 'two')
})

// The driver gives up when any page dies, so from here on only the desktop and the log tell what happens.

test('a spare whose page dies is replaced', async () => {
  process.kill(await spareProcess(2), 'SIGKILL')
  await until(() => logged('has crashed'))
  output('xdotool', 'windowmove', (await windowAt(1200, 180)).id, '1210', '180') // its page registers its bounds
  await spareProcess(3)
  assert.equal(logged('has crashed'), 1)
})

const keysReachTwo = async mark => {
  const file = `${shared}/two-${mark}`
  // What is typed before the terminal is back goes nowhere.
  await until(
    async () => (
      press('alt+2', 'ctrl+u'),
      enter(`touch ${shared}/$name-${mark}`),
      await pause(700), // keys that follow within half a second count as typed without looking
      existsSync(file)
    ),
  )
}

test('a page that dies comes back with its tabs, and they move to the main window when it keeps dying', async () => {
  const hasGivenUp = () => logged('have moved to the main window')
  const crash = async () => {
    const before = starts(label)
    process.kill(page, 'SIGKILL')
    await until(() => starts(label) > before || hasGivenUp())
    page = newestPage()
    return hasGivenUp()
  }
  await crash()
  await keysReachTwo('again')
  await until(crash)
  await windowsShow(1)
  await keysReachTwo('home')
})

test('a page that hangs is loaded again when the desktop closes its window', async () => {
  const before = starts('main')
  process.kill(mainPage, 'SIGSTOP')
  moveTo([400, 300])
  pointer.click() // which stays unanswered, as do these keys
  press(...Array(60).fill('BackSpace'))
  const asks = () => shownWindows().length === 2
  await until(async () => asks() || (press('alt+F4'), await pause(1000), asks()))
  await answerQuestion('Tab', 'Return')
  await until(() => starts('main') > before)
  await keysReachTwo('anew')
})
