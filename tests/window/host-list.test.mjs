import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'

import { drag } from './desktop.mjs'
import { output, run, xdotool } from './device.mjs'
import { openWindow, until } from './driver.mjs'
import { answer, rowAt, rowsAre, valueOf } from './lists.mjs'
import {
  changeElsewhere,
  changeSetting,
  findHost,
  focusIsIn,
  focusIsOn,
  pointer,
  press,
  stripIs,
  write,
} from './person.mjs'

const hostTable = 'cache_encrypted_host'
const folderTable = 'cache_encrypted_folder'

let window
const storeHost = (name, more = {}, columns = {}) =>
  window.storeRecord(
    hostTable,
    { name, host: `${name}.example`, port: 22, username: 'root', authType: 'none', ...more },
    columns,
  )
const count = async table => (await window.query(`SELECT id FROM ${table}`)).length
const listHasFocus = () => focusIsIn(window, '[role=listbox]')

/** Opens the menu of the selected rows by its key, and goes along these items. */
async function byMenu(...items) {
  await listHasFocus()
  press('Menu')
  for (const item of items) await window.click('menuitem', item)
  await window.vanishes('[role=menu]')
}

before(async () => {
  window = await openWindow()
  await window.openVault()
  const prod = await window.storeRecord(folderTable, { name: 'Prod' })
  const gate = await storeHost('gate', {}, { folderId: 'a folder that is gone' })
  await storeHost('web10')
  await storeHost('web2')
  await storeHost('db', { jumpHostIds: [gate], tags: ['postgres'] }, { folderId: prod })
  await window.reload()
})
after(() => window.close())

test('the keys lead into a folder and back, and what is typed searches through all folders', async () => {
  await rowsAre(window, 'Prod*', 'gate', 'web2', 'web10')
  await listHasFocus()
  press('Return')
  await rowsAre(window, 'db*')
  press('BackSpace')
  await rowsAre(window, 'Prod*', 'gate', 'web2', 'web10')
  write('prod postg')
  await rowsAre(window, 'db*')
  write('x')
  await window.sees('Nothing matches "prod postgx".')
  press('Escape', 'Escape')
  await listHasFocus()
})

test('Ctrl+Enter on a host opens its files, as its menu says', async () => {
  press('Down')
  await rowsAre(window, 'Prod', 'gate*', 'web2', 'web10')
  press('ctrl+Return')
  await until(async () => {
    const { tabs } = await window.call('session_get_state')
    return Object.values(tabs).some(({ title, type }) => title === 'gate' && type === 'sftp')
  })
  press('ctrl+shift+w')
  await listHasFocus()
  press('Up')
  await rowsAre(window, 'Prod*', 'gate', 'web2', 'web10')
})

test('a search can begin with a composed character', async () => {
  const [acute, e] = [21, 26] // codes of real keys: by name they would pass the input method
  run('setxkbmap', ['de'])
  press(acute, e)
  await until(
    () => valueOf(window, 'Search hosts'),
    text => text === 'é',
  ).finally(() => run('setxkbmap', ['us']))
  press('Escape', 'Escape')
  await listHasFocus()
})

test('addresses stand in the font that was chosen for the terminal', async () => {
  const value = { fontFamily: '"Fira Code", monospace' }
  await changeSetting(window, 'terminal', value)
  const fontOfAddress = () =>
    window.run(() => {
      const parts = [...document.querySelectorAll('[role=option] *')]
      return getComputedStyle(parts.findLast(part => part.textContent === 'root@gate.example')).fontFamily
    })
  await until(fontOfAddress, font => font === value.fontFamily)
})

test('a search without a match becomes a new host, and the focus comes back from its dialog', async () => {
  await window.type('Search hosts', 'me@new.example:2222')
  await window.vanishes('[role=listbox]')
  press('Tab', 'Tab', 'Tab', 'Tab', 'Return')
  assert.equal(await valueOf(window, 'Address'), 'new.example')
  assert.deepEqual([await valueOf(window, 'User'), await valueOf(window, 'Port')], ['me', '2222'])
  press('Escape')
  await focusIsOn(window, 'New host')
  press('ctrl+f', 'Escape')
  await rowsAre(window, 'Prod*', 'gate', 'web2', 'web10')
})

test('a folder is made and renamed, and as a favourite it stands in the sidebar', async () => {
  await window.click('button', 'New folder')
  await answer(window, 'Name', 'Lap')
  await rowsAre(window, 'Lap*', 'Prod', 'gate', 'web2', 'web10')
  await listHasFocus()
  await window.reload()
  await listHasFocus()
  press('F2')
  await answer(window, 'Name', 'Lab')
  await byMenu('Favourite')
  await window.find('link', 'Lab')
  await window.reload()
  await window.click('link', 'Lab')
  await window.sees('This folder is empty')
  await window.click('link', 'Hosts')
})

test('several rows are dragged into a folder, and one back onto the breadcrumb', async () => {
  const isOver = () => window.has('[data-drop]')
  // What is dragged shows in a window of its own. At the pointer it would cover the name of the folder.
  const hangsBelow = () => {
    const [, picture] =
      output('xwininfo', '-root', '-tree').match(/"velith-automation": \(\) .*\+(\d+)$/m) ?? []
    const [, pointer] = xdotool('getmouselocation').match(/y:(\d+)/)
    return picture - pointer > 10
  }
  await listHasFocus()
  press('End', 'shift+Up')
  await rowsAre(window, 'Lab', 'Prod', 'gate', 'web2*', 'web10*')
  await pointer.moveTo(window, rowAt(5))
  await drag(
    () => pointer.moveTo(window, rowAt(1)),
    async () => (await isOver()) && hangsBelow(),
  )
  await rowsAre(window, 'Lab', 'Prod', 'gate*')

  await window.click('link', 'Lab')
  await rowsAre(window, 'web2*', 'web10')
  await pointer.moveTo(window, rowAt(1))
  await drag(() => pointer.moveTo(window, 'nav[aria-label=Folder] button'), isOver)
  await rowsAre(window, 'web10*')
  await window.reload()
  await rowsAre(window, 'Lab*', 'Prod', 'gate', 'web2')
})

test('a folder moves by its menu but not into itself, and leaves its content one level up', async () => {
  await byMenu('Move to folder', 'Prod')
  await rowsAre(window, 'Prod*', 'gate', 'web2')
  await listHasFocus()
  press('Menu')
  await window.find('menuitem', 'Rename F2')
  assert.ok(!(await window.run(() => document.body.innerText.includes('Move to folder'))))
  press('Escape')

  await window.click('link', 'Lab')
  await rowsAre(window, 'web10*')
  await listHasFocus()
  press('BackSpace')
  await rowsAre(window, 'Lab*', 'db')
  press('Delete')
  await window.click('button', 'Delete folder')
  await rowsAre(window, 'db*', 'web10')
  await window.reload()
  await listHasFocus()
  press('Return')
  await rowsAre(window, 'db*', 'web10')
})

test('deleting names the hosts that lose their way, and the neighbour takes the place', async () => {
  press('BackSpace', 'Down', 'Delete')
  await window.sees('db connects through it')
  await window.click('button', 'Delete host')
  await rowsAre(window, 'Prod', 'web2*')
  await listHasFocus()
  assert.equal((await window.call('host_list_cached')).length, 3)
})

test("what can't be read stands last, hides nothing and can be deleted", async () => {
  const broken = { payloadNonce: 'AAAAAAAAAAAAAAAA' }
  await window.storeRecord(folderTable, { name: 'Broken' }, broken)
  await storeHost('broken', {}, broken)
  await window.reload()
  await listHasFocus()
  press('End', 'shift+Up')
  await rowsAre(window, 'Prod', 'web2', "Can't be read*", "Can't be read*")
  await window.click('button', 'Delete')
  await window.click('button', 'Delete item')
  await rowsAre(window, 'Prod', 'web2', "Can't be read*")
  await listHasFocus()
  press('Delete')
  await window.click('button', 'Delete item')
  await rowsAre(window, 'Prod', 'web2*')
  assert.deepEqual([await count(folderTable), await count(hostTable)], [1, 3])
})

test('hosts of one name have their folders beside it in searches, on sign-in cards and in tabs', async () => {
  const storeIn = async (folder, name) =>
    storeHost(name, {}, { folderId: await window.storeRecord(folderTable, { name: folder }) })
  await storeIn('Acker', 'shop')
  const other = await storeIn('Birke', 'shop2')
  await window.reload()
  await listHasFocus()
  write('shop')
  await rowsAre(window, 'shop*', 'shop2')
  await changeElsewhere(window, other, { name: 'shop' })
  await rowsAre(window, 'shop · Acker*', 'shop · Birke')
  press('Return')
  await window.sees('Sign in to shop · Acker')
  await findHost(window, 'shop')
  await rowsAre(window, 'shop · Acker*', 'shop · Birke')
  press('Down', 'Return')
  await window.sees('Sign in to shop · Birke')
  await stripIs(window, 'shop · Acker, connecting', 'shop · Birke, connecting*')
})
