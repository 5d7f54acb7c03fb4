// Root on a server, and archives on both sides.
import assert from 'node:assert/strict'
import { execSync } from 'node:child_process'
import { existsSync } from 'node:fs'
import { after, before, test } from 'node:test'

import { until } from './driver.mjs'
import { becomes, chooseItem, holds, numbered, openFiles, startSides } from './file-sides.mjs'
import { changeSetting, enter, focusIsOn, pointer, press, pressNotice, write } from './person.mjs'
import { makeProgram, saveProgramFor, textOf } from './programs.mjs'

let window, line, here, there, stop
const editor = makeProgram('editor')

before(async () => {
  ;({ window, line, here, there, stop } = await startSides(window =>
    changeSetting(window, 'allowMixedTabs', true),
  ))
  await openFiles(window)
})
after(() => stop())

const sh = command => cwd => execSync(command, { cwd, encoding: 'utf8' })

const privilegeIs = title =>
  becomes(
    () => window.run(() => document.querySelector('[aria-label=Standard], [aria-label=Elevated]')?.title),
    title,
  )
const isStandard = () => privilegeIs('Standard – click to elevate')
const isRoot = () => privilegeIs('Root via sudo – click to drop root')

async function becomeRoot() {
  await there.hasKeys()
  press('F9')
  await focusIsOn(window, 'Password')
  enter('secret')
  await isRoot()
  await there.hasKeys()
}

async function fromMenu(pane, name, item) {
  await pane.hasKeys()
  press('Home')
  write(name)
  await pane.isOnRow(name)
  press('Menu')
  await chooseItem(window, item)
}

test("after a login by key, sudo's password waits until the server's key is trusted", async () => {
  await there.hasKeys()
  press('F9')
  await focusIsOn(window, 'Password')
  enter('secret')
  await window.sees('Trust this server?')
  await focusIsOn(window, 'Cancel')
  press('Return')
  await there.hasKeys()
  await isStandard()

  press('F9')
  await focusIsOn(window, 'Password')
  enter('secret')
  await window.click('button', 'Trust and connect')
  await isRoot()
  await there.hasKeys()
  press('F9')
  await isStandard()
})

test("without a mouse: become root, edit root's file here and in another program, give root back, unpack", async () => {
  const folder = await there.show(
    { 'site/index.html': 'hello', 'site/img/logo.png': '' },
    sh(
      'tar -czf old.tar.gz -C site .; mkdir -m 700 private; echo one >private/a.txt; echo two >private/b.conf',
    ),
  )
  await there.shows(['private', 'site', 'old.tar.gz'])
  press('F9')
  await focusIsOn(window, 'Password')
  enter('wrong')
  await window.sees('sudo did not accept the password.')
  assert.equal(await window.run(() => document.activeElement.value), '')
  enter('secret')
  await isRoot()

  await there.hasKeys()
  press('Home', 'Return')
  await there.shows(['a.txt', 'b.conf'])
  press('Return')
  await focusIsOn(window, 'Text of the file')
  write('edited ')
  press('ctrl+s')
  await becomes(() => textOf(`${folder}/private/a.txt`), 'edited one\n')
  await window.vanishes('[aria-label="Unsaved changes"]')
  press('ctrl+shift+w')

  await saveProgramFor(window, 'conf', editor)
  await there.hasKeys()
  press('End', 'Return')
  ;(await editor.started()).save('mine')
  await becomes(() => textOf(`${folder}/private/b.conf`), 'mine')

  press('Delete')
  await window.sees('Delete 1 item from lab as root?')
  press('Escape')
  await there.hasKeys()
  press('BackSpace')
  await there.hasSelected(['private'])
  press('F9')
  await isStandard()
  await becomes(line.rootServers, [])

  const calls = await window.watchCalls()
  press('End', 'Return')
  await there.shows(['img', 'index.html'])
  await window.sees('In an archive, 2 items')
  press('Return')
  await there.isIn(`${folder}/old.tar.gz/img`)
  await there.shows(['logo.png'])
  press('End', 'Return')
  await window.sees('Extract the archive to open logo.png')
  press('F7', 'Delete', 'F2', 'ctrl+Return', 'BackSpace')
  await there.hasSelected(['img'])
  assert.deepEqual(
    (await calls())
      .map(([command]) => command)
      .filter(command => /archive|enqueue|set_current/.test(command)),
    ['sftp_list_archive_contents'],
  )
  press('BackSpace')
  await there.hasSelected(['old.tar.gz'])
  press('alt+Left')
  await there.shows(['img', 'index.html'])
  await fromMenu(there, 'index.html', 'Extract archive')
  await there.hasSelected(['old'])
  assert.equal(await textOf(`${folder}/old/index.html`), 'hello')
})

test('a file that only root may read or write is opened and saved as root from where it is edited', async () => {
  const folder = await there.show(
    { 'a-closed': 'x', 'b-fixed': 'y', 'c.conf': 'first' },
    sh('chown root . *; chmod 600 a-closed'),
  )
  await there.shows(['a-closed', 'b-fixed', 'c.conf'])
  const asRoot = async button => {
    await window.click('button', button)
    await focusIsOn(window, 'Password')
    enter('secret')
  }
  const dropRoot = async () => {
    await window.sees('The files of lab stay open as root')
    await pressNotice(window, 'Drop root')
  }
  press('Home', 'Return')
  await asRoot('Open as root')
  await focusIsOn(window, 'Text of the file')
  press('ctrl+shift+w')
  await there.hasKeys()
  await isRoot()
  press('F9')
  await isStandard()

  press('Down', 'Return')
  await focusIsOn(window, 'Text of the file')
  write('z')
  press('ctrl+s')
  await window.sees('Not saved.')
  await asRoot('Save as root')
  await becomes(() => textOf(`${folder}/b-fixed`), 'zy')
  await dropRoot()
  await window.vanishes('[title="This file is saved as root"]')
  press('ctrl+shift+w')
  await there.hasKeys()
  await isStandard()

  await saveProgramFor(window, 'conf', editor)
  press('End', 'Return')
  const { save } = await editor.started()
  save('second')
  await window.sees('Your save of c.conf is not on the server')
  await asRoot('Save as root')
  await becomes(() => textOf(`${folder}/c.conf`), 'second')
  await dropRoot()
  await window.seesNoMore('is not on the server')
  await isStandard()
})

test('root keeps the place in the list, outlasts a reload, and does not outlast its server', async () => {
  await there.show(numbered(200, n => `file-${n}`))
  press('End')
  await there.hasSelected(['file-299'])
  const top = await there.scrollTop()
  await becomeRoot()
  await there.hasSelected(['file-299'])
  assert.equal(await there.scrollTop(), top)

  await window.reload()
  await isRoot()
  await there.hasKeys()
  line.rootServers().forEach(pid => process.kill(pid, 'SIGKILL'))
  await becomes(line.rootServers, [])
  press('F5')
  await window.click('button', 'Reconnect')
  await isStandard()
  await window.reload()
  await isStandard()
})

test('a session that is becoming root keeps its tab here, and is root for a page that is loaded meanwhile', async () => {
  await there.show({})
  line.signal('SIGSTOP')
  press('F9')
  await window.appears('[title="Elevating…"]')
  press('ctrl+shift+n')
  await window.sees("The tab is busy, and can't change windows just now")
  line.signal('SIGCONT')

  await focusIsOn(window, 'Password')
  const calls = await window.watchCalls()
  line.signal('SIGSTOP')
  enter('secret')
  await until(async () => (await calls()).some(([command]) => command === 'sftp_enable_elevation'))
  await window.reload()
  line.signal('SIGCONT')
  await isRoot()
  await there.hasKeys()
  press('F9')
  await isStandard()
  await becomes(line.rootServers, [])
})

test("sudo's question takes no keys from somebody who types elsewhere by then", async () => {
  await there.hasKeys()
  line.signal('SIGSTOP')
  press('F9', 'ctrl+f')
  await focusIsOn(window, 'Filter on lab')
  await window.run(() => {
    globalThis.typing = setInterval(() => dispatchEvent(new KeyboardEvent('keydown')), 50)
  })
  line.signal('SIGCONT')
  await window.sees('asks for the password')
  write('secret of another')
  await becomes(() => window.run(() => document.activeElement.value), 'secret of another')
  await focusIsOn(window, 'Filter on lab')
  await window.run(() => clearInterval(typing))
  await focusIsOn(window, 'Password')
  press('Escape')
  await there.hasKeys()

  // From the filter itself the password goes to the question at once.
  press('ctrl+f', 'F9')
  await window.sees('asks for the password')
  write('secret')
  await focusIsOn(window, 'Password')
  await becomes(() => window.run(() => document.activeElement.value), 'secret')
  press('Escape')
  await there.hasKeys()
})

test('an archive that lacks files says so, and a tool that fails shows the reason', async () => {
  const folder = await there.show(
    { 'bad.tar.gz': 'no archive' },
    sh('mkdir d; touch d/one d/other; ln d/one d/two'),
  )
  await becomeRoot()
  await fromMenu(there, 'd', 'New archive…')
  await focusIsOn(window, 'Name')
  await window.sees('Packs d on lab as root.')
  enter('backup')
  await window.sees("The archive isn't complete")
  await there.hasSelected(['backup.tar.gz'])
  await fromMenu(there, 'bad.tar.gz', 'Extract')
  await window.sees('gzip: stdin: not in gzip format')
  assert.ok(!(await window.run(() => document.body.innerText)).includes('Error is not recoverable'))
  await holds(folder, ['backup.tar.gz', 'bad.tar.gz', 'd'])
  press('F9')
  await isStandard()
})

test('this computer packs and unpacks, and an archive takes no files', async () => {
  const remote = await there.show({ 'new.txt': '' })
  const folder = await here.show({ 'a.txt': 'a', 'b.txt': 'b' }, sh('tar -cf c.tar a.txt'))
  press('Home', 'shift+Down', 'Menu')
  await chooseItem(window, 'New archive…')
  await window.click('radio', 'zip')
  await window.click('button', 'Create archive')
  await here.hasSelected(['Archive.zip'])
  await here.hasKeys()
  press('ctrl+End', 'ctrl+space', 'Menu')
  await chooseItem(window, 'Extract')
  await here.hasSelected(['Archive', 'c'])
  assert.equal(sh('cat Archive/* c/*')(folder), 'aba')

  await pointer.moveTo(window, here.row('Archive.zip'), [0.15, 0.5])
  pointer.click(1, 2)
  await here.isIn(`${folder}/Archive.zip`)
  const calls = await window.watchCalls()
  press('Tab')
  await there.hasKeys()
  press('ctrl+Return', 'F5')
  await until(async () => (await calls()).some(([command]) => command === 'sftp_list_dir'))
  assert.ok(!(await calls()).some(([command]) => command.includes('enqueue')))
  assert.ok(existsSync(`${remote}/new.txt`))
})

test('of 100,000 members only those in sight are in the document', async () => {
  await there.show(
    { 'many.zip': '' },
    sh(`/usr/bin/python3 -c "import zipfile
with zipfile.ZipFile('many.zip', 'w') as z: [z.writestr('%06d' % i, '') for i in range(100000)]"`),
  )
  await there.shows(['many.zip'])
  press('Return')
  await window.sees('In an archive, 100,000 items')
  press('End')
  await there.isOnRow('099999')
  assert.ok((await there.rows()).length <= 100)
})

test('what the server lacks the tools for is greyed out with the reason', async () => {
  line.hide('zip', 'unzip', 'python3')
  await window.reload()
  await there.show({ 'a.zip': '' })
  await there.shows(['a.zip'])
  press('Return')
  await window.sees('Needs unzip or Python on the server')
  press('Menu')
  await until(() =>
    window.run(() =>
      document.querySelector('[role=menuitem][data-disabled]')?.innerText.startsWith('Extract\nNeeds'),
    ),
  )
  await window.click('menuitem', 'New archive…')
  await window.sees('zip: Needs zip or Python on the server')
})
