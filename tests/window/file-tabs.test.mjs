// The ways to a host's files, and what becomes of their tab.
import assert from 'node:assert/strict'
import { chmodSync } from 'node:fs'
import { after, before, test } from 'node:test'

import { pause, until } from './driver.mjs'
import { becomes, chooseItem, fill, openFiles, paneOf, sessionIsClosed, startSides } from './file-sides.mjs'
import {
  changeSetting,
  enter,
  findHost,
  focusIsOn,
  hasPrompt,
  holdNotices,
  pick,
  pointer,
  press,
  screensOf,
  shows,
  storeHost,
  write,
} from './person.mjs'
import { textOf } from './programs.mjs'
import { fromAccountMenu } from './server-account.mjs'
import { panelShows, rowsOf } from './transfer-panel.mjs'

let window, line, here, there, stop

before(async () => {
  ;({ window, line, here, there, stop } = await startSides(async (window, { port, target }) => {
    await changeSetting(window, 'allowMixedTabs', true)
    const gate = await storeHost(window, { ...target, port }, 'gate')
    await storeHost(window, target, 'inner', { jumpHostIds: [gate] })
    const host = { host: '127.0.0.1', port, username: 'anna' }
    await window.storeRecord('cache_encrypted_host', {
      name: 'token',
      ...host,
      authType: 'fido2Key',
      fido2KeyId: crypto.randomUUID(),
    })
  }))
  fill(here.folder, { 'site/a.txt': 'new a', 'site/b.txt': 'new b', 'site/c.txt': 'new c' })
  fill(there.folder, { 'www/b.txt': 'old b' })
})
after(() => stop())

const tabs = async () => Object.values((await window.call('session_get_state')).tabs)
const tabTypes = async () => (await tabs()).map(({ type }) => type).sort()
const filesTab = async () => (await tabs()).find(({ type }) => type === 'sftp')
const statusesOf = async sessionId =>
  (await window.call('sftp_list_jobs', { sessionId })).map(({ status }) => status)

/** An upload that stays unfinished for as long as nobody decides. */
async function leaveQuestionOpen() {
  await there.goTo(`${there.folder}/www`)
  press('Tab')
  await here.goTo('~/site', `${here.folder}/site`)
  write('b')
  press('ctrl+Return')
  await focusIsOn(window, 'Keep both')
  press('Escape')
  await here.hasKeys()
  return (await filesTab()).sftpSessionId
}

test('without a mouse: open the files, upload, decide, rename, edit, save, close', async () => {
  const www = `${there.folder}/www`
  await openFiles(window)
  await there.goTo(there.folder)
  press('Return')
  await there.shows(['b.txt'])
  press('Tab')
  await here.hasKeys()
  write('s')
  await here.isOnRow('site')
  press('Return')
  await here.shows(['a.txt', 'b.txt', 'c.txt'])

  press('shift+End', 'ctrl+Return')
  await focusIsOn(window, 'Keep both')
  press('Return')
  const { sftpSessionId } = await filesTab()
  await becomes(() => statusesOf(sftpSessionId), ['completed', 'completed', 'completed'])
  await there.shows(['a.txt', 'b (1).txt', 'b.txt', 'c.txt'])
  await here.hasKeys()

  press('Tab')
  await there.hasKeys()
  press('Home', 'F2')
  await focusIsOn(window, 'New name')
  enter('notes')
  await there.isOnRow('notes.txt')
  await there.hasKeys()

  press('F4')
  await focusIsOn(window, 'Text of the file')
  write('edited ')
  press('ctrl+s')
  await becomes(() => textOf(`${www}/notes.txt`), 'edited new a')
  await window.vanishes('[aria-label="Unsaved changes"]')
  press('ctrl+shift+w')
  await there.hasKeys()
  await there.isOnRow('notes.txt')
  press('ctrl+shift+a')
  await focusIsOn(window, 'Find a tab')
  press('Escape')
  await there.hasKeys()

  press('ctrl+shift+w')
  await becomes(tabTypes, [])
  await sessionIsClosed(window, sftpSessionId)
  assert.deepEqual([await textOf(`${www}/b.txt`), await textOf(`${www}/b (1).txt`)], ['old b', 'new b'])
})

test('the area hands its folder to the tab, and a page that is loaded again finds both folders', async () => {
  await window.run(() => document.querySelector('a[href="/sftp"]').click())
  await focusIsOn(window, 'Find a host')
  await window.run(list => document.querySelector(list).focus(), here.list)
  await here.goTo('site', `${here.folder}/site`)
  press('Tab')
  await focusIsOn(window, 'Find a host')
  enter('lab')
  await there.isIn('/home/anna')
  await window.run(() => document.querySelector('a[href="/sftp"]').click())
  await focusIsOn(window, 'Find a host')
  assert.equal(await window.run(() => document.activeElement.value), '', 'each visit begins without a search')
  press('alt+1')
  await there.goTo(`${there.folder}/www`)
  await becomes(async () => (await filesTab()).metadata.currentDirectory, `${there.folder}/www`)
  const { sftpSessionId, metadata } = await filesTab()
  assert.deepEqual(
    [
      metadata.localCurrentDirectory,
      metadata.remoteHome,
      metadata.username,
      metadata.port,
      metadata.privilegeMode,
    ],
    [`${here.folder}/site`, '/home/anna', 'anna', line.port, 'standard'],
  )

  const { connections } = line
  await window.reload()
  await there.shows(['b (1).txt', 'b.txt', 'c.txt', 'notes.txt'])
  await until(() =>
    window.run(
      path => document.querySelector('[data-focused-pane] [aria-label^="Path on this"]').value === path,
      `${here.folder}/site`,
    ),
  )
  await there.hasKeys()
  assert.deepEqual([line.connections, (await filesTab()).sftpSessionId], [connections, sftpSessionId])
})

test('a lost session keeps its listing, and goes on in the same folder with its editors', async () => {
  write('c')
  press('Return')
  await focusIsOn(window, 'Text of the file')
  write('later ')
  press('alt+1')
  await there.hasKeys()

  const lost = (await filesTab()).sftpSessionId
  line.cut()
  fill(there.folder, { 'www/meanwhile': '' })
  await window.sees('The connection to the server was lost')
  press('BackSpace')
  await there.isIn(`${there.folder}/www`)
  await there.shows(['b (1).txt', 'b.txt', 'c.txt', 'notes.txt'])

  await window.click('button', 'Reconnect')
  await there.shows(['b (1).txt', 'b.txt', 'c.txt', 'meanwhile', 'notes.txt'])
  await there.hasKeys()
  await there.isOnRow('c.txt')
  await sessionIsClosed(window, lost)

  press('alt+2')
  await focusIsOn(window, 'Text of the file')
  press('ctrl+s')
  await becomes(() => textOf(`${there.folder}/www/c.txt`), 'later new c')
})

test('closing asks about the editors that would lose their session', async () => {
  write('unsaved')
  await window.appears('[aria-label="Unsaved changes"]')
  press('alt+1')
  await there.hasKeys()
  press('ctrl+shift+w')
  await window.sees('The unsaved changes in c.txt will be lost.')
  await window.click('button', 'Save')
  await becomes(tabTypes, [])
  assert.match(await textOf(`${there.folder}/www/c.txt`), /unsaved/)
})

test('closing asks while a transfer is unfinished, and leaves none behind', async () => {
  await openFiles(window)
  const sessionId = await leaveQuestionOpen()
  press('ctrl+shift+w')
  await window.sees('1 unfinished transfer will be cancelled.')
  await focusIsOn(window, 'Cancel')
  press('Return')
  await here.hasKeys()
  assert.deepEqual(await statusesOf(sessionId), ['conflict'])

  press('ctrl+shift+w')
  await window.click('button', 'Close anyway')
  await sessionIsClosed(window, sessionId)
  await until(async () => (await statusesOf(sessionId)).every(status => status === 'cancelled'))
})

test('a page that is loaded again ends the attempt that it had begun', async () => {
  await becomes(line.open, 0)
  line.hold()
  await findHost(window, 'lab')
  press('ctrl+Return')
  await becomes(line.open, 1)

  await window.reload()
  await window.sees('Not connected')
  await becomes(line.open, 0)
  line.release()
  press('ctrl+shift+w')
  await becomes(tabTypes, [])
})

test("a terminal's menu opens the files beside it", async () => {
  await pick(window, 'lab')
  await hasPrompt(window, 'lab')
  await pointer.moveTo(window, '.xterm')
  pointer.click(3)
  await chooseItem(window, 'Open files')
  await there.hasKeys()
  await there.isIn('/home/anna')

  // Half of the window has room for one side only.
  assert.equal(await window.run(() => document.querySelectorAll('[data-file-scroller]').length), 1)
  press('Tab')
  await here.hasKeys()
  press('ctrl+shift+w')
  await hasPrompt(window, 'lab')
  press('ctrl+shift+w')
  await becomes(tabTypes, [])
})

test('a folder opens in a terminal and a script runs there, once, whatever the shell', async t => {
  t.after(() => line.changeShell('bash'))
  await openFiles(window)
  const name = "it's \\ here"
  const folder = await there.show({ [`${name}/run me`]: '#!/bin/sh\necho "ran in $PWD"\n' }, folder =>
    chmodSync(`${folder}/${name}/run me`, 0o755),
  )
  const choose = async item => {
    press('shift+F10')
    await chooseItem(window, item)
  }
  for (const shell of [['bash'], ['dash'], ['ash', '/usr/bin/busybox']]) {
    line.changeShell(...shell)
    await there.isOnRow(name)
    await choose('Open in terminal')
    enter('pwd; cd /') // before the shell is there
    // On a busy computer dash has printed what was typed ahead before its prompt, and the answer stands behind that.
    await shows(window, `${folder}/${name}\n`)
    press('ctrl+d')
    await window.click('button', 'Reconnect')
    await hasPrompt(window, 'lab (1)')
    enter('pwd')
    await shows(window, '\n/home/anna\n')
    await hasPrompt(window, 'lab (1)')
    press('ctrl+shift+w')
    await there.hasKeys()

    press('Return')
    await there.isOnRow('run me')
    await choose('Run in terminal')
    await shows(window, `\nran in ${folder}/${name}\n`)
    await hasPrompt(window, 'lab (1)')
    press('ctrl+shift+w')
    await there.hasKeys()
    press('BackSpace')
  }
  press('ctrl+shift+w')
  await becomes(tabTypes, [])
})

test('what is typed for a folder is dropped where the way to it is not typed, but a question gets its answer', async t => {
  await openFiles(window)
  const { sftpSessionId: sessionId } = await filesTab()
  const put = (name, content) =>
    window.call('sftp_write_file', { sessionId, path: `/home/anna/${name}`, content, replaces: null })
  t.after(() => holdNotices(window, false))
  await holdNotices(window)
  const folder = await there.show({ 'asks/a': '', 'slow/a': '', 'tmux/a': '' })
  const open = async (name, startUp) => {
    await put('.bash_profile', startUp)
    await there.isOnRow(name)
    press('shift+F10')
    await chooseItem(window, 'Open in terminal')
  }
  const isTold = name =>
    window.sees(`This was not run, since no shell prompt came first: cd '${folder}/${name}'`)
  const close = async () => {
    press('ctrl+d')
    await window.find('button', 'Reconnect')
    press('ctrl+shift+w')
    await there.hasKeys()
    press('Down')
  }

  await open('asks', "read -p 'Delete the logs? [Y/n] ' answer")
  await shows(window, 'Delete the logs? [Y/n]')
  await pause(500) // to read it
  write('n')
  await isTold('asks')
  press('Return')
  enter('echo said-$answer')
  await shows(window, 'said-n')
  await close()

  for (const [name, startUp] of [
    ['slow', 'printf Loading; until [ -e loaded ]; do sleep 0.1; done'],
    ['tmux', "printf '\\033[?1049h'; exec sh"], // it fills the terminal with another shell
  ]) {
    await open(name, startUp)
    enter('echo left-$((2*2)) behind')
    await isTold(name)
    await put('loaded', '')
    await hasPrompt(window, 'lab (1)')
    await pause(1000)
    enter('echo now-$((3*3)); pwd')
    await shows(window, 'now-9\n/home/anna\n')
    assert.doesNotMatch((await screensOf(window)).join(), /left|behind/)
    await close()
  }
  await put('.bash_profile', '')
  press('ctrl+shift+w')
  await becomes(tabTypes, [])
})

test('in half a window a lost session is found again from the side of this computer', async () => {
  await pick(window, 'lab')
  await hasPrompt(window, 'lab')
  await pointer.moveTo(window, '.xterm')
  pointer.click(3)
  await chooseItem(window, 'Open files')
  await there.isIn('/home/anna')
  await there.goTo(there.folder)
  press('Tab')
  await here.goTo('~/site', `${here.folder}/site`)
  line.mute()
  write('a')
  press('ctrl+Return')
  await window.click('button', 'Show transfers')
  await panelShows(window, /^a\.txt /)
  line.cut()
  await panelShows(window, /^a\.txt Retry .*The connection to the server was lost$/)
  const lost = (await filesTab()).sftpSessionId
  await window.run(() =>
    [...document.querySelectorAll('[data-files-side=local] button')]
      .find(button => button.textContent === 'Reconnect')
      .click(),
  )
  await sessionIsClosed(window, lost)
  await window.click('button', 'Retry')
  await panelShows(window, /^a\.txt Done/)
  await here.hasKeys()
  press('ctrl+shift+w')
  await becomes(tabTypes, ['ssh'])
  press('ctrl+shift+w')
  await becomes(tabTypes, [])
})

test('a host with a security key is refused, and another sign-in is asked for until one works', async () => {
  await window.type('Search hosts', 'token')
  await pointer.moveTo(window, '[role=option]')
  await becomes(() => window.run(() => document.querySelectorAll('[role=option]').length), 1)
  pointer.click(3)
  await chooseItem(window, 'Open files')
  await window.sees('FIDO2 hardware key authentication is not supported for SFTP.')
  await focusIsOn(window, 'Choose an identity')
  press('Return')
  await focusIsOn(window, 'Password')
  enter('wrong')
  await window.click('button', 'Trust and connect')
  await window.sees('The host refused this sign-in.')
  await focusIsOn(window, 'Password')
  enter('secret')
  await focusIsOn(window, 'Files on token')
  press('ctrl+shift+w')
  await becomes(tabTypes, [])
})

test('files go both ways over a jump host, which is lost, found again and left with them', async () => {
  // Only the way to the jump host is this line.
  const inner = paneOf(window, 'inner', there.folder)
  await becomes(line.open, 0)
  await openFiles(window, 'inner')
  assert.equal(line.open(), 1)
  const local = await here.show({ up: 'there' })
  const served = await inner.show({ down: 'here' })
  press('ctrl+Return')
  await panelShows(window, /^down Done/)
  assert.equal(await textOf(`${local}/down`), 'here')

  line.cut()
  await window.click('button', 'Reconnect')
  await until(filesTab, ({ status }) => status === 'connected')
  await inner.hasKeys()
  await inner.isIn(served)
  await here.shows(['down', 'up'])
  press('Tab')
  await here.hasKeys()
  press('End', 'ctrl+Return')
  await panelShows(window, /^up Done/, /^down Done/)
  assert.equal(await textOf(`${served}/up`), 'there')

  press('ctrl+shift+w')
  await becomes(tabTypes, [])
  await becomes(line.open, 0)
})

test('leaving the account asks about what is unfinished, and nothing of its files is found afterwards', async () => {
  const openArea = () => window.run(() => document.querySelector('a[href="/sftp"]').click())
  await openFiles(window)
  const sessionId = await leaveQuestionOpen()
  await panelShows(window, /^b\.txt .*Exists already/)
  press('Tab')
  await there.hasKeys()
  write('n')
  press('F4')
  await focusIsOn(window, 'Text of the file')
  write('private ')
  await window.appears('[aria-label="Unsaved changes"]')
  await openArea()
  await focusIsOn(window, 'Find a host')
  await here.show({ 'diary.txt': '' })
  press('alt+2')
  await focusIsOn(window, 'Text of the file')
  // A page that was loaded anew would be empty whatever its stores do.
  await window.run(() => (globalThis.isSamePage = true))

  await fromAccountMenu(window, 'Other accounts')
  await window.sees('1 unfinished transfer will be cancelled.')
  await window.sees('The unsaved changes in notes.txt will be lost.')
  await window.click('button', 'Lock')
  await until(() => window.run(() => location.pathname === '/auth/sign-in'))
  await sessionIsClosed(window, sessionId)
  await until(async () => (await statusesOf(sessionId)).every(status => status === 'cancelled'))

  const traces = () =>
    window.run(() => document.body.innerHTML.match(/(diary|notes|\bb)\.txt|private |served-/g) ?? [])
  await becomes(traces, [])
  await window.click('button', 'Test')
  await window.sees('gate')
  await window.canBeUsed()
  await openArea()
  await here.isIn(here.folder)
  assert.deepEqual([await traces(), await rowsOf(window), await tabTypes()], [[], [], []])
  assert.equal(await window.run(() => globalThis.isSamePage), true)
  assert.equal(await textOf(`${there.folder}/www/notes.txt`), 'edited new a')
})
