// A server's files in the person's own programs.
import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import {
  chmodSync,
  chownSync,
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { dirname } from 'node:path'
import { createInterface } from 'node:readline'
import { after, before, test } from 'node:test'
import { fileURLToPath } from 'node:url'

import { chooseFile } from './desktop.mjs'
import { openWindow, until } from './driver.mjs'
import { becomes, openFiles, sessionIsClosed, startSides } from './file-sides.mjs'
import { dialogIsGone } from './lists.mjs'
import {
  changeElsewhere,
  changeSetting,
  focusIsOn,
  openSettings,
  press,
  stripOf,
  tabCalled,
  write,
} from './person.mjs'
import { makeProgram, saveProgramFor, textOf } from './programs.mjs'
import { fromAccountMenu } from './server-account.mjs'
import { startServer } from './server.mjs'
import { rowsOf } from './transfer-panel.mjs'
import { detachedPageOf, hasTheFocus, modelHasWindows, refuse } from './windows.mjs'

let window, line, there, stop
const editor = makeProgram('editor')

// As the desktop knows it.
const folder = `${process.env.HOME}/.local/share/applications`
mkdirSync(folder, { recursive: true })
const entry = ['Type=Application', 'Name=My painter', `Exec="${editor.path}" %U`]
writeFileSync(`${folder}/painter.desktop`, ['[Desktop Entry]', ...entry, ''].join('\n'))
writeFileSync(`${folder}/mimeapps.list`, '[Added Associations]\nimage/png=painter.desktop\n')

before(async () => {
  ;({ window, line, there, stop } = await startSides(window => changeSetting(window, 'allowMixedTabs', true)))
  await openFiles(window)
})
after(() => stop())

/** In a folder of its own, through the program that is saved for its ending. */
async function openInEditor(name, prepare) {
  const path = `${await there.show({ [name]: 'first' }, prepare)}/${name}`
  await there.shows([name])
  press('Return')
  return { path, ...(await editor.started()) }
}

async function stopCopy() {
  await window.click('button', 'Stop')
  await dialogIsGone(window)
}

/** The save "mine" has left the text of a colleague alone, and replaces it once somebody says so. */
async function overwritesOnlyWhenTold(path) {
  assert.equal(await textOf(path), 'of a colleague')
  await window.click('button', 'Overwrite')
  await becomes(() => textOf(path), 'mine')
  await there.hasKeys()
  await window.click('button', '1 open in other programs')
  await stopCopy()
}

test('a chosen program gets the file, each save is one upload, and the built-in editor keeps in step', async () => {
  const path = `${await there.show({ 'notes.txt': 'first' })}/notes.txt`
  await there.shows(['notes.txt'])
  press('shift+F4')
  await focusIsOn(window, 'Built-in editor')
  await window.click('checkbox', 'Always for .txt files')
  await window.click('button', 'Choose program…')
  await chooseFile('Choose program', editor.path)
  const program = await editor.started()
  // What velith sets for itself and its pages.
  assert.doesNotMatch(readFileSync(`/proc/${program.pid}/environ`, 'utf8'), /LP_NUM_THREADS/)
  assert.match(readFileSync(`/proc/${program.pid}/limits`, 'utf8'), /open files +1024 /)
  await window.sees('1 open')

  await there.hasKeys()
  press('F4')
  await focusIsOn(window, 'Text of the file')
  const calls = await window.watchCalls()
  for (const text of ['second', 'third']) {
    program.save(text)
    await window.sees(text)
    assert.equal(await textOf(path), text)
  }
  press('ctrl+Home')
  write('my ')
  press('ctrl+s')
  await becomes(program.text, 'my third')
  await window.vanishes('[aria-label="Unsaved changes"]')
  press('ctrl+shift+w')
  await window.click('button', '1 open in other programs')
  await window.sees('Saved ')
  await stopCopy()
  assert.ok(!existsSync(program.copy))
  assert.equal((await calls()).filter(([command]) => command === 'sftp_enqueue_upload').length, 2)

  await window.reload()
  await there.hasKeys()
  assert.deepEqual(await rowsOf(window), [])
})

test("the desktop's programs for the kind of file are offered by their names", async () => {
  const path = `${await there.show({ 'logo.png': 'first' })}/logo.png`
  await there.shows(['logo.png'])
  press('shift+F4')
  await focusIsOn(window, 'Built-in editor')
  press('Down')
  await focusIsOn(window, 'My painter')
  press('Return')
  const { copy } = await editor.started()
  writeFileSync(fileURLToPath(copy), 'painted')
  await becomes(() => textOf(path), 'painted')
  await there.hasKeys()
  await window.click('button', '1 open in other programs')
  await stopCopy()
})

test('saves arrive also from a window that the started program has only passed the file to', async () => {
  const passer = makeProgram('passer', '')
  await saveProgramFor(window, 'md', passer)
  const path = `${await there.show({ 'list.md': 'first' })}/list.md`
  await there.shows(['list.md'])
  press('Return')
  const { pid, save } = await passer.started()
  await becomes(() => existsSync(`/proc/${pid}`), false)
  save('mine')
  await becomes(() => textOf(path), 'mine')
  await window.call('plugin:store|delete', { store: 'file-associations.json', key: 'md' })
  // The page learns a moment later than the server that the save has arrived.
  await window.click('button', '1 open in other programs')
  await window.sees('Saved ')
  press('Escape')
  await dialogIsGone(window)
  await window.run(list => document.querySelector(list).focus(), there.list)
  await there.hasKeys()
  press('ctrl+shift+w')
  await window.sees(
    "list.md may still be open in another program. What you save there later won't reach the server.",
  )
  await focusIsOn(window, 'Cancel')
  press('Return')
  await window.click('button', '1 open in other programs')
  await stopCopy()
})

test('each closing names a file that its program still has open: what is typed there may not be saved yet', async () => {
  await openInEditor('draft.txt')
  for (let i = 0; i < 2; ++i) {
    press('ctrl+shift+w')
    await window.sees('draft.txt may still be open in another program.')
    await focusIsOn(window, 'Cancel')
    press('Return')
    await there.hasKeys()
  }
  await window.click('button', '1 open in other programs')
  await stopCopy()
})

/** Neither the file can be written nor another one take its place. */
const locking = name => folder => {
  chmodSync(`${folder}/${name}`, 0o444)
  chmodSync(folder, 0o555)
}

test('a save that the server refuses stays, is told, and goes up on a retry, also after a reload', async () => {
  const { path, save, copy } = await openInEditor('locked.txt', locking('locked.txt'))
  save('mine')
  await window.sees('Your save of locked.txt is not on the server')
  await window.reload()
  await window.sees('Your save of locked.txt is not on the server')
  await there.hasKeys()
  press('ctrl+shift+w')
  await window.sees(
    `What you saved of locked.txt is not on the server, and stays on this computer only until you log out: ${copy}.`,
  )
  await focusIsOn(window, 'Cancel')
  press('Escape')

  chmodSync(path, 0o644)
  await window.click('button', 'A save is not on the server 1 open in other programs')
  await window.click('button', 'Retry')
  await becomes(() => textOf(path), 'mine')
  await stopCopy()
})

test('the desktop tells of a save that fails, since the person looks at the other program', async t => {
  const desktop = spawn(process.env.NOTIFICATIONS, { stdio: ['pipe', 'pipe', 'inherit'] })
  t.after(() => desktop.stdin.end())
  const lines = createInterface(desktop.stdout)[Symbol.asyncIterator]()
  assert.equal((await lines.next()).value, 'ready')
  const { save } = await openInEditor('n.txt', folder => chownSync(`${folder}/n.txt`, 0, 0))
  const other = spawn('xmessage', ['another program'])
  t.after(() => other.kill())
  await until(() => window.run(() => !document.hasFocus()))
  save('mine')
  assert.match(
    (await lines.next()).value,
    /^Notify 0 Your save of n.txt is not on the server: .*Permission denied/,
  )
  desktop.stdin.write('1\n')
  await hasTheFocus(window)
  await window.click('button', 'A save is not on the server 1 open in other programs')
  await stopCopy()
})

test("a save doesn't replace what somebody else has changed on the server, unless one says so", async () => {
  const { path, save, copy } = await openInEditor('shared.txt')
  save('mine')
  await becomes(() => textOf(path), 'mine')
  await window.click('button', '1 open in other programs')
  await window.sees('Saved ')
  press('Escape')
  writeFileSync(path, 'of a colleague')
  const calls = await window.watchCalls()
  const callsOf = async wanted => (await calls()).filter(([command]) => command === wanted).length
  for (const [times, text] of [
    [1, 'mine again'],
    [2, 'and again'],
  ]) {
    save(text)
    await becomes(() => callsOf('sftp_enqueue_upload'), times)
    await window.sees('It was changed there meanwhile.')
  }
  await window.reload()
  await window.sees('It was changed there meanwhile.')
  assert.equal(await textOf(path), 'of a colleague')
  await window.click('button', 'Overwrite')
  await becomes(() => textOf(path), 'and again')
  await window.seesNoMore('is not on the server')

  // Whoever opens the file again sees what has changed.
  writeFileSync(path, 'of a colleague again')
  await there.hasKeys()
  press('Return')
  const { text } = await editor.started()
  await becomes(text, 'of a colleague again')
  save('at last')
  await becomes(() => textOf(path), 'at last')

  // Somebody may have switched a site off by removing its file.
  await window.click('button', '1 open in other programs')
  await window.sees('Saved ')
  press('Escape')
  await dialogIsGone(window)
  rmSync(path)
  save('once more')
  await window.sees('It was deleted or moved there meanwhile.')
  assert.ok(!existsSync(path))
  await window.click('button', 'Overwrite')
  await becomes(() => textOf(path), 'once more')
  assert.ok(existsSync(copy))
  await window.click('button', '1 open in other programs')
  await stopCopy()
})

test('a save that waits behind other transfers replaces nothing that a colleague has saved meanwhile', async () => {
  const { path, save, copy } = await openInEditor('late.txt')
  const { sftpSessionId: sessionId } = await tabCalled(window, 'lab')
  line.rate.up = 1_000_000
  for (const name of ['one', 'two']) {
    const localPath = `${process.env.HOME}/${name}.img`
    writeFileSync(localPath, Buffer.alloc(50_000_000, name))
    await window.call('sftp_enqueue_upload', { sessionId, localPath, remotePath: `${dirname(path)}/${name}` })
  }
  save('mine')
  const statusOfSave = async () =>
    (await window.call('sftp_list_jobs', { sessionId })).find(({ localPath }) => localPath === copy)?.status
  await becomes(statusOfSave, 'queued')
  writeFileSync(path, 'of a colleague')
  line.rate.up = Infinity
  await window.sees('It was changed there meanwhile.')
  await overwritesOnlyWhenTold(path)
})

test('a page that is loaded while a save is sent knows what a colleague changes after it', async () => {
  const { path, save } = await openInEditor('slow.txt')
  const long = 'x'.repeat(2_000_000)
  line.rate.up = 20_000 // a busy machine, too, meets the upload on its way
  save(long)
  const tabs = Object.values((await window.call('session_get_state')).tabs)
  const { sftpSessionId: sessionId } = tabs.find(({ type }) => type === 'sftp')
  const statusOfUpload = async () => (await window.call('sftp_list_jobs', { sessionId })).at(-1)?.status
  await becomes(statusOfUpload, 'running')
  // The page is as good as gone: nothing that it does when the upload has ended reaches the back end.
  await window.run(() => {
    Object.getPrototypeOf(webkit.messageHandlers.velith).postMessage = () => {}
  })
  line.rate.up = Infinity
  await becomes(async () => (await textOf(path))?.length, long.length)
  await window.reload()
  await becomes(statusOfUpload, 'completed')
  writeFileSync(path, 'of a colleague')
  save('mine')
  await window.sees('It was changed there meanwhile.')
  await overwritesOnlyWhenTold(path)
})

test('a save that does not fit on the disk of the server leaves the file as it was, and a smaller one arrives', async () => {
  const { save } = await openInEditor('full.txt', folder => line.moveToSmallDisk(folder))
  save('x'.repeat(100_000))
  await window.sees('Your save of full.txt is not on the server')
  save('less')
  await window.seesNoMore('is not on the server')
  await there.hasKeys()
  await window.click('button', '1 open in other programs')
  await stopCopy()
})

test('a save that no page has sent goes up when the page is loaded again, also after its program has ended', async () => {
  const { path, save } = await openInEditor('c.txt')
  const writer = makeProgram('writer', 'until [ -e "$0.go" ]; do sleep 0.1; done; printf last >"$1"; exit 1')
  await saveProgramFor(window, 'ini', writer)
  const other = `${await there.show({ 'd.ini': 'first' })}/d.ini`
  await there.shows(['d.ini'])
  press('Return')
  await writer.started()
  await window.sees('2 open')

  await refuse(window, 'sftp_enqueue_upload')
  save('mine')
  writeFileSync(`${writer.path}.go`, '')
  await window.sees('Your save of c.txt is not on the server')
  await window.sees('Your save of d.ini is not on the server')
  await window.reload()
  await becomes(() => textOf(path), 'mine')
  await becomes(() => textOf(other), 'last')
  await window.call('plugin:store|delete', { store: 'file-associations.json', key: 'ini' })
  await there.hasKeys()
  await window.click('button', '1 open in other programs')
  await stopCopy()
})

test('what a program was saving when it crashed is not taken for saved', async () => {
  const crashing = makeProgram('crashing', 'printf last >"$1"; kill -SEGV $$')
  await saveProgramFor(window, 'log', crashing)
  const path = `${await there.show({ 'e.log': 'first' })}/e.log`
  await there.shows(['e.log'])
  press('Return')
  await window.sees('The program broke off while it saved.')
  assert.equal(await textOf(path), 'first')
  await window.click('button', 'Retry')
  await becomes(() => textOf(path), 'last')
  await window.seesNoMore('is not on the server')
  await window.call('plugin:store|delete', { store: 'file-associations.json', key: 'log' })
})

test('a link is opened as the file that it leads to', async () => {
  const folder = await there.show({ 'real.txt': 'first' }, folder =>
    symlinkSync('real.txt', `${folder}/link.txt`),
  )
  await there.shows(['link.txt', 'real.txt'])
  press('Home', 'Return')
  const { save } = await editor.started()
  save('mine')
  await becomes(() => textOf(`${folder}/real.txt`), 'mine')
  assert.ok(lstatSync(`${folder}/link.txt`).isSymbolicLink())
  await window.click('button', '1 open in other programs')
  await stopCopy()
})

test('after a lost line the copy stays, and its saves go up through the new session', async () => {
  const { path, save, pid } = await openInEditor('a.txt')
  const lost = (await tabCalled(window, 'lab')).sftpSessionId
  line.cut()
  save('meanwhile')
  await window.sees('Your save of a.txt is not on the server')
  writeFileSync(path, 'of a colleague')
  await window.click('button', 'Retry') // which connects anew first
  await window.sees('It was changed there meanwhile.')
  assert.equal(await textOf(path), 'of a colleague')
  await window.click('button', 'Overwrite')
  await becomes(() => textOf(path), 'meanwhile')
  save('afterwards')
  await becomes(() => textOf(path), 'afterwards')
  process.kill(pid)
  await sessionIsClosed(window, lost)
})

test('after a lost line in a window of its own, the main one takes no save for lost', async () => {
  const { path, save, pid } = await openInEditor('a.txt')
  const { id: tabId } = await tabCalled(window, 'lab')
  await there.hasKeys()
  press('ctrl+shift+n')
  const other = await detachedPageOf(window, 'lab')
  await other.sees('1 open in other programs')
  line.cut()
  await other.click('button', 'Reconnect')
  for (const text of ['once', 'twice']) {
    save(text)
    await becomes(() => textOf(path), text)
  }
  assert.doesNotMatch(await window.run(() => document.body.innerText), /not on the server/)
  process.kill(pid)
  await other.seesNoMore('1 open in other programs')
  await other.call('session_move_tab', { tabId, toWindowId: null })
  await modelHasWindows(window, 1)
})

for (const hasEnded of [false, true])
  test(`a save that is lost midway replaces nothing of a colleague's unasked, ${hasEnded ? 'also after its program has ended' : 'though its program goes on'}`, async () => {
    const name = `long${hasEnded}.txt`
    const { path, save, copy, pid } = await openInEditor(name)
    line.rate.up = 20_000
    save('x'.repeat(2_000_000))
    const { sftpSessionId: sessionId } = await tabCalled(window, 'lab')
    const sent = async () => {
      const jobs = await window.call('sftp_list_jobs', { sessionId })
      return jobs.find(({ localPath }) => localPath === copy)?.transferredBytes > 0
    }
    await becomes(sent, true)
    if (hasEnded) {
      process.kill(pid)
      await becomes(() => existsSync(`/proc/${pid}`), false)
    }
    line.killConnections()
    line.rate.up = Infinity
    await window.sees(`Your save of ${name} is not on the server`)
    writeFileSync(path, 'of a colleague')
    await window.click('button', 'Retry')
    await window.sees('It was changed there meanwhile.')
    assert.equal(await textOf(path), 'of a colleague')
    await window.click('button', 'Overwrite')
    await becomes(async () => (await textOf(path))?.length, 2_000_000)
    if (hasEnded) return
    await there.hasKeys()
    await window.click('button', '1 open in other programs')
    await stopCopy()
  })

test('what was saved for one server goes to another machine only if the person says so', async () => {
  const { path, save } = await openInEditor('r.txt')
  const [hostId] = Object.values((await window.query('SELECT id FROM cache_encrypted_host'))[0])
  const other = await startServer()
  await changeElsewhere(window, hostId, { port: other.port, authType: 'password', password: 'secret' })
  line.cut()
  save('mine')
  press('ctrl+shift+t')
  await until(
    () => stripOf(window),
    strip => strip.at(-1).startsWith('New tab'),
  )
  await window.click('button', 'Retry')
  await window.click('button', 'Trust and connect')
  await window.sees('lab is another machine now.')
  await window.sees('Go on there with r.txt?')
  await window.click('button', 'Not now')
  await becomes(async () => (await tabCalled(window, 'lab')).status, 'error')
  assert.equal(await textOf(path), 'first')
  assert.doesNotMatch(await window.run(() => noted), /not connected/, 'told of their own answer')
  press('ctrl+shift+w')
  await window.click('button', 'Try again')
  await window.click('button', 'Go on')
  await becomes(() => textOf(path), 'mine') // both servers have this computer's disk
  await changeElsewhere(window, hostId, { port: line.port, authType: 'publicKey', password: null })
  other.stop()
  await window.click('button', 'Reconnect')
  await window.click('button', 'Go on')
  await there.hasKeys()
  await window.click('button', '1 open in other programs')
  await stopCopy()
})

test('a file that the built-in editor refuses is offered to programs, and one that fails at once is named', async () => {
  await saveProgramFor(window, 'bin', makeProgram('failer', 'exit 1'))
  await there.show({ 'a.bin': '\0' })
  await there.shows(['a.bin'])
  press('F4')
  // However busy the machine is, it has ended at once.
  await window.run(() => void (performance.now = () => 0))
  await window.click('button', 'Open with…')
  await focusIsOn(window, 'failer')
  press('Return')
  await window.sees('failer ended at once. It may not have opened a.bin.')
  await window.reload()
  await window.find('button', 'Download')
  press('ctrl+shift+w')
  await there.hasKeys()

  await openSettings(window, 'Files')
  await window.click('button', 'Remove the program for .bin')
  await becomes(
    () => window.call('plugin:store|entries', { store: 'file-associations.json' }),
    [['txt', editor.path]],
  )
  press('Escape')
})

test('a file that is too large for the built-in editor is offered to programs at once, without a tab', async () => {
  await there.show({ 'big.log': 'a'.repeat(5 * 1024 * 1024 + 1) })
  await there.shows(['big.log'])
  const tabs = await stripOf(window)
  for (const key of ['Return', 'F4', 'shift+F4']) {
    press(key)
    await window.sees('It is too large for the built-in editor, which opens up to 5 MB.')
    await window.find('button', 'Choose program…')
    assert.equal(await window.has('[aria-label="Built-in editor"]'), false)
    assert.deepEqual(await stripOf(window), tabs)
    press('Escape')
    await dialogIsGone(window)
    await there.hasKeys()
  }
})

test('what a program saves under another name stays, and the person learns where', async () => {
  const { copy } = await openInEditor('draft.txt')
  const drawing = `${dirname(copy)}/draft.drawing`
  writeFileSync(drawing, 'mine')
  await window.click('button', '1 open in other programs')
  await stopCopy()
  await becomes(() => existsSync(copy), false)
  assert.equal(await textOf(drawing), 'mine')
  await window.sees('draft.drawing is only on this computer')
  await window.sees(dirname(copy))
})

test('a window of its own asks about the save that locking would cost, and can be kept', async () => {
  const { path, save } = await openInEditor('e.txt', locking('e.txt'))
  save('mine')
  await window.sees('Your save of e.txt is not on the server')
  const { id: tabId } = await tabCalled(window, 'lab')
  await there.hasKeys()
  press('ctrl+shift+n')
  const other = await detachedPageOf(window, 'lab')
  await other.sees('Your save of e.txt is not on the server')
  await fromAccountMenu(window, 'Other accounts')
  await other.sees('What you saved of e.txt is not on the server and will be lost.')
  await focusIsOn(other, 'Cancel')
  press('Return')
  await other.vanishes('[role=alertdialog]')

  chmodSync(path, 0o644)
  save('mine')
  await becomes(() => textOf(path), 'mine')
  await other.call('session_move_tab', { tabId, toWindowId: null })
  await modelHasWindows(window, 1)
  await window.click('button', '1 open in other programs')
  await stopCopy()
})

test('locking names the save that it would cost, and leaves no copy', async () => {
  const { save } = await openInEditor('b.txt', locking('b.txt'))
  save('mine')
  await window.sees('Your save of b.txt is not on the server')
  await fromAccountMenu(window, 'Other accounts')
  await window.sees('What you saved of b.txt is not on the server and will be lost.')
  await window.click('button', 'Lock')
  await becomes(() => readdirSync(`${process.env.XDG_RUNTIME_DIR}/velith-edit`), [])
  await window.seesNoMore('b.txt')
})

test('after velith was killed, the next start tells where the copies of other programs are', async t => {
  await window.close()
  const sides = await startSides()
  t.after(sides.stop)
  ;({ window, there } = sides)
  await saveProgramFor(window, 'txt', editor)
  await openFiles(window)
  const { copy, save } = await openInEditor('a.txt')
  await window.kill()
  save('mine')
  const next = await openWindow()
  t.after(next.close)
  await next.sees('velith ended while they had 1 file of a server open.')
  await next.sees(copy.split('/').slice(0, -3).join('/'))

  await next.click('button', 'Dismiss')
  await next.seesNoMore('velith ended while')
  const other = spawn('xmessage', ['another program'])
  t.after(() => other.kill())
  await until(() => next.run(() => !document.hasFocus()))
  save('more')
  other.kill()
  await next.sees('velith ended while they had 1 file of a server open.')
})
