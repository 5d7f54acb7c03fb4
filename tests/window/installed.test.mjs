// The program as people get it, without what tests add to it.
import assert from 'node:assert/strict'
import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { readdirSync, readFileSync } from 'node:fs'
import { createInterface } from 'node:readline'
import { before, test } from 'node:test'

import { program, until } from './driver.mjs'

const build = process.env.BUILD_FOLDER
const root = `${process.env.HOME}/root`
const installed = `${root}/usr/bin/velith`

before(() =>
  execFileSync('cmake', ['--install', build, '--prefix', '/usr'], { env: { ...process.env, DESTDIR: root } }),
)

test('the installation is the program, its icon and one desktop file that takes its links', () => {
  const files = readdirSync(root, { recursive: true, withFileTypes: true }).filter(entry => entry.isFile())
  assert.deepEqual(files.map(file => file.name).sort(), [
    'velith',
    'velith.desktop',
    'velith.png',
    'velith.svg',
  ])
  const entry = readFileSync(`${root}/usr/share/applications/velith.desktop`, 'utf8')
  assert.match(entry, /^Exec=velith %u$/m)
  assert.match(entry, /^MimeType=x-scheme-handler\/velith;$/m)
})

test('it has no door for a driver, no calls by hand, and no way to other keys or another version', () => {
  const has = file =>
    [
      'webkit_web_context_set_automation_allowed',
      "defineProperty(window, 'velith'",
      '--updater-key=',
      'velith-version=',
    ].map(text => readFileSync(file).includes(text))
  assert.deepEqual(has(program), [true, true, true, true])
  assert.deepEqual(has(installed), [false, false, false, false])
})

test("it keeps its SQLite from the web view, which brings the system's", () => {
  const exported = execFileSync('llvm-nm-19', ['-D', '--defined-only', installed], {
    encoding: 'utf8',
    maxBuffer: Infinity,
  })
  assert.equal(exported.match(/ sqlite3_\w+/g), null)
})

test('nothing flashes between the empty desktop and the first page', async t => {
  // The desktop is black and the empty window 0d0c0b, from which the page may fade in.
  const page = '111217'
  const isBrighter = colour =>
    Buffer.from(colour, 'hex').some((part, i) => part > Buffer.from(page, 'hex')[i])
  const colours = []
  const watcher = spawn(`${build}/tests/window/watch_colours`, ['100', '450'])
  t.after(() => watcher.kill())
  createInterface(watcher.stdout).on('line', colour => colours.push(colour))
  await until(() => colours.length)

  const velith = spawn(installed, { stdio: 'ignore' })
  await until(() => colours.includes(page))
  velith.kill()
  await once(velith, 'exit')
  assert.deepEqual(colours.slice(0, colours.indexOf(page)).filter(isBrighter), [])
})
