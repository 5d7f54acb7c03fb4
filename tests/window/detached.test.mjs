// Detached windows without the pointer: their commands, the spare, moves by menu and keys, and how they end.
// Desktop wide: SESSION_SCREEN=2400x1400
import assert from 'node:assert/strict'
import { spawnSync } from 'node:child_process'
import { chmodSync, mkdirSync, mkdtempSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { after, before, test } from 'node:test'

import { output, xdotool } from './device.mjs'
import { freePort, pause, program, until } from './driver.mjs'
import { chooseItem, paneOf } from './file-sides.mjs'
import { startLine } from './line.mjs'
import {
  connect,
  enter,
  focusIsOn,
  hasPrompt,
  openShells,
  pick,
  pointer,
  press,
  screensOf,
  shows,
  storeHost,
  stripIs,
  tabCalled,
  write,
} from './person.mjs'
import { startServer } from './server.mjs'
import { openFiles, panelShows, transfer } from './transfer-panel.mjs'
import {
  closeAnyway,
  closeWindow,
  detachedPageOf,
  hasTheFocus,
  makeRoom,
  modelHasWindows,
  openWatched,
  pageOfWindow,
  shownWindows,
  sparePage,
  takesKeys,
  windowAt,
  windowIdOf,
  windowsShow,
} from './windows.mjs'

let main, exitCode, server, line, farLine

before(async () => {
  makeRoom()
  server = await startServer()
  line = await startLine(server)
  farLine = await startLine(server)
  ;({ window: main, exitCode } = await openWatched())
  await main.openVault()
  await storeHost(main, line, 'three')
  await storeHost(main, farLine, 'far')
  await openShells(main, line, 'one', 'two')
})
after(async () => {
  server.stop()
  await main.close()
})

/** A window of the model with a new tab of that title. */
async function modelWindow(title) {
  const windowId = await main.call('session_create_window')
  const config = { title, tabType: 'welcome', status: 'connected', metadata: {} }
  await main.call('session_create_tab', { windowId, config })
  return windowId
}

/** A page that shows its first frame may still read the settings and the port forwards, and ask to be shown. */
const isMoreThanStarting = ([command]) =>
  !/^plugin:(app|store|event|log)|^plugin:window\|show$|^tunnel_list$|_ready$/.test(command)

async function closeLast(page) {
  await closeWindow(page)
  await modelHasWindows(main, 1)
  await windowsShow(1)
}

test('a window that is built for a drag floats until it is made an ordinary one', async () => {
  const windowId = await modelWindow('here')
  const input = { tabId: windowId, x: 1500, y: 300, width: 900, height: 600, tabOffsetX: 120, tabOffsetY: 16 }
  const create = change => main.call('create_detached_window_at_position', { input: { ...input, ...change } })
  assert.equal(await create({ tabId: 'a b' }), 'Invalid window id: "a b"')
  assert.equal(await create(), null)
  const { width, height } = await windowAt(1380, 284, 'ABOVE SKIP_TASKBAR')
  assert.deepEqual([width, height], [900, 600])
  const page = await pageOfWindow(main, windowId)
  await stripIs(page, 'here*')
  await page.sees('anna@127.0.0.1')

  await main.call('finalize_detached_window', { windowId })
  const { id } = await windowAt(1380, 284)
  assert.equal(output('xdotool', 'getwindowname', id), 'here – velith')
  await main.call('update_detached_window_position', {
    windowId,
    x: 1300,
    y: 400,
    tabOffsetX: 150,
    tabOffsetY: 20,
  })
  await windowAt(1150, 380)
  await main.call('hide_detached_window', { windowId })
  await windowsShow(1)
  const at = (x, y, excludeWindowId) => main.call('get_window_at_position', { x, y, excludeWindowId })
  assert.deepEqual(await at(2050, 980), { found: true, windowId })
  assert.deepEqual(await at(2051, 980), { found: false, windowId: null })
  assert.deepEqual(await at(2050, 980, windowId), { found: false, windowId: null })
  await main.call('show_detached_window', { windowId })
  await windowAt(1150, 380)

  const refusals = [
    ['create_detached_window', { tabId: windowId }, `Window for tab ${windowId} already exists`],
    ['open_file_editor_window', { windowId }, `Window detached-${windowId} already exists`],
    ['close_detached_window', {}, 'Only a detached window closes itself here'],
    ['focus_detached_window', { windowId: 'main' }, 'Window detached-main not found'],
  ]
  for (const [command, args, refusal] of refusals) assert.equal(await main.call(command, args), refusal)
  await closeLast(page)
})

test('an address that names no window shows no tab and stays, and a window without a tab closes itself', async () => {
  assert.equal(await main.call('create_detached_window', { tabId: '' }), 'detached-')
  const nameless = await until(async () => {
    for (const page of await main.pages())
      if (
        await page
          .run(() => location.search === '?window=' && !!document.querySelector('header'))
          .catch(() => {})
      )
        return page
  })
  const calls = await nameless.watchCalls()
  const tabId = await main.call('session_create_window')
  await main.call('create_detached_window', { tabId })
  await modelHasWindows(main, 1)
  await windowsShow(2)
  await stripIs(nameless)
  assert.deepEqual((await calls()).filter(isMoreThanStarting), [])
  await closeLast(nameless)
})

test('a tab and a pane move to another window and back with the keyboard alone, and the spare rests', async () => {
  const spareCalls = await (await sparePage(main)).watchCalls()
  const byMenu = async (page, item) => {
    // The menu opens at the cursor, and not while that moves.
    await until(async () => (await page.has('[role=menu]')) || (press('Menu'), await pause(500)))
    await chooseItem(page, item)
  }
  await main.call('show_main_window')
  await takesKeys(main, 'two')
  // As the progress bar of apt ends: what scrolls are all rows of this terminal, but not all of the other window's.
  enter(String.raw`seq 100; printf '\e7\e[0;%dr\e8' $(tput lines)`)
  await takesKeys(main, 'two')
  const calls = await main.watchCalls()
  press('ctrl+shift+n', ...'x'.repeat(20))
  await until(async () => (await calls()).some(([command]) => command === 'hold_keys_for_tab'))
  write('y'.repeat(20))
  const other = await detachedPageOf(main, 'two')
  await hasTheFocus(other)
  await focusIsOn(other, 'terminal two')
  await shows(other, 'y'.repeat(20))
  press('ctrl+u')
  await takesKeys(other, 'two')
  const typed = /[$#] *[xy]/ // behind the prompt, which names this computer
  assert.doesNotMatch((await screensOf(main)).join(), typed, 'they were not meant for the shell beside it')

  // Of what is typed while a tab moves, either window can have held back a part.
  const beginChange = page =>
    page.run(() => __VELITH_SHELL__.holdKeys(new Promise(end => (globalThis.endChange = end))))
  await main.call('show_main_window')
  await takesKeys(main, 'one')
  await beginChange(main)
  write('echo wh')
  await main.call('hold_keys_for_tab')
  await other.call('focus_detached_window', { windowId: await windowIdOf(other, 'two') })
  await hasTheFocus(other)
  write('ol')
  await beginChange(other)
  write('e-$((6*7))\n')
  await other.call('take_keys_for_tab')
  await other.run(() => endChange())
  await shows(other, 'whole-42')

  press('ctrl+shift+o')
  await hasTheFocus(main)
  await focusIsOn(main, 'Hosts')
  press('alt+1')
  await focusIsOn(main, 'terminal one')
  await connect(main, 'three', 'ctrl+shift+d')
  enter('name=three')
  await takesKeys(main, 'three')
  await byMenu(main, 'Move to "two"')
  await stripIs(other, 'two', 'three*')
  await takesKeys(other, 'three')

  await byMenu(other, 'Move to the main window')
  await takesKeys(main, 'three')
  await main.call('focus_detached_window', { windowId: await other.run(() => location.search.split('=')[1]) })
  await takesKeys(other, 'two')
  // Replayed in a narrower terminal, this word would be broken at its right edge.
  enter(String.raw`seq 200; printf '\e[105G%s\n' far-$((6*7))`)
  await shows(other, 'far-42')
  await byMenu(other, 'Move to the main window')
  await stripIs(main, 'one', 'three', 'two*')
  await shows(main, 'far-42')
  await shows(main, '\n199\n200\n')
  await takesKeys(main, 'two')
  await modelHasWindows(main, 1)
  await windowsShow(1)
  assert.equal(line.open(), 3)
  assert.deepEqual((await spareCalls()).filter(isMoreThanStarting), [])
})

test('keys that are held reach no page before one takes them', async () => {
  await main.call('hold_keys_for_tab')
  write('echo held-$((6*7))')
  press('Return')
  await pause(500)
  assert.doesNotMatch((await screensOf(main)).join(), /held/)
  await main.call('take_keys_for_tab')
  await shows(main, 'held-42')

  await main.call('hold_keys_for_tab')
  await pointer.moveTo(main, '.xterm')
  pointer.click()
  enter('echo clicked-$((6*7))')
  await shows(main, 'clicked-42')
  await main.call('take_keys_for_tab')
})

test('the text above a reconnect that failed moves with its tab', async () => {
  await connect(main, 'far')
  enter('echo kept-$((6*7))')
  await shows(main, 'kept-42')
  farLine.target = { port: await freePort() }
  farLine.cut()
  await main.click('button', 'Reconnect')
  await main.sees('Could not connect to far')
  press('ctrl+shift+n')
  const other = await detachedPageOf(main, 'far')
  await other.sees('Could not connect to far')
  await shows(other, 'kept-42')
  farLine.target = server
  await other.click('button', 'Try again')
  await hasPrompt(other, 'far')
  await shows(other, 'kept-42')
  await closeAnyway(other)
  await modelHasWindows(main, 1)
  await windowsShow(1)
  await takesKeys(main, 'two')
})

test('what one window writes into a record, the other shows', async () => {
  press('ctrl+shift+n')
  const other = await detachedPageOf(main, 'two')
  await takesKeys(other, 'two')
  await pick(other, 'anna@fourth.example')
  await other.click('button', 'New host')
  await other.type('Name', 'fourth')
  await other.click('button', 'Add host')
  await main.call('session_set_active_tab', { windowId: null, tabId: null })
  await main.sees('fourth')

  // The turn of a record holds across windows, and ends with its window.
  await other.run(() =>
    new Promise(held => navigator.locks.request('a', () => new Promise(held))).then(() => {}),
  )
  const isFree = () => main.run(() => navigator.locks.request('a', { ifAvailable: true }, Boolean))
  assert.equal(await isFree(), false)
  await closeAnyway(other)
  await modelHasWindows(main, 1)
  await windowsShow(1)
  await until(isFree)
  await until(() => line.open() === 2)
})

test('the main window asks about its terminals and ends them, and a key in the other window brings it back', async () => {
  await main.call('show_main_window')
  await hasTheFocus(main)
  press('alt+2')
  await takesKeys(main, 'three')
  press('ctrl+shift+n')
  const other = await detachedPageOf(main, 'three')
  await hasTheFocus(other)
  await main.call('hold_keys_for_tab') // still, as on a slow computer
  await main.call('show_main_window')
  await takesKeys(main, 'one')
  line.hold()
  await pick(main, 'two')
  await until(() => line.open() === 3)
  press('ctrl+shift+n')
  await main.sees("The tab is busy, and can't change windows just now")

  await closeAnyway(main)
  await windowsShow(1)
  line.release()
  await until(() => line.open() === 1)
  await takesKeys(other, 'three')

  press('ctrl+shift+o')
  main = await pageOfWindow(other)
  const { id } = await windowAt(40, 60)
  assert.match(output('xprop', '-id', id, '_MOTIF_WM_HINTS'), /= 0x2, 0x0, 0x0/)
  await main.canBeUsed()
  await hasTheFocus(main)
  await focusIsOn(main, 'Hosts')
  await stripIs(main)
})

test('an upload of the main window goes on in the other one when that closes', async () => {
  const here = paneOf(main, 'this computer', process.env.HOME)
  const there = paneOf(main, 'far', mkdtempSync(`${tmpdir()}/served-`))
  chmodSync(there.folder, 0o777)
  writeFileSync(`${here.folder}/large`, Buffer.alloc(4_000_000))
  const other = await detachedPageOf(main, 'three')
  await openFiles({ window: main, here, there }, 'far')
  farLine.rate.up = 100_000
  await transfer(main, here, 'large')
  await panelShows(main, /large.* of /)
  await closeWindow(main)
  await windowsShow(1)
  await stripIs(other, 'three*', 'far')
  farLine.rate.up = Infinity

  await takesKeys(other, 'three')
  press('alt+2')
  await panelShows(other, /^large.*Done/)
  assert.equal(statSync(`${there.folder}/large`).size, 4_000_000)
  rmSync(there.folder, { recursive: true })
  press('ctrl+shift+w')
  await stripIs(other, 'three*')
  press('ctrl+shift+o')
  main = await pageOfWindow(other)
  await main.canBeUsed()
})

test('a folder that a slow server still lists does not keep the main window from closing', async () => {
  const other = await detachedPageOf(main, 'three')
  const here = paneOf(main, 'this computer', process.env.HOME)
  const there = paneOf(main, 'far', mkdtempSync(`${tmpdir()}/served-`))
  chmodSync(there.folder, 0o777)
  mkdirSync(`${there.folder}/large`)
  for (let i = 0; i < 5000; ++i) writeFileSync(`${there.folder}/large/${i}${'x'.repeat(200)}`, '')
  await openFiles({ window: main, here, there }, 'far')
  farLine.rate.down = 30_000
  await transfer(main, there, 'large')
  await panelShows(main, /^large/)
  await closeAnyway(main, '1 unfinished transfer will be cancelled.')
  await windowsShow(1)
  farLine.rate.down = Infinity
  rmSync(there.folder, { recursive: true })
  await takesKeys(other, 'three')
  press('ctrl+shift+o')
  main = await pageOfWindow(other)
  await main.canBeUsed()
})

test('the last window to close asks for all that ends with velith, and another start brings the main one back', async () => {
  const other = await detachedPageOf(main, 'three')
  await sparePage(main)
  const { hostId: hostEntryId } = await tabCalled(main, 'three')
  const forwards = [
    { id: 'f', localPort: await freePort(), targetHost: '127.0.0.1', targetPort: server.port },
  ]
  assert.equal((await main.call('tunnel_start', { input: { hostEntryId, forwards } })).opened, true)
  const question = 'Close 1 port forward?'
  const isAsked = async question => {
    await other.sees(question)
    await hasTheFocus(other)
    await focusIsOn(other, 'Cancel')
    press('Return')
    await other.vanishes('[role=alertdialog]')
  }
  await main.call('focus_detached_window', { windowId: await windowIdOf(main, 'three') })
  await takesKeys(other, 'three')
  await closeWindow(main)
  await windowsShow(1)
  xdotool('windowminimize', shownWindows()[0].id)
  await closeWindow(other)
  await isAsked('Close 1 open terminal and 1 port forward?')

  press('ctrl+shift+w')
  await isAsked(question)
  await stripIs(other)
  await closeWindow(other)
  await isAsked(question)
  press('ctrl+shift+t')
  await stripIs(other, 'New tab*')
  assert.equal((await other.call('tunnel_list')).length, 1)

  assert.equal(spawnSync(program).status, 0)
  main = await pageOfWindow(other)
  await main.canBeUsed()
  await windowsShow(2)
  await other.call('focus_detached_window', { windowId: await windowIdOf(other, 'New tab') })
  await hasTheFocus(other)
  assert.equal(spawnSync(program).status, 0)
  await hasTheFocus(main)
  await other.run(() => {
    for (const label of ['main', __VELITH_SHELL__.label]) void velith.call('plugin:window|close', { label })
  })
  const asks = page => page.run(q => document.body.innerText.includes(q), question).catch(() => false)
  const last = await until(async () => ((await asks(main)) ? main : (await asks(other)) && other))
  await hasTheFocus(last)
  await focusIsOn(last, 'Cancel')
  press('Tab', 'Return')
  assert.equal(await exitCode(), 0)
  assert.deepEqual(shownWindows(), [])
})
