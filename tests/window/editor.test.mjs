// Files of both sides in the editor, typed into with real keys.
import assert from 'node:assert/strict'
import {
  chmodSync,
  existsSync,
  lstatSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { after, before, test } from 'node:test'

import { copy } from './desktop.mjs'
import { run, windowIds, xdotool } from './device.mjs'
import { until } from './driver.mjs'
import { becomes, fill, startSides } from './file-sides.mjs'
import { changeSetting, focusIsIn, focusIsOn, pointer, press, stripIs, write } from './person.mjs'
import { onRow, openFiles, panelShows } from './transfer-panel.mjs'

let sides, window, line, here, there

before(async () => {
  ;({ window, line, here, there } = sides = await startSides(window =>
    changeSetting(window, 'allowMixedTabs', true),
  ))
  here.folder += '/work'
  fill(here.folder, { 'notes.txt': 'one two one\n' })
  fill(there.folder, { 'app.py': 'import os\r\n', hosts: 'first\n', '.drawn': 'a\0b' })
  symlinkSync('.drawn', `${there.folder}/image`)
  await openFiles(sides)
})
after(() => sides.stop())

const onServer = name => readFileSync(`${there.folder}/${name}`, 'utf8')
const hasText = text =>
  becomes(() => window.run(() => document.querySelector('.cm-content')?.innerText.trim()), text)
const inEditor = () => focusIsOn(window, 'Text of the file')

async function edit(pane, name) {
  await onRow(window, pane, name, 'F4')
  await inEditor()
}

/** Makes these files on the server, and opens the first of them from the file tab. */
async function editNew(files) {
  fill(there.folder, files)
  press('alt+1')
  await there.hasKeys()
  press('F5')
  await edit(there, Object.keys(files)[0])
}

async function closeTab(...left) {
  press('ctrl+shift+w')
  await stripIs(window, ...left)
}

test('the editor is loaded when it is needed, and saves only what was changed', async () => {
  assert.equal(
    await window.run(() =>
      [...document.styleSheets].some(({ ownerNode }) => /\.cm-/.test(ownerNode.textContent)),
    ),
    false,
  )
  await window.run(() => {
    globalThis.violations = []
    addEventListener('securitypolicyviolation', event => violations.push(event.violatedDirective))
  })
  const { ino } = statSync(`${there.folder}/app.py`)
  await edit(there, 'app.py')
  // "import" takes a colour of its own once the language is there.
  await until(() =>
    window.run(() => {
      const word = document.querySelector('.cm-line span')
      return word && getComputedStyle(word).color !== getComputedStyle(word.parentElement).color
    }),
  )
  press('ctrl+s', 'End', 'Return')
  write('pass')
  await stripIs(window, 'lab', 'app.py, unsaved*')
  assert.equal(statSync(`${there.folder}/app.py`).ino, ino)
  press('ctrl+s')
  await stripIs(window, 'lab', 'app.py*')
  assert.equal(onServer('app.py'), 'import os\r\npass\r\n')
  assert.deepEqual(await window.run(() => violations), [])

  await window.reload()
  await hasText('import os\npass')
  await inEditor()
  await closeTab('lab*')
})

test('a link is edited as the file that it leads to, and stays a link', async () => {
  fill(there.folder, { 'shared/app.conf': 'old' })
  symlinkSync('shared/app.conf', `${there.folder}/app.conf`)
  press('F5')
  await edit(there, 'app.conf')
  await window.sees(`${there.folder}/shared/app.conf`)
  write('new ')
  press('ctrl+s')
  await becomes(() => onServer('shared/app.conf'), 'new old')
  await stripIs(window, 'lab', 'app.conf*')
  assert.ok(lstatSync(`${there.folder}/app.conf`).isSymbolicLink())
  await closeTab('lab*')
})

test('a file that has changed on the server is overwritten only when one says so', async () => {
  const saveOver = async text => {
    writeFileSync(`${there.folder}/hosts`, text)
    press('ctrl+s')
    await window.sees('Changed on the server since you opened it')
    await focusIsOn(window, 'Cancel')
  }
  await edit(there, 'hosts')
  write('mine ')
  await saveOver('theirs\n')
  press('Return')
  await inEditor()
  await hasText('mine first')

  await saveOver('theirs\n')
  await window.click('button', 'Load again')
  await hasText('theirs')
  await inEditor()
  press('ctrl+Home')
  write('mine ')
  await saveOver('theirs again\n')
  await window.click('button', 'Overwrite')
  await stripIs(window, 'lab', 'hosts*')
  assert.equal(onServer('hosts'), 'mine theirs\n')
})

test('a file that a link has replaced is saved where the link leads', async () => {
  const replaceByLink = async (name, target) => {
    await editNew({ [name]: 'old', [target]: 'moved' })
    rmSync(`${there.folder}/${name}`)
    symlinkSync(target, `${there.folder}/${name}`)
    write('my ')
    press('ctrl+s')
    await window.sees('Changed on the server since you opened it')
  }
  await replaceByLink('first.conf', 'v2/first.conf')
  await window.click('button', 'Load again')
  await hasText('moved')
  await inEditor()
  press('ctrl+Home')
  write('my ')
  press('ctrl+s')
  await becomes(() => onServer('v2/first.conf'), 'my moved')
  await closeTab('lab', 'hosts*')

  await replaceByLink('next.conf', 'v2/next.conf')
  await window.click('button', 'Overwrite')
  await becomes(() => onServer('v2/next.conf'), 'my old')
  assert.ok(lstatSync(`${there.folder}/next.conf`).isSymbolicLink())
  await closeTab('lab', 'hosts*')
})

test('a file that was only touched on the server is saved without a question', async () => {
  await editNew({ touched: 'text' })
  utimesSync(`${there.folder}/touched`, 1, 1)
  write('my ')
  press('ctrl+s')
  await becomes(() => onServer('touched'), 'my text')
  await closeTab('lab', 'hosts*')
})

test('the middle button inserts what is selected, and only where it is pressed', async () => {
  await editNew({ list: 'text' })
  await copy('copied')
  await copy(' selected', 'primary')
  await pointer.moveTo(window, '.cm-line', [0.9, 0.5])
  pointer.click(2)
  await hasText('text selected')
  await inEditor()
  await pointer.moveTo(window, '[data-tab-strip]', [0.9, 0.5])
  pointer.click(2)
  write(' here')
  press('ctrl+s')
  await becomes(() => onServer('list'), 'text selected here')
  await closeTab('lab', 'hosts*')
})

test('a save that fails keeps the text, and goes on after a reconnect', async () => {
  await inEditor()
  chmodSync(there.folder, 0o500)
  chmodSync(`${there.folder}/hosts`, 0o400)
  write('1 ')
  press('ctrl+s')
  await window.sees('Not saved.')
  await window.sees('Permission denied')
  chmodSync(there.folder, 0o700)
  chmodSync(`${there.folder}/hosts`, 0o600)
  line.killConnections()
  await until(() => line.open() === 0)
  press('ctrl+s')
  await window.sees('The connection to the server was lost')
  await stripIs(window, 'lab, ended', 'hosts, unsaved*')

  await window.click('button', 'Reconnect')
  await stripIs(window, 'lab', 'hosts*')
  assert.equal(onServer('hosts'), 'mine 1 theirs\n')
})

test('half of a save that a lost line has left is replaced without a question', async () => {
  const text = 'x'.repeat(900_000)
  fill(there.folder, { 'fixed/long': text })
  chmodSync(`${there.folder}/fixed`, 0o500) // so the file itself is written
  press('alt+1')
  await there.goTo(`${there.folder}/fixed`)
  await edit(there, 'long')
  write('new ')
  line.rate.up = 200_000
  press('ctrl+s')
  await until(() => onServer('fixed/long').startsWith('new '))
  line.killConnections()
  await window.sees('Failed to write the whole file')
  line.rate.up = Infinity
  await window.click('button', 'Reconnect')
  await stripIs(window, 'lab', 'hosts', 'long*')
  assert.equal(onServer('fixed/long'), `new ${text}`)
  await closeTab('lab', 'hosts*')
  press('alt+1')
  await there.goTo(there.folder)
})

test('what is typed after End in a very long line stands at its end', async () => {
  fill(there.folder, { 'one.json': `[\n${'1'.repeat(5000)}\n]\n` })
  press('F5')
  await edit(there, 'one.json')
  press('Down', 'End')
  await until(() => window.run(() => document.querySelector('.cm-scroller').scrollLeft > 0))
  write('23')
  press('shift+Home', 'End')
  write('4')
  press('ctrl+s')
  await becomes(() => onServer('one.json'), `[\n${'1'.repeat(5000)}234\n]\n`)
  await closeTab('lab', 'hosts*')
})

test('a tab that is closed while it saves goes once the text is safe', async () => {
  await editNew({ slow: 'x'.repeat(200_000) })
  line.rate.up = 200_000
  write('all ')
  await stripIs(window, 'lab', 'hosts', 'slow, unsaved*')
  press('ctrl+s')
  await closeTab('lab', 'hosts*')
  line.rate.up = Infinity
  assert.match(onServer('slow'), /^all x/)
})

test('another editor of the same file loads it again, or says so when it holds changes', async () => {
  await openFiles(sides)
  await edit(there, 'hosts')
  write('2 ')
  press('ctrl+s')
  await stripIs(window, 'lab', 'hosts', 'lab (1)', 'hosts*')
  press('alt+2')
  await stripIs(window, 'lab', 'hosts*', 'lab (1)', 'hosts')
  await hasText('2 mine 1 theirs')
  await inEditor()
  write('unsaved')

  press('alt+4')
  await stripIs(window, 'lab', 'hosts, unsaved', 'lab (1)', 'hosts*')
  await inEditor()
  write('3 ')
  press('ctrl+s')
  await stripIs(window, 'lab', 'hosts, unsaved', 'lab (1)', 'hosts*')
  press('alt+2')
  await window.sees('This file was saved in another editor.')
  press('ctrl+shift+w')
  await window.sees('The unsaved changes in hosts will be lost.')
  await window.click('button', 'Close anyway')
  await stripIs(window, 'lab', 'lab (1)*', 'hosts')
})

test('what is no text can be downloaded instead, under the name that was opened', async () => {
  await onRow(window, there, 'image', 'F4')
  await window.sees('File appears to be binary and cannot be edited as text.')
  await focusIsOn(window, 'Download')
  press('Return')
  await until(() => existsSync(`${here.folder}/image`))
  press('alt+1')
  await panelShows(window, /^image Done/)
  assert.equal(readFileSync(`${here.folder}/image`, 'utf8'), 'a\0b')
  await here.shows(['image', 'notes.txt'])
})

test('a local file opens in a dialog that finds, replaces, takes back, and asks before it drops changes', async () => {
  await edit(here, 'notes.txt')
  press('ctrl+f')
  await focusIsOn(window, 'Find')
  write('one')
  await window.sees('2 matches')
  await window.type('Replace with', '1')
  press('Return') // the first match was selected while it was typed
  await hasText('1 two one')
  press('ctrl+z')
  await hasText('one two one')
  press('ctrl+y')
  await hasText('1 two one')
  await window.click('button', 'Replace all')
  await hasText('1 two 1')
  await window.sees('Replaced 1 match')
  const isUnsaved = () => window.has('[role=dialog] [aria-label="Unsaved changes"]')
  press('ctrl+z', 'ctrl+z')
  await hasText('one two one')
  await window.sees('2 matches')
  assert.equal(await isUnsaved(), false)
  press('ctrl+y', 'ctrl+y')
  await hasText('1 two 1')
  press('Escape')
  await inEditor()
  press('Escape')
  await window.sees('Close notes.txt without saving?')
  await focusIsOn(window, 'Cancel')
  press('Return')
  await inEditor()
  press('ctrl+s')
  await becomes(() => readFileSync(`${here.folder}/notes.txt`, 'utf8'), '1 two 1\n')
  await window.vanishes('[role=dialog] [aria-label="Unsaved changes"]')
  press('Escape')
  await here.hasKeys()
})

test('an expression that would run for years is given up, and what was written can be saved', async () => {
  const path = `${here.folder}/hard.txt`
  writeFileSync(path, `${'a'.repeat(50)}b\n`)
  press('F5')
  await edit(here, 'hard.txt')
  write('c')
  press('ctrl+f')
  await focusIsOn(window, 'Find')
  await window.click('button', 'Regular expression')
  await window.type('Find', '(a+)+$')
  await window.sees('This takes too long to search')
  await window.type('Find', '(a+)+b')
  await window.sees('1 match')
  await window.type('Replace with', '$1$1')
  await window.click('button', 'Replace all')
  await hasText(`c${'a'.repeat(100)}`)
  press('ctrl+s')
  await becomes(() => readFileSync(path, 'utf8'), `c${'a'.repeat(100)}\n`)
  await window.vanishes('[role=dialog] [aria-label="Unsaved changes"]')
  press('Escape', 'Escape')
  await here.hasKeys()
})

test('a local file that another program has changed is overwritten only when one says so', async () => {
  const path = `${here.folder}/notes.txt`
  await edit(here, 'notes.txt')
  write('mine ')
  writeFileSync(path, 'theirs\n')
  press('ctrl+s')
  await window.sees('Changed in another program since you opened it')
  await window.click('button', 'Load again')
  await hasText('theirs')
  await inEditor()
  press('ctrl+z')
  await hasText('mine 1 two 1')
  press('ctrl+s')
  await window.sees('Changed in another program since you opened it')
  await window.click('button', 'Overwrite')
  await becomes(() => readFileSync(path, 'utf8'), 'mine 1 two 1\n')
  press('ctrl+a')
  write('1 two 1')
  await hasText('1 two 1')
  press('ctrl+s')
  await becomes(() => readFileSync(path, 'utf8'), '1 two 1\n')
  await window.vanishes('[role=dialog] [aria-label="Unsaved changes"]')
  press('Escape')
  await here.hasKeys()
})

test('the edit menu follows the selection', async () => {
  await edit(here, 'notes.txt')
  const offered = async () => {
    await pointer.moveTo(window, '.cm-line', [0.02, 0.5])
    pointer.click(3)
    const items = await until(
      () =>
        window.run(() =>
          [...document.querySelectorAll('[role=menuitem]')].map(item => item.ariaDisabled !== 'true'),
        ),
      items => items.length > 0,
    )
    await focusIsIn(window, '[role=menu]')
    press('Escape')
    await inEditor()
    return items
  }
  assert.deepEqual(await offered(), [false, false, true, true])
  press('ctrl+a')
  await until(() => window.run(() => !getSelection().isCollapsed))
  assert.deepEqual(await offered(), [true, true, true, true])
  press('Escape', 'Escape')
  await here.hasKeys()
})

test('Enter right after a composed character starts a line', async () => {
  await edit(here, 'notes.txt')
  const [circumflex, e, enter, b] = [34, 26, 36, 56] // a name would go past the input method
  run('setxkbmap', ['fr'])
  press('--delay', 0, circumflex, e, enter, b)
  const startsALine = () =>
    window.run(() => document.querySelector('.cm-content').innerText.startsWith('ê\nb'))
  await until(startsALine).finally(() => run('setxkbmap', ['us']))
  press('Escape')
  await window.sees('Close notes.txt without saving?')
  await window.click('button', 'Close without saving')
  await here.hasKeys()
})

test('Ctrl+Z undoes with a Ukrainian keyboard, too', async () => {
  await edit(here, 'notes.txt')
  const [ctrl, z, a] = [37, 52, 38]
  const text = () => window.run(() => document.querySelector('.cm-content').innerText)
  const before = await text()
  run('setxkbmap', ['ua,us'])
  try {
    press(a)
    await until(text, now => now === `ф${before}`)
    xdotool('keydown', ctrl, 'key', z, 'keyup', ctrl)
    await until(text, now => now === before)
  } finally {
    run('setxkbmap', ['us'])
  }
  press('Escape')
  await here.hasKeys()
})

test('the window asks before it closes over unsaved changes', async () => {
  await edit(here, 'notes.txt')
  write('x')
  await window.appears('[role=dialog] [aria-label="Unsaved changes"]')
  const ask = async () => {
    await window.call('plugin:window|close', { label: 'main' })
    await window.sees('The unsaved changes in notes.txt will be lost.')
    await focusIsOn(window, 'Cancel')
  }
  await ask()
  press('Return')
  await window.vanishes('[role=alertdialog]')
  await hasText('x1 two 1')

  await ask()
  press('Tab', 'Return')
  await until(() => windowIds().length === 0)
})
