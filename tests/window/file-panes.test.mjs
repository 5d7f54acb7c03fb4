// What a pane does with its folder, on this computer and on a server.
import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { chmodSync, chownSync, readFileSync, statSync, symlinkSync } from 'node:fs'
import { after, before, test } from 'node:test'

import { pause, until } from './driver.mjs'
import { becomes, chooseItem, fill, holds, numbered, openFiles, startSides } from './file-sides.mjs'
import { enter, focusIsOn, holdNotices, pointer, press, write } from './person.mjs'

let window, line, here, there, stop

before(async () => {
  ;({ window, line, here, there, stop } = await startSides())
  await openFiles(window)
})
after(() => stop())

for (const [side, paneOf] of [
  ['this computer', () => here],
  ['a server', () => there],
]) {
  test(`on ${side}, entries are made, renamed and deleted in their rows`, async () => {
    const pane = paneOf()
    const folder = await pane.show({ '.hidden': 'kept', 'a.txt': '', 'b.txt': '', 'c.txt': '' })
    press('F7')
    await focusIsOn(window, 'Name of the new folder')
    enter('.hidden')
    await window.sees('".hidden" exists already.')
    press('ctrl+a')
    enter('new')
    await pane.isOnRow('new')
    await pane.hasKeys()

    // Somebody else was faster.
    fill(folder, { 'taken.txt': 'theirs' })
    press('Down', 'F2')
    await focusIsOn(window, 'New name')
    enter('taken')
    await until(() => window.run(() => document.activeElement.ariaInvalid === 'true'))
    press('Escape')
    await pane.hasKeys()
    assert.equal(readFileSync(`${folder}/taken.txt`, 'utf8'), 'theirs')

    press('shift+Down', 'Delete')
    await window.sees(`Delete 2 items from ${pane === here ? 'this computer' : 'lab'}?`)
    await window.click('button', 'Delete')
    await pane.shows(['new', 'c.txt', 'taken.txt'])
    await pane.isOnRow('c.txt')
    await pane.hasKeys()

    await pointer.moveTo(window, pane.list, [0.5, 0.9])
    pointer.click(3)
    await chooseItem(window, 'New file')
    await focusIsOn(window, 'Name of the new file')
    enter('made')
    await pane.isOnRow('made')
    await holds(folder, ['.hidden', 'c.txt', 'made', 'new', 'taken.txt'])
  })

  test(`on ${side}, each file gets its own name, however many are renamed in haste`, async () => {
    const pane = paneOf()
    const folder = await pane.show({ 'a.txt': 'a', 'b.txt': 'b', 'c.txt': 'c', 'd.txt': 'd' })
    press('Home', 'F2')
    await focusIsOn(window, 'New name')
    line.signal('SIGSTOP')
    enter('a1')
    press('Down', 'F2')
    await focusIsOn(window, 'New name')
    write('b1')
    await pointer.moveTo(window, pane.row('c.txt'))
    pointer.click()
    press('F2')
    await focusIsOn(window, 'New name')
    enter('c1')
    press('Down')
    await pane.hasSelected(['d.txt'])
    line.signal('SIGCONT')
    await pane.shows(['a1.txt', 'b1.txt', 'c1.txt', 'd.txt'])
    assert.deepEqual(
      ['a1', 'b1', 'c1'].map(name => readFileSync(`${folder}/${name}.txt`, 'utf8')),
      ['a', 'b', 'c'],
    )
    await pane.hasSelected(['d.txt'])
  })

  test(`on ${side}, Enter opens the folder that has just got its name, not the row chosen before`, async () => {
    const pane = paneOf()
    const folder = await pane.show({ 'before/': '' })
    line.signal('SIGSTOP')
    press('F7')
    await focusIsOn(window, 'Name of the new folder')
    enter('new')
    press('Return')
    await pane.hasKeys()
    line.signal('SIGCONT')
    await pane.isIn(`${folder}/new`)
  })

  test(`on ${side}, a link leads into its folder, and a missing folder back`, async () => {
    const pane = paneOf()
    const folder = await pane.show({ 'real/inside': '' }, folder => symlinkSync('real', `${folder}/link`))
    press('End', 'Return')
    await pane.isIn(`${folder}/real`)
    await pane.goTo('/nowhere')
    await window.sees('Could not read this folder')
    await window.click('button', 'Back')
    await pane.shows(['inside'])
    await pane.hasKeys()
  })
}

test('a double click opens a folder that is still getting its name', async () => {
  const folder = await there.show({ 'old/': '' })
  press('Home', 'F2')
  await focusIsOn(window, 'New name')
  line.signal('SIGSTOP')
  enter('new')
  await there.hasKeys()
  await pointer.moveTo(window, there.row('old'))
  pointer.click()
  pointer.click()
  await there.hasSelected(['old'])
  line.signal('SIGCONT')
  await there.isIn(`${folder}/new`)
})

test('a folder that is still being made is downloaded, also from a folder that is empty until then', async () => {
  const folder = await here.show({ '.hidden': '' })
  await there.show({ '/': '' })
  press('F7')
  await focusIsOn(window, 'Name of the new folder')
  line.signal('SIGSTOP')
  enter('new')
  press('ctrl+Return')
  await there.hasKeys()
  line.signal('SIGCONT')
  await holds(folder, ['.hidden', 'new'])
})

test('letters lead to a folder that is still getting its name, and at once to all others', async () => {
  const folder = await there.show({ 'a/': '', 'b/': '', 'c/': '' })
  press('Home', 'F2')
  await focusIsOn(window, 'New name')
  line.signal('SIGSTOP')
  enter('new')
  write('c')
  await there.hasSelected(['c'])
  press('Up')
  write('new')
  press('Return')
  line.signal('SIGCONT')
  await there.isIn(`${folder}/new`)
})

test('what comes right after a folder was opened is for that folder, also behind a link', async () => {
  await here.show({ 'other.txt': '', 'up.txt': '' })
  const folder = await there.show({ 'real/': '' }, folder => symlinkSync('real', `${folder}/link`))
  press('End')
  await there.hasSelected(['link'])
  line.signal('SIGSTOP')
  press('Return', 'F7')
  enter('new')
  line.signal('SIGCONT')
  await holds(`${folder}/real`, ['new'])

  press('alt+Up')
  await there.shows(['real', 'link'])
  line.signal('SIGSTOP')
  press('Return')
  await pointer.moveTo(window, here.row('up.txt'))
  pointer.click()
  await here.hasSelected(['up.txt'])
  await window.click('button', 'Upload')
  await pointer.moveTo(window, here.row('other.txt'))
  pointer.click()
  await here.hasSelected(['other.txt'])
  line.signal('SIGCONT')
  await holds(`${folder}/real`, ['new', 'up.txt'])
})

test('a filter that is typed for a folder reaches it, though that takes longer than keys are held back', async () => {
  await there.show({ 'real/kilo.txt': '', 'real/lima.txt': '', 'lima.md': '' })
  press('Home')
  await there.hasSelected(['real'])
  line.signal('SIGSTOP')
  press('Return', 'ctrl+f')
  write('lim')
  await pause(2500)
  line.signal('SIGCONT')
  await there.shows(['lima.txt'])
  press('Escape')
  await there.hasKeys()
})

test('a file that its new name hides keeps the keyboard until one leaves the folder', async () => {
  const folder = await here.show({ 'first/': '', 'htaccess.txt': '' })
  press('End')
  for (const name of ['.htaccess', '.env']) {
    press('F2')
    await focusIsOn(window, 'New name')
    press('ctrl+a')
    enter(name)
    await here.isOnRow(name)
  }
  press('Home', 'F2')
  await focusIsOn(window, 'New name')
  enter('dir')
  await here.shows(['dir', '.env'])
  await holds(folder, ['.env', 'dir'])
  await here.goTo(`${folder}/dir`)
  press('alt+Left')
  await here.shows(['dir'])
})

test('a folder with nothing but hidden entries is not called empty', async () => {
  await here.show({ '.profile': '' })
  await window.sees('Everything here is hidden')
})

test('going up selects where one came from, going back restores the position, and reading again keeps it', async () => {
  const folder = await here.show(numbered(200, number => `d${number}/`))
  press('End', ...Array(47).fill('Up'))
  await here.isOnRow('d252')
  const top = await here.scrollTop()
  assert.ok(top > 0)
  press('Return')
  await window.sees('This folder is empty')
  press('alt+Left')
  await here.hasSelected(['d252'])
  assert.equal(await here.scrollTop(), top)

  fill(folder, { 'd252b/': '' })
  press('F5')
  await until(here.rows, rows => rows.includes('d252b'))
  await here.hasSelected(['d252'])
  assert.equal(await here.scrollTop(), top)

  press('ctrl+shift+t')
  await focusIsOn(window, 'Find a host')
  press('ctrl+shift+w')
  await here.hasSelected(['d252'])
  assert.equal(await here.scrollTop(), top)

  await here.goTo(`${folder}/d180`)
  press('BackSpace')
  await here.hasSelected(['d180'])
})

test('titles sort, the filter narrows, and hidden files come and go', async () => {
  await here.show({ 'z/': '', '.env': '', large: '123', small: '1' })
  await window.click('button', 'Sort by size')
  await here.shows(['z', 'small', 'large'])
  await window.click('button', 'Sort by name')
  press('ctrl+h')
  await here.shows(['z', '.env', 'large', 'small'])
  press('ctrl+h', 'ctrl+f')
  await focusIsOn(window, 'Filter on this computer')
  write('AL')
  await here.shows(['small'])
  write('x')
  await window.sees('Nothing matches "ALx".')
  press('Escape')
  await here.shows(['z', 'large', 'small'])
  await here.hasKeys()
})

test('a restart for an update waits while a server deletes', async () => {
  await there.show({ 'a.txt': '', 'b.txt': '' })
  press('ctrl+a', 'Delete')
  await window.sees('Delete 2 items from lab?')
  line.signal('SIGSTOP')
  await window.click('button', 'Delete')
  const isWorking = () => window.call('plugin:window|is_working', { label: 'main' })
  await becomes(isWorking, true)
  line.signal('SIGCONT')
  await becomes(isWorking, false)
  await there.shows([])
})

test('one notice lists what could not be deleted, and the rest is gone', async () => {
  const files = { 'locked/file': '', ...numbered(40, number => `f${number}`) }
  await there.show(files, folder => chownSync(`${folder}/locked`, 0, 0))
  press('ctrl+a', 'Menu')
  await chooseItem(window, 'Delete')
  await window.sees("This can't be undone.")
  // The menu that has just closed leaves the keyboard to the question.
  await window.run(() => new Promise(done => requestAnimationFrame(() => setTimeout(done))))
  await focusIsOn(window, 'Cancel')
  await holdNotices(window)
  await window.click('button', 'Delete')
  await window.sees('Could not delete 1 of 41 items')
  await window.sees('Permission denied')
  await there.shows(['locked'])
  await there.hasKeys()
  press('Menu')
  await window.sees('Copy path')
  const [menu, notice] = await window.run(() =>
    ['[data-radix-popper-content-wrapper]', '[data-sonner-toaster]'].map(selector =>
      Number(getComputedStyle(document.querySelector(selector)).zIndex),
    ),
  )
  assert.ok(menu > notice, `a menu at ${menu} lies below the notice at ${notice}`)
  press('Escape')
  await window.click('button', 'Dismiss')
  await holdNotices(window, false)
})

test('permissions change only where a box was set, also behind a link', async () => {
  const folder = await there.show({ script: '', '.secret': '' }, folder => {
    chmodSync(`${folder}/script`, 0o755)
    chmodSync(`${folder}/.secret`, 0o600)
    symlinkSync('.secret', `${folder}/link`)
  })
  const modes = () =>
    ['script', '.secret'].map(name => (statSync(`${folder}/${name}`).mode & 0o777).toString(8))
  press('ctrl+a', 'Menu')
  await chooseItem(window, 'Permissions')
  await window.click('checkbox', 'Group: write')
  await window.click('button', 'Change permissions')
  await becomes(modes, ['775', '620'])

  await there.hasKeys()
  press('Menu')
  await chooseItem(window, 'Permissions')
  await focusIsOn(window, 'Octal')
  enter('640')
  await becomes(modes, ['640', '640'])
  await there.hasKeys()
})

test('of the largest folder that can be listed, at most 100 rows are in the document', async () => {
  await there.show({ f00001: '' }, cwd =>
    execFileSync('sh', ['-c', 'seq -f f%05g 99998 | xargs touch'], { cwd }),
  )
  await window.sees('99,998 items')
  const counts = [(await there.rows()).length]
  press('shift+End')
  await there.isOnRow('f99998')
  await window.sees('99,998 selected')
  counts.push((await there.rows()).length)
  assert.ok(
    counts.every(count => count > 10 && count <= 100),
    String(counts),
  )
})
