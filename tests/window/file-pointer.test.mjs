// File panes under a real pointer, and with the desktop around them.
import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { existsSync, symlinkSync } from 'node:fs'
import { after, before, test } from 'node:test'

import { chooseFile, dropFile } from './desktop.mjs'
import { pause, until } from './driver.mjs'
import { chooseItem, fill, holds, numbered, openFiles, startSides } from './file-sides.mjs'
import { changeSetting, focusIsOn, holdNotices, pointer, press } from './person.mjs'

let window, line, here, there, stop

before(async () => {
  ;({ window, line, here, there, stop } = await startSides(window =>
    changeSetting(window, 'allowMixedTabs', true),
  ))
  await openFiles(window)
})
after(() => stop())

test('a click selects, a double click opens, and the menu of the folder begins a name', async () => {
  const folder = await there.show({ 'inner/file': '', a: '', b: '' })
  press('ctrl+a')
  await there.hasSelected(['inner', 'a', 'b'])
  await pointer.moveTo(window, there.row('a'))
  pointer.click()
  await there.hasSelected(['a'])
  await pointer.moveTo(window, there.row('inner'))
  pointer.click(1, 2)
  await there.isIn(`${folder}/inner`)

  await pointer.moveTo(window, '[aria-label="Side of lab"] [aria-label="Folder menu"]')
  pointer.click()
  await chooseItem(window, 'New folder')
  await focusIsOn(window, 'Name of the new folder')
  press('Escape')
  await there.hasKeys()
})

test("the other side's menus open at the first click", async () => {
  for (const [side, menu] of [
    ['this computer', 'Folder menu'],
    ['lab', 'Places'],
  ]) {
    await pointer.moveTo(window, `[aria-label="Side of ${side}"] [aria-label="${menu}"]`)
    pointer.click()
    await window.appears('[role=menu]')
    press('Escape')
    await focusIsOn(window, `Files on ${side}`)
  }
})

test('Ctrl adds and takes away, Shift reaches from the last click, and Delete takes just those', async () => {
  const folder = await there.show({ a: '', b: '', c: '', d: '', e: '', f: '' })
  const clicks = [
    ['b', undefined, ['b']],
    ['d', 'shift', ['b', 'c', 'd']],
    ['a', 'shift', ['a', 'b']],
    ['e', 'ctrl', ['a', 'b', 'e']],
    ['c', 'shift', ['c', 'd', 'e']],
    ['a', 'ctrl', ['a', 'c', 'd', 'e']],
    ['d', 'ctrl', ['a', 'c', 'e']],
  ]
  for (const [name, key, selected] of clicks) {
    await pointer.moveTo(window, there.row(name), [0.2, 0.5])
    if (key) pointer.clickWith(key)
    else pointer.click()
    await there.hasSelected(selected)
  }
  press('Delete')
  await window.sees('Delete 3 items from lab?')
  await window.click('button', 'Delete')
  await there.shows(['b', 'd', 'f'])
  await holds(folder, ['b', 'd', 'f'])
  await there.hasKeys()
})

async function drag(from, to, label) {
  await pointer.moveTo(window, from, [0.2, 0.5])
  pointer.down()
  await pointer.moveTo(window, to, [0.2, 0.5])
  await window.sees(label)
}

test('rows that are dragged are uploaded, downloaded, or moved and brought back', async () => {
  const served = await there.show({ 'inbox/': '', 'log.txt': 'log' })
  const local = await here.show({ 'site/index.html': 'page', 'a.txt': 'a', 'b.txt': 'b' })
  const name = folder => folder.split('/').at(-1)

  await drag(here.row('b.txt'), there.list, `Upload b.txt to ${name(served)}`)
  press('Escape')
  await window.seesNoMore('Upload b.txt')
  pointer.up()

  press('Home', 'shift+Down')
  await here.hasSelected(['site', 'a.txt'])
  await drag(here.row('a.txt'), there.row('inbox'), 'Upload 2 items to inbox')
  await pause(1000) // on other rows a tooltip comes by then
  assert.equal(await window.has('[role=tooltip]'), false, 'it would hide the folders')
  pointer.up()
  await holds(`${served}/inbox`, ['a.txt', 'site'])
  await holds(`${served}/inbox/site`, ['index.html'])

  await drag(there.row('log.txt'), here.list, `Download log.txt to ${name(local)}`)
  pointer.up()
  await here.shows(['site', 'a.txt', 'b.txt', 'log.txt'])

  await holdNotices(window)
  await drag(there.row('log.txt'), there.row('inbox'), 'Move log.txt to inbox')
  pointer.up()
  await there.shows(['inbox'])
  await holds(`${served}/inbox`, ['a.txt', 'log.txt', 'site'])
  await window.sees('Undo')
  await window.run(() => document.querySelector('[data-sonner-toast] [data-action]').click())
  await there.shows(['inbox', 'log.txt'])
  await holdNotices(window, false)
  assert.ok(!existsSync(`${served}/b.txt`))

  const empty = await here.show({ '.hidden': '' })
  await drag(
    there.row('log.txt'),
    '[aria-label="Side of this computer"] p',
    `Download log.txt to ${name(empty)}`,
  )
  assert.equal(await window.run(() => String(getSelection())), '')
  press('Escape')
  pointer.up()
})

test('what is dropped while a folder is being opened goes there, and while it is a file, where it falls', async () => {
  for (const [opened, folder] of [
    ['far', 'far'],
    ['b.txt', 'other'],
  ]) {
    const served = await there.show({ 'far/': '', 'other/': '', 'b.txt': '' })
    await here.show({ 'a.txt': '' })
    await pointer.moveTo(window, there.row(opened), [0.2, 0.5])
    line.signal('SIGSTOP')
    pointer.click(1, 2)
    await drag(here.row('a.txt'), there.row('other'), `Upload a.txt to ${folder}`)
    pointer.up()
    line.signal('SIGCONT')
    await holds(`${served}/${folder}`, ['a.txt'])
  }
  await focusIsOn(window, 'Text of the file')
  press('ctrl+shift+w')
})

test('a file from the desktop is uploaded into the folder that it is dropped on', async () => {
  const served = await there.show({ 'inbox/': '' })
  fill(here.folder, { 'from the desktop': 'dropped' })
  await dropFile(window, `${here.folder}/from the desktop`, () =>
    pointer.moveTo(window, there.row('inbox'), [0.2, 0.5]),
  )
  await holds(`${served}/inbox`, ['from the desktop'])
})

test('files that were copied in a file manager are pasted as an upload', async () => {
  const served = await there.show({ 'inbox/': '' })
  const addresses = [1, 2].map(number => `file://${here.folder}/copied%20${number}`)
  fill(here.folder, { 'copied 1': '1', 'copied 2': '2' })
  const clipboards = {
    'text/uri-list': `${addresses[0]}\r\n`,
    'x-special/gnome-copied-files': `copy\n${addresses[1]}`,
  }
  let count = 0
  for (const [type, content] of Object.entries(clipboards)) {
    execFileSync('xclip', ['-selection', 'clipboard', '-t', type], {
      input: content,
      stdio: ['pipe', 'ignore', 'ignore'], // the copy that stays in the background keeps them open
    })
    await there.hasKeys()
    press('ctrl+c', 'ctrl+v') // no text is selected, so the first changes nothing
    await holds(served, ['inbox', 'copied 1', 'copied 2'].slice(0, ++count + 1))
  }
})

test("the desktop's chooser names what to upload and where to download, and the local side is read again after it", async () => {
  const local = await here.show({ chosen: 'text', 'target/': '' }, folder =>
    symlinkSync('target', `${folder}/link`),
  )
  await there.show({ 'empty/': '' })
  await pointer.moveTo(window, there.list, [0.5, 0.2])
  pointer.click(3)
  await chooseItem(window, 'Upload files…')
  await until(() => window.run(() => !document.hasFocus()))
  fill(local, { meanwhile: '' })
  await chooseFile('Upload files', `${local}/chosen`)
  await there.shows(['empty', 'chosen'])
  await here.shows(['target', 'chosen', 'link', 'meanwhile'])

  await there.hasKeys()
  press('End', 'Menu')
  await chooseItem(window, 'Download to…')
  await chooseFile('Download to', `${local}/link/`)
  await holds(`${local}/target`, ['chosen'])
})

test('a list scrolls while something is held at its edge', async () => {
  await here.show(numbered(36, number => `d${number}/`))
  await pointer.moveTo(window, here.row('d100'))
  pointer.down()
  await pointer.moveTo(window, `:has(> ${here.list})`, [0.5, 0.99])
  await until(here.rows, rows => rows.includes('d135'))
  press('Escape')
  pointer.up()
})

test('the divider moves, and leaves each side its room', async () => {
  const width = () => window.run(() => document.querySelector('[data-files-side=local]').offsetWidth)
  await pointer.moveTo(window, '[aria-label="Width of the sides"]')
  pointer.down()
  await pointer.moveTo(window, 'main', [0.05, 0.5])
  await until(width, now => now === 240)
  pointer.up()
})
