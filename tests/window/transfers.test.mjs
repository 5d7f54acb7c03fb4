// Files on their way between the two sides, as the panel shows them.
import assert from 'node:assert/strict'
import { randomBytes } from 'node:crypto'
import {
  chmodSync,
  chownSync,
  existsSync,
  readdirSync,
  readFileSync,
  statSync,
  symlinkSync,
  utimesSync,
} from 'node:fs'
import { after, afterEach, before, test } from 'node:test'

import { xdotool } from './device.mjs'
import { until } from './driver.mjs'
import { fill, holds, numbered, startSides } from './file-sides.mjs'
import { focusIsOn, pointer, press, tabCalled } from './person.mjs'
import { onRow, openFiles, panelShows, rowsOf, transfer } from './transfer-panel.mjs'

let sides, window, line, here, there
const large = randomBytes(16 << 20)
/** More than five minutes at the slow pace: a busy machine, too, meets it on its way. */
const larger = Buffer.concat(Array(4).fill(large))
const slowly = 200_000

before(async () => {
  ;({ window, line, here, there } = sides = await startSides())
  await openFiles(sides)
})
after(() => sides.stop())

/** Each test has two new folders. */
let local, remote
let folders = 0
async function begin(localFiles, remoteFiles, prepare = () => {}) {
  ++folders
  ;[local, remote] = [here, there].map(({ folder }) => `${folder}/${folders}`)
  fill(local, { './': '', ...localFiles })
  fill(remote, { './': '', ...remoteFiles })
  prepare()
  await window.run(list => document.querySelector(list).focus(), here.list)
  await here.goTo(local)
  press('Tab')
  await there.goTo(remote)
}
let hasEnded = false
afterEach(async () => {
  if (hasEnded) return
  line.rate = { up: Infinity, down: Infinity }
  // The foot of the panel can be drawn a moment after its rows.
  await until(() =>
    window.run(() => {
      const clear = document.querySelector('[aria-label=Transfers] footer button:last-child')
      clear?.click()
      return clear === null
    }),
  )
})

const read = path => readFileSync(path, 'utf8')
const isWhole = (path, content = large) => assert.ok(readFileSync(path).equals(content), `${path} differs`)

test('an upload shows its pace, pauses, lets one browse, outlasts the page and is checked before it is done', async () => {
  await begin({ large: larger }, { 'other/inside': '' })
  line.rate = { up: slowly, down: slowly }
  await transfer(window, here, 'large')
  const running = /^large [\d.]+ [KM]B of 64\.0 MB [\d.]+ [KM]B\/s · \d+ (s|min) left$/
  await panelShows(window, running)

  await onRow(window, there, 'other', 'Return')
  await there.shows(['inside'])
  press('BackSpace')
  await there.isIn(remote)

  await window.click('button', 'Pause')
  await panelShows(window, /^large Paused$/)
  await window.reload()
  await panelShows(window, /^large Paused$/)
  await window.click('button', 'Resume')
  await panelShows(window, running)

  // Without the pointer on it, the panel would go some seconds after the end.
  await pointer.moveTo(window, '[aria-label=Transfers]', [0.5, 0.95])
  line.rate.up = Infinity
  await panelShows(window, /^large Checking the copy$/)
  line.rate.down = Infinity
  await panelShows(window, /^large Done 64\.0 MB$/)
  await there.shows(['other', 'large'])
  isWhole(`${remote}/large`, larger)

  press('ctrl+shift+o')
  await focusIsOn(window, 'Hosts')
  await window.find('button', 'Show transfers') // over other work than files the panel is folded
  await pointer.moveTo(window, '[aria-label="Search hosts"]')
  await until(() => window.run(() => !document.querySelector('[aria-label=Transfers]')))
  press('alt+1')
  await panelShows(window, /^large Done 64\.0 MB$/)
})

test('after the server was killed, a retry on the new session replaces the halves without asking', async () => {
  await begin({ 'up/large': large }, { down: large })
  line.rate = { up: slowly, down: slowly }
  await transfer(window, here, 'up')
  await transfer(window, there, 'down')
  const halves = [`${remote}/up/large`, `${local}/down`]
  await until(() => halves.every(path => existsSync(path) && statSync(path).size > 300_000))
  const session = async () => (await tabCalled(window, 'lab')).sftpSessionId
  const lost = await session()
  line.killConnections()
  line.rate = { up: Infinity, down: Infinity }
  await panelShows(
    window,
    /^down Retry .*The connection to the server was lost$/,
    /^up Retry 0 of 1 1 failed: large$/,
  )

  await window.click('button', 'Retry all') // which connects anew first
  await until(session, now => now !== lost)
  await panelShows(window, /^down Done/, /^up Done/)
  halves.forEach(path => isWhole(path))
})

test('the panel lies neither over the last file nor over the way back to a server', async () => {
  const some = Object.fromEntries(Array.from({ length: 7 }, (_, i) => [`up/${i}`, large]))
  await begin(some, { 'up/': '', ...numbered(60, i => `file-${i}`) })
  line.rate.up = slowly
  await onRow(window, here, 'up', 'Return')
  await here.isIn(`${local}/up`)
  press('ctrl+a', 'ctrl+Return')
  await until(
    () => rowsOf(window),
    ({ length }) => length > 3,
  )
  press('Tab', 'End')
  await there.hasSelected(['file-159'])
  await pointer.moveTo(window, there.row('file-159'), [0.9, 0.5])
  pointer.clickWith('ctrl')
  await there.hasSelected([])

  const { target } = line
  line.target = { port: 1 }
  line.cut()
  await window.click('button', 'Reconnect')
  await window.sees('Could not connect to lab')
  line.target = target
  await window.click('button', 'Try again')
  await there.isIn(remote)
})

test('the second half of a double click decides about no other file', async () => {
  await begin({ 'site/a': 'new', 'site/b': 'new' }, { 'site/a': 'old', 'site/b': 'old' })
  await transfer(window, here, 'site')
  await focusIsOn(window, 'Keep both')
  // Two files go up at once, and either can be the first that is asked about.
  const [, first] = /(a|b) exists already/.exec(await window.sees('exists already'))
  const second = first === 'a' ? 'b' : 'a'
  await pointer.moveTo(window, '[role=alertdialog] footer button')
  pointer.click(1, 2)
  await window.sees(`${second} exists already`)
  await focusIsOn(window, 'Keep both')
  press('Return')
  await panelShows(window, /^site Done/)
  assert.deepEqual(
    [first, second, `${second} (1)`].map(name => read(`${remote}/site/${name}`)),
    ['new', 'old', 'new'],
  )
})

test('a question can wait, and one answer serves the rest of a folder', async () => {
  const files = text => Object.fromEntries(['a', 'b', 'c', 'd'].map(name => [`site/${name}`, text]))
  await begin({ ...files('new'), 'site/e': 'new' }, files('old'), () => {
    for (const name of ['a', 'b', 'c']) utimesSync(`${remote}/site/${name}`, 1000, 1000)
    utimesSync(`${local}/site/d`, 1000, 1000)
  })
  await transfer(window, here, 'site')
  await focusIsOn(window, 'Keep both')
  await panelShows(window, /^site Decide 1 of 5 4 exist already$/)
  press('Escape')
  await here.hasKeys()

  press('F6')
  await focusIsOn(window, 'Transfers')
  // Whoever asks for the question gets it at once. One that comes by itself waits for longer, which here never ends.
  await window.run(() => {
    globalThis.timeout = setTimeout
    globalThis.setTimeout = (run, time) => timeout(run, time < 500 ? time : 1e9)
  })
  press('Return')
  await focusIsOn(window, 'Keep both')
  await window.run(() => void (globalThis.setTimeout = timeout))
  await window.sees('a exists already')
  assert.match(await window.run(() => document.querySelector('[aria-label=Arriving]').innerText), /Newer/)
  press('Return')
  await window.sees('b exists already')
  await window.click('checkbox', 'Do the same for the rest of this folder')
  await window.click('button', 'Overwrite if newer')
  await panelShows(window, /^site Done, 1 skipped/)
  assert.deepEqual(
    ['a', 'a (1)', 'b', 'c', 'd', 'e'].map(name => read(`${remote}/site/${name}`)),
    ['old', 'new', 'new', 'new', 'old', 'new'],
  )
})

test('a link to a folder arrives as a folder, and a folder arrives without its links', async () => {
  await begin({ 'linked/file': 'text' }, { 'real/file': 'text' }, () => {
    symlinkSync('real', `${remote}/link`)
    for (const name of ['one', 'two', 'three', 'four']) symlinkSync('file', `${local}/linked/${name}`)
  })
  await transfer(window, there, 'link')
  await panelShows(window, /^link Done/)
  await here.shows(['link', 'linked'])
  assert.equal(read(`${local}/link/file`), 'text')

  await transfer(window, here, 'linked')
  await panelShows(
    window,
    /^linked Done, without 4 symbolic links: four, one, three and 1 more/,
    /^link Done/,
  )
  assert.deepEqual(readdirSync(`${remote}/linked`), ['file'])
})

test('a folder comes without what nobody may read, which fails by its name until it can be read', async () => {
  await begin({}, { 'site/private/key': 'secret', 'site/open': 'text' }, () => {
    chownSync(`${remote}/site/private`, 0, 0)
    chmodSync(`${remote}/site/private`, 0o700)
  })
  await transfer(window, there, 'site')
  await panelShows(window, /^site Retry 1 of 2 1 failed: private$/)
  assert.deepEqual(readdirSync(`${local}/site`), ['open'])

  chmodSync(`${remote}/site/private`, 0o755)
  await window.click('button', 'Retry')
  await panelShows(window, /^site Done/)
  assert.equal(read(`${local}/site/private/key`), 'secret')
})

test('a folder that is cancelled starts no further file, and goes on when it is retried', async () => {
  const names = Array.from({ length: 80 }, (_, i) => `small-${i}`)
  const small = Object.fromEntries(names.map(name => [`many/${name}`, name]))
  await begin({}, { 'many/a': large, 'many/b': large, ...small })
  line.rate.down = slowly
  await transfer(window, there, 'many')
  await until(() => existsSync(`${local}/many`))
  await holds(`${local}/many`, ['a', 'b'])
  press('F6') // a click could miss, since the panel still grows
  await focusIsOn(window, 'Transfers')
  press('Right')
  await until(
    () => rowsOf(window),
    rows => /^a .* of 16/.test(rows[1]) && rows[3] === 'small-0 Waiting' && rows.length < 20,
  )
  await window.click('button', 'Hide its files')
  await window.click('button', 'Cancel all')
  await panelShows(window, /^many Retry Cancelled, 0 of 82$/)
  await holds(`${local}/many`, [])

  line.rate.down = Infinity
  await window.click('button', 'Retry')
  await panelShows(window, /^many Done/)
  await holds(`${local}/many`, ['a', 'b', ...names])
})

test('the end of the program leaves no half of an upload', async () => {
  await begin({ large }, {})
  line.rate.up = slowly
  await transfer(window, here, 'large')
  await until(() => statSync(`${remote}/large`, { throwIfNoEntry: false })?.size)
  const pid = xdotool('getactivewindow', 'getwindowpid')
  hasEnded = true
  process.kill(Number(pid), 'SIGTERM')
  line.rate.up = Infinity
  const isWholeOrGone = file => file === undefined || file.size === large.length
  await until(() => isWholeOrGone(statSync(`${remote}/large`, { throwIfNoEntry: false })))
})
