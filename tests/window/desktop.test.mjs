import assert from 'node:assert/strict'
import { spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { after, before, test } from 'node:test'

import { copied, copy, dropFile, dropLink } from './desktop.mjs'
import { data, output, windowIds, xdotool } from './device.mjs'
import { openWindow, pause, program, until } from './driver.mjs'

const oldLog = day => `velith_2020-01-${String(day).padStart(2, '0')}_00-00-00.log`

let window
let id
before(async () => {
  mkdirSync(`${data}/logs`, { recursive: true })
  for (let day = 1; day <= 12; ++day) writeFileSync(`${data}/logs/${oldLog(day)}`, '')
  writeFileSync(`${data}/logs/x.log`, '')
  for (const name of ['shortcuts', 'settings']) writeFileSync(`${data}/${name}.local.json`, 'damaged')
  const umask = process.umask(0)
  window = await openWindow()
  process.umask(umask)
  ;[id] = await until(windowIds, ids => ids.length === 1)
})
after(() => window.close())

const place = () => {
  const values = Object.fromEntries(
    xdotool('getwindowgeometry', '--shell', id)
      .split('\n')
      .map(line => line.split('=')),
  )
  return {
    x: +values.X,
    y: +values.Y,
    width: +values.WIDTH,
    height: +values.HEIGHT,
  }
}

const pointer = (...actions) => xdotool(...actions.flat())

test('the window has its size and no frame', async () => {
  const { width, height } = place()
  assert.deepEqual([width, height], [1280, 800])
  assert.match(output('xprop', '-id', id, '_MOTIF_WM_HINTS'), /0x2, 0x0, 0x0/)
})

async function blueAt(x, y) {
  const watcher = spawn(`${process.env.BUILD_FOLDER}/tests/window/watch_colours`, [x, y])
  const [colour] = await once(watcher.stdout, 'data')
  watcher.kill()
  return parseInt(colour, 16) % 256
}

/** Whether a line around the window tells it from another one of the same colour below it. */
async function hasOutline() {
  const { x, y, width, height } = place()
  const middle = y + height / 2
  const [edge, inside] = [await blueAt(x + width - 1, middle), await blueAt(x + width - 2, middle)]
  return Math.abs(edge - inside) > 9 // the background itself changes a little
}

test('old logs go but the newest nine, and a damaged store keeps its bytes', () => {
  const names = readdirSync(`${data}/logs`)
  const kept = names.filter(name => name.startsWith('velith_2020'))
  assert.deepEqual(
    kept.toSorted(),
    [4, 5, 6, 7, 8, 9, 10, 11, 12].map(day => oldLog(day)),
  )
  assert.equal(names.length, 11)
  assert.equal(readFileSync(`${data}/shortcuts.local.json`, 'utf8'), 'damaged')
  const log = readFileSync(
    `${data}/logs/${names.find(name => !kept.includes(name) && name !== 'x.log')}`,
    'utf8',
  )
  assert.match(log, /\[Setup\] Store shortcuts\.local\.json not loaded: /)
})

test('nobody else gets into what velith keeps, whatever the umask lets them do', () => {
  const folders = [
    '.local/share/com.morbask.velith',
    '.cache/com.morbask.velith',
    '.local/share/applications',
  ]
  const modes = folders.map(name => (statSync(`${process.env.HOME}/${name}`).mode & 0o777).toString(8))
  assert.deepEqual(modes, ['700', '700', '700'])
})

test('without its settings the window keeps the theme of its last time', async () => {
  await window.run(() => {
    localStorage.setItem('velith-theme', 'grape')
    location.reload()
  })
  const look = () =>
    window
      .run(() => [
        document.documentElement.className,
        getComputedStyle(document.documentElement).backgroundColor,
      ])
      .catch(() => [])
  await until(look, ([names]) => names?.includes('dracula'))
  assert.deepEqual(await look(), ['dark dracula', 'rgb(40, 42, 54)'])
  await window.pageIsReady()
})

test('the page hears at once that the desktop has gone dark', async () => {
  const prefersDark = () => window.run(() => matchMedia('(prefers-color-scheme: dark)').matches)
  assert.equal(await prefersDark(), false)
  for (const scheme of ['prefer-dark', 'default']) {
    spawnSync('gsettings', ['set', 'org.gnome.desktop.interface', 'color-scheme', scheme])
    await until(prefersDark, isDark => isDark === (scheme === 'prefer-dark'))
  }
})

test('a second start hands over its links and ends', async () => {
  await window.run(async () => {
    window.links = []
    await velith.listen('deep-link://new-url', event => window.links.push(event.payload))
  })
  const logs = readdirSync(`${data}/logs`).length
  assert.equal(spawnSync(program, ['velith://callback?x=1', 'https://example.com']).status, 0)
  assert.equal(readdirSync(`${data}/logs`).length, logs)
  const links = ['velith://callback?x=1']
  assert.deepEqual(
    await until(
      () => window.run(() => window.links),
      heard => heard.length,
    ),
    [links],
  )
  assert.deepEqual(await window.call('plugin:deep-link|get_current'), links)
})

const hint = () => output('xclip', '-selection', 'clipboard', '-o', '-t', 'x-kde-passwordManagerHint')

test('a secret is on the clipboard, with the hint that nobody should keep it, until its time is over', async () => {
  await window.call('plugin:clipboard-manager|write_secret', { text: 's3' })
  assert.equal(copied(), 's3')
  assert.equal(hint(), 'secret')
  await window.call('plugin:clipboard-manager|write_secret', { text: 's4', seconds: 3 })
  assert.equal(copied(), 's4')
  await until(() => copied() === '')

  // Locking the vault takes only what is velith's.
  await window.call('plugin:clipboard-manager|write_secret', { text: 's5' })
  // GTK remembers that velith has had the selection.
  await window.run(() => {
    const field = Object.assign(document.createElement('input'), { value: 'selected' })
    document.body.append(field)
    field.focus()
  })
  xdotool('windowfocus', '--sync', id, 'key', 'ctrl+a')
  await until(() => copied('primary') === 'selected')
  for (const selection of ['clipboard', 'primary']) await copy(`own ${selection}`, selection)
  await window.call('km_logout')
  assert.deepEqual([copied(), copied('primary')], ['own clipboard', 'own primary'])
  await window.call('plugin:clipboard-manager|write_text', { text: 'plain ü' })
  assert.equal(copied(), 'plain ü')
  assert.equal(await window.call('plugin:clipboard-manager|read_text'), 'plain ü')
})

test('a window has a line around it; a press at the corner resizes, one in the upper strip moves, two maximise', async () => {
  await window.appears('header')
  await window.run(() => velith.listen('window-resized', event => (globalThis.resized = event.payload)))
  /** The window manager takes over some time after the press, so the pointer goes on until it has. */
  const pull = async ([x, y], step, hasFollowed) => {
    pointer('mousemove', [x, y], 'mousedown', 1)
    await until(() => {
      pointer('mousemove_relative', '--', step, step)
      return pause(50).then(() => hasFollowed(place()))
    })
    pointer('mouseup', 1)
  }

  await until(hasOutline)
  const before = place()
  const corner = [before.x + before.width - 2, before.y + before.height - 2]
  await pull(corner, -10, now => now.width < before.width - 100 && now.height < before.height)
  await until(() => window.run(width => globalThis.resized?.width < width, before.width))

  await pull([before.x + 300, before.y + 20], 5, now => now.x > before.x && now.y > before.y)

  // On a busy machine two presses can be too far apart to count as one double press.
  await until(async () => {
    const { x, y, width, height } = place()
    if (width === 1280 && height === 900) return true
    pointer('mousemove', [x + 300, y + 20], 'click', '--repeat', 2, '--delay', 60, 1)
    await window.call('plugin:window|scale_factor')
    await pause(1000)
  })
  await until(async () => !(await hasOutline()))
})

test('a file that the page offers is downloaded under a free name', async () => {
  const download = () =>
    window.run(async () => {
      const finished = new Promise(done => velith.listen('download-finished', event => done(event.payload)))
      const link = document.createElement('a')
      link.href = URL.createObjectURL(new Blob(['content']))
      link.download = 'report.txt'
      link.click()
      return finished
    })
  const folder = `${process.env.HOME}/Downloads`
  assert.deepEqual(await download(), {
    name: 'report.txt',
    path: `${folder}/report.txt`,
  })
  assert.deepEqual(await download(), {
    name: 'report.txt',
    path: `${folder}/report (2).txt`,
  })
  assert.equal(readFileSync(`${folder}/report (2).txt`, 'utf8'), 'content')
})

test('a file that is dragged in from the desktop arrives with its path', async () => {
  const path = `${process.env.HOME}/a file.pem`
  writeFileSync(path, 'x')
  await window.run(async () => {
    window.drags = []
    for (const kind of ['enter', 'over', 'drop', 'leave'])
      await velith.listen(`window-drag-${kind}`, event => window.drags.push([kind, event.payload]))
  })
  const heard = kind =>
    until(
      () => window.run(() => window.drags),
      drags => drags.some(([name]) => name === kind),
    )

  await dropFile(window, path)
  const drags = await heard('drop')
  assert.equal(drags[0][0], 'enter')
  assert.deepEqual(drags[0][1].paths, [path])
  assert.ok(drags.some(([kind]) => kind === 'over'))
  const { x, y } = place()
  const [kind, { paths, position }] = drags.at(-1)
  assert.deepEqual([kind, paths, position.y], ['drop', [path], 400 - y])
  assert.ok(Math.abs(position.x - (700 - x)) <= 3) // the pointer wiggles until it is noticed
})

test('a link that is dropped on the window opens nowhere, and a text field takes it as text', async () => {
  await window.openVault()
  const link = 'velith-app://localhost/auth/sign-in'
  const search = '[aria-label="Search hosts"]'
  await dropLink(window, link, 'section[aria-label=Hosts]')
  await dropLink(window, link, search)
  assert.equal(await until(() => window.run(search => document.querySelector(search).value, search)), link)
})
