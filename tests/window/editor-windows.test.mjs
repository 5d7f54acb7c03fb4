// Editors and file tabs in windows of their own: no text is lost, no transfer stops, and locking asks first.
// Desktop wide: SESSION_SCREEN=2400x1400
import assert from 'node:assert/strict'
import { execSync } from 'node:child_process'
import { chownSync, existsSync, readFileSync, statSync } from 'node:fs'
import { after, before, test } from 'node:test'

import { copy } from './desktop.mjs'
import { xdotool } from './device.mjs'
import { until } from './driver.mjs'
import { becomes, fill, paneOf, startSides } from './file-sides.mjs'
import { answer } from './lists.mjs'
import { changeSetting, connect, focusIsOn, makeBusy, pointer, press, stripIs, write } from './person.mjs'
import { makeProgram, saveProgramFor, textOf } from './programs.mjs'
import { fromAccountMenu } from './server-account.mjs'
import { onRow, openFiles, panelShows, transfer } from './transfer-panel.mjs'
import {
  clickOn,
  closeAnyway,
  closeWindow,
  detachedPageOf,
  hasTheFocus,
  makeRoom,
  modelHasWindows,
  pullOut,
  windowAt,
  windowIdOf,
  windowsShow,
} from './windows.mjs'

let sides, main, line, here, there, editor

before(async () => {
  makeRoom()
  ;({ window: main, line, here, there } = sides = await startSides())
  here.folder += '/work'
  fill(here.folder, { large: Buffer.alloc(40_000_000, 'x') })
  fill(there.folder, { hosts: 'first\r\n', motd: 'hello\n' })
  await openFiles(sides)
})
after(() => sides.stop())

const onServer = name => readFileSync(`${there.folder}/${name}`, 'utf8')
const hasText = (page, text) =>
  becomes(() => page.run(() => document.querySelector('.cm-content')?.innerText.trim()), text)
const inEditor = page => hasTheFocus(page).then(() => focusIsOn(page, 'Text of the file'))
const toMain = () => main.call('show_main_window').then(() => hasTheFocus(main))
const toEditor = async title => {
  await editor.call('focus_detached_window', { windowId: await windowIdOf(editor, title) })
  await inEditor(editor)
}

test('files open in one window for editors, which has no button for new tabs', async () => {
  await onRow(main, there, 'hosts', 'F4')
  editor = await detachedPageOf(main, 'hosts')
  await windowAt(70, 90)
  await inEditor(editor)
  await hasText(editor, 'first')
  assert.match(await editor.run(() => location.search), /type=file-editor/)
  assert.equal(await editor.has('[aria-label="New tab"]'), false)
  await stripIs(main, 'lab*')

  for (const [name, ...strip] of [
    ['motd', 'hosts', 'motd*'],
    ['hosts', 'hosts*', 'motd'],
  ]) {
    await toMain()
    await onRow(main, there, name, 'F4')
    await stripIs(editor, ...strip)
    await inEditor(editor)
  }
})

test('text stays selected in an editor while other text is selected elsewhere, and a paste replaces it', async () => {
  press('shift+End')
  await editor.appears('.cm-selectionBackground')
  await toMain()
  await onRow(main, there, 'motd', 'F2')
  await focusIsOn(main, 'New name')
  await becomes(() => editor.run(() => getSelection().toString()), '')
  write('news')
  await becomes(() => main.run(() => document.activeElement.value), 'news')
  press('Escape')
  await copy('second')
  await toEditor('hosts')
  press('ctrl+v')
  await hasText(editor, 'second')
  press('ctrl+z')
  await hasText(editor, 'first')
})

test('a middle click from another window inserts the text where it falls', async () => {
  await copy('selected', 'primary')
  // The window gets the focus sometimes before and sometimes after CodeMirror hears of the click.
  for (let i = 0; i < 4; ++i) {
    await toEditor('hosts')
    press('ctrl+Home')
    await toMain()
    // The main window lies over all but the right edge.
    await clickOn(editor, '.cm-line:last-child', 2, [0.99, 0.5])
    await hasText(editor, 'first\nselected')
    press('ctrl+z')
    await hasText(editor, 'first')
  }
  press('ctrl+Home')
})

test('a save shows in the file pane of the other window, and is made again whichever of the two reconnects', async () => {
  fill(there.folder, { later: '' })
  write('a')
  press('ctrl+s')
  await there.shows(['hosts', 'later', 'motd'])
  assert.equal(onServer('hosts'), 'afirst\r\n')

  line.cut()
  write('x')
  press('ctrl+s')
  await editor.sees('The connection to the server was lost')
  await toMain()
  await main.click('button', 'Reconnect')
  await stripIs(editor, 'hosts*', 'motd')
  assert.equal(onServer('hosts'), 'axfirst\r\n')

  await toEditor('hosts')
  line.cut()
  press('BackSpace')
  write('b')
  press('ctrl+s')
  await editor.click('button', 'Reconnect')
  await stripIs(editor, 'hosts*', 'motd')
  assert.equal(onServer('hosts'), 'abfirst\r\n')
  await closeWindow(editor)
  await modelHasWindows(main, 1)
  await until(() => line.open() === 0)
})

test('an editor keeps its cursor and its last search while another one shows', async () => {
  fill(there.folder, { lines: 'line\n'.repeat(200) })
  await toMain()
  press('F5')
  await onRow(main, there, 'lines', 'F4')
  editor = await detachedPageOf(main, 'lines')
  await inEditor(editor)
  await toMain()
  await onRow(main, there, 'motd', 'F4')
  await stripIs(editor, 'lines', 'motd*')
  press('alt+1')
  await stripIs(editor, 'lines*', 'motd')
  await inEditor(editor)
  press('ctrl+f')
  await focusIsOn(editor, 'Find')
  write('line')
  await editor.sees('200 matches')
  press('Escape')
  await inEditor(editor)
  press('ctrl+End', 'Up', 'Up')
  for (let i = 0; i < 2; ++i) {
    press('alt+2')
    await stripIs(editor, 'lines', 'motd*')
    await inEditor(editor)
    press('alt+1')
    await stripIs(editor, 'lines*', 'motd')
    await inEditor(editor)
  }
  press('shift+F3')
  await becomes(() => editor.run(() => getSelection().toString()), 'line')
  write('x')
  press('ctrl+s')
  await becomes(() => onServer('lines').split('\n').indexOf('x'), 197)
  await closeWindow(editor)
  await modelHasWindows(main, 1)
})

test('a busy page saves all that was typed before its window was closed', async () => {
  for (const keys of [
    ['ctrl+s', 'alt+F4', 'alt+F4'], // it asks nothing
    ['--delay', 200, 'alt+F4', 'Tab', 'Tab', 'Return'], // it asks, and "Save" is pressed
  ]) {
    fill(there.folder, { new: '' })
    await toMain()
    press('F5')
    await onRow(main, there, 'new', 'F4')
    editor = await detachedPageOf(main, 'new')
    await inEditor(editor)
    await pointer.moveTo(editor, '.cm-content')
    await makeBusy(editor)
    const typed = 'written in haste'
    xdotool('mousemove_relative', 2, 2, 'type', '--delay', 5, '--args', 1, typed, 'key', ...keys)
    await modelHasWindows(main, 1)
    assert.equal(onServer('new'), `${typed}\n`)
  }
})

test('text that only root may write is saved after the connection was lost', async () => {
  fill(there.folder, { secret: 'text' })
  const { uid, gid } = statSync(there.folder)
  execSync('chown root . secret; chmod 755 .; chmod 600 secret', { cwd: there.folder })
  await toMain()
  await there.hasKeys()
  press('F5')
  await main.seesNoMore('The connection to the server was lost')
  await onRow(main, there, 'secret', 'F4')
  editor = await detachedPageOf(main, 'secret')
  await editor.click('button', 'Open as root')
  await answer(editor, 'Password', 'secret')
  await editor.click('button', 'Trust and connect')
  await inEditor(editor)
  await editor.sees('root')
  await main.find('button', 'Elevated')
  write('a')
  line.cut()
  press('ctrl+s')
  await editor.click('button', 'Reconnect')
  await editor.sees('It was open as root, and no longer is')
  await editor.click('button', 'Save as root')
  await answer(editor, 'Password', 'secret')
  await stripIs(editor, 'secret*')
  await editor.sees('root')
  assert.equal(onServer('secret'), 'atext')
  chownSync(there.folder, uid, gid)
  await closeWindow(editor)
  await modelHasWindows(main, 1)
})

test('a file tab takes its upload along', async () => {
  await toMain()
  press('ctrl+shift+w')
  await stripIs(main)
  await openFiles(sides)
  line.rate.up = 200_000
  await transfer(main, here, 'large')
  await panelShows(main, /large.* of /)
  press('ctrl+shift+n')
  const other = await detachedPageOf(main, 'lab')
  await paneOf(other, 'lab').isIn(there.folder)
  await panelShows(other, /large/)
  await panelShows(main)

  await toMain()
  await fromAccountMenu(main, 'Other accounts')
  await main.sees('1 unfinished transfer will be cancelled.')
  press('Escape')
  await main.vanishes('[role=alertdialog]')
  await closeWindow(other)
  await other.sees('1 unfinished transfer will be cancelled.')
  await hasTheFocus(other)
  await focusIsOn(other, 'Cancel')
  press('Return')
  line.rate.up = Infinity
  await panelShows(other, /^large.*Done/)
  assert.equal(statSync(`${there.folder}/large`).size, 40_000_000)
  await closeWindow(other)
  await modelHasWindows(main, 1)
  await until(() => line.open() === 0)
})

test('files that are open in other programs go along with their file tab', async () => {
  const program = makeProgram('own-editor')
  await saveProgramFor(main, 'conf', program)
  fill(there.folder, { 'a.conf': 'first' })
  await toMain()
  await openFiles(sides)
  await onRow(main, there, 'a.conf', 'Return')
  const { save, copy } = await program.started()
  await main.sees('1 open')
  press('ctrl+shift+n')
  const other = await detachedPageOf(main, 'lab')
  await other.sees('1 open')

  // One after the other: the driver has one page in front at a time.
  const calls = { main: await main.watchCalls(), other: await other.watchCalls() }
  for (const text of ['second', 'third']) {
    save(text)
    await becomes(() => textOf(`${there.folder}/a.conf`), text)
  }
  const uploads = async page =>
    (await calls[page]()).filter(([command]) => command === 'sftp_enqueue_upload').length
  assert.equal(await uploads('main'), 0)
  assert.equal(await uploads('other'), 2)
  await closeAnyway(other, 'a.conf may still be open in another program.')
  await modelHasWindows(main, 1)
  await until(() => !existsSync(copy))
  await until(() => line.open() === 0)
})

test('unsaved text travels with its tab, and still saves when the file tab has closed', async () => {
  await changeSetting(main, 'allowMixedTabs', true)
  await toMain()
  await openFiles(sides)
  await onRow(main, there, 'hosts', 'F4')
  await inEditor(main)
  press('Right')
  write('1')
  await stripIs(main, 'lab', 'hosts, unsaved*')
  await pullOut(main, 'hosts', [1300, 200])
  editor = await detachedPageOf(main, 'hosts')
  await stripIs(editor, 'hosts, unsaved*')
  await inEditor(editor)
  write('2')
  await hasText(editor, 'a12bfirst')

  await toMain()
  press('ctrl+shift+w')
  await stripIs(main)
  await toEditor('hosts')
  press('ctrl+s')
  await stripIs(editor, 'hosts*')
  assert.equal(onServer('hosts'), 'a12bfirst\r\n')
})

/** The window comes forward with its question, in which "Cancel" has the keyboard. */
async function isAskedForText() {
  await editor.sees('The unsaved changes in hosts will be lost.')
  await hasTheFocus(editor)
  await focusIsOn(editor, 'Cancel')
}

async function keepText() {
  await isAskedForText()
  press('Return')
  await editor.vanishes('[role=alertdialog]')
}

test('a window with unsaved text asks once, and stays when that is asked for', async () => {
  write('3')
  await stripIs(editor, 'hosts, unsaved*')
  await closeWindow(editor)
  await closeWindow(editor)
  await keepText()
  await inEditor(editor)
  await hasText(editor, 'a123bfirst')
})

test('leaving the vault closes the other windows, unless one is kept for its text', async () => {
  await toMain()
  await connect(main, 'lab')
  press('ctrl+shift+n')
  await hasTheFocus(await detachedPageOf(main, 'lab'))
  const leave = async () => {
    await toMain()
    await fromAccountMenu(main, 'Other accounts')
    await main.sees('Close 1 open terminal?')
    await main.click('button', 'Lock')
  }
  await leave()
  await keepText()
  await main.vanishes('[role=alertdialog]')
  await modelHasWindows(main, 3)
  await hasText(editor, 'a123bfirst')
  assert.equal(line.open(), 2)

  await leave()
  await isAskedForText()
  press('Tab', 'Return')
  await modelHasWindows(main, 1)
  await windowsShow(1)
  await until(() => main.run(() => location.pathname === '/auth/sign-in'))
  await until(() => line.open() === 0)
  await becomes(async () => (await main.pages()).length, 1) // the spare has gone too
})
