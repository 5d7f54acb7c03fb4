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

test("it keeps its SQLite and ICU from the web view, which brings the system's", () => {
  const exported = execFileSync('llvm-nm-19', ['-D', '--defined-only', installed], {
    encoding: 'utf8',
    maxBuffer: Infinity,
  })
  assert.equal(exported.match(/ (sqlite3_\w+|u[a-z]*_\w+_\d+$|_Z\w*icu_\d+\w+)/gm), null)
})

// All these are in Debian 12 and 13 under the same name. What isn't has to be linked into the program.
const lasting = `
  ld-linux-x86-64.so.2 libICE.so.6 libSM.so.6 libX11.so.6 libargon2.so.1 libatk-1.0.so.0 libbrotlidec.so.1
  libbz2.so.1.0 libc.so.6 libcairo-gobject.so.2 libcairo.so.2 libcrypto.so.3 libcurl.so.4 libfido2.so.1
  libfontconfig.so.1 libfreetype.so.6 libgcc_s.so.1 libgdk-3.so.0 libgdk_pixbuf-2.0.so.0 libgio-2.0.so.0
  libglib-2.0.so.0 libgmodule-2.0.so.0 libgobject-2.0.so.0 libgtk-3.so.0 libharfbuzz.so.0
  libhidapi-hidraw.so.0 libjavascriptcoregtk-4.1.so.0 libm.so.6 libpango-1.0.so.0 libpangocairo-1.0.so.0
  libresolv.so.2 libsecret-1.so.0 libsodium.so.23 libsoup-3.0.so.0 libssh.so.4 libssl.so.3 libstdc++.so.6
  libtsm.so.4 libwebkit2gtk-4.1.so.0 libz.so.1`

test('it starts on each Debian from 12 on, since it needs no library whose version changes', () => {
  const headers = execFileSync('objdump', ['-p', installed], { encoding: 'utf8' })
  const needed = [...headers.matchAll(/^ *NEEDED +(\S+)$/gm)].map(([, name]) => name)
  assert(needed.includes('libwebkit2gtk-4.1.so.0'))
  assert.deepEqual(
    needed.filter(name => !lasting.split(/\s+/).includes(name)),
    [],
  )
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
