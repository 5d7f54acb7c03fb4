// The shell's own commands, as far as no screen shows what they do.
import assert from 'node:assert/strict'
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { after, before, test } from 'node:test'

import { chooseFile } from './desktop.mjs'
import { data, output, windowIds } from './device.mjs'
import { openWindow, pause, until } from './driver.mjs'

const home = process.env.HOME

let window
let id
const call = (command, args) => window.call(`plugin:${command}`, args)

before(async () => {
  // A program for links and folders that writes down what it was given. velith sets that variable for its pages, and
  // raises that limit for itself.
  mkdirSync(`${home}/.local/share/applications`, { recursive: true })
  mkdirSync(`${home}/.config`, { recursive: true })
  writeFileSync(`${home}/note`, `#!/bin/sh\necho "$1$LP_NUM_THREADS $(ulimit -S -n)" >>${home}/opened`, {
    mode: 0o700,
  })
  writeFileSync(`${home}/opened`, '')
  writeFileSync(
    `${home}/.local/share/applications/note.desktop`,
    `[Desktop Entry]\nType=Application\nName=note\nExec=${home}/note %u\n`,
  )
  writeFileSync(
    `${home}/.config/mimeapps.list`,
    // GLib opens a web address with the program for https, and with gvfs with that for http.
    '[Default Applications]\nx-scheme-handler/https=note.desktop\nx-scheme-handler/http=note.desktop\ninode/directory=note.desktop\n',
  )
  window = await openWindow()
  ;[id] = await until(windowIds, found => found.length === 1)
  await window.canBeUsed()
})
after(() => window.close())

test('a window that is left alone says nothing and hears nothing', async () => {
  await window.appears('main input')
  const calls = await window.watchCalls()
  // Whatever a script brings, the page parses.
  await window.run(() => {
    globalThis.parsed = 0
    const parse = JSON.parse
    JSON.parse = (...args) => (
      new Error().stack.includes('user-script') && ++globalThis.parsed,
      parse(...args)
    )
  })
  await pause(10_000)
  assert.deepEqual(await calls(), [])
  assert.equal(await window.run(() => parsed), 0)
  await call('window|scale_factor')
  assert.equal(await window.run(() => parsed), 1)
})

test('the window has its icon, tells its place, and is never smaller than it may be', async () => {
  assert.match(output('xprop', '-id', id, '-notype', '32c', '_NET_WM_ICON'), /^_NET_WM_ICON = 64, 64, /)
  assert.equal(await call('window|scale_factor'), 1)
  assert.equal(await call('window|outer_size', { label: 'gone' }), 'there is no window gone')
  const becomes = (command, wanted) =>
    until(
      () => call(`window|${command}`),
      now => Object.keys(wanted).every(key => now[key] === wanted[key]),
    )
  output('xdotool', 'windowsize', id, '300', '200', 'windowmove', id, '40', '30')
  await becomes('outer_size', { width: 640, height: 500 })
  await becomes('outer_position', { x: 40, y: 30 })

  await call('window-state|save_window_state')
  assert.ok(existsSync(`${data}/${await call('window-state|filename')}`))
  await call('window|toggle_maximize')
  await becomes('outer_size', { width: 1280, height: 900 })
  await call('window|toggle_maximize')
  await becomes('outer_size', { width: 640, height: 500 })
  output('xdotool', 'windowsize', id, '1000', '700')
  await becomes('outer_size', { width: 1000, height: 700 })
  // Until it has laid out its window, GTK takes a wish for the size before for one that is granted.
  await until(() => window.run(() => innerWidth === 1000))
  await call('window-state|restore_state')
  await becomes('outer_size', { width: 640, height: 500 })

  await call('window|minimize')
  await until(windowIds, found => found.length === 0)
  output('xdotool', 'windowactivate', id)
  await until(windowIds, found => found.length === 1)
})

test('a page that listens decides whether its window closes', async () => {
  await window.run(async () => {
    const { promise, resolve } = Promise.withResolvers()
    const release = await velith.listen('window-close-requested', resolve)
    await velith.call('plugin:window|close')
    await promise
    await release()
  })
  assert.deepEqual(windowIds(), [id])
})

test('dialogs answer with the button or the paths that were chosen', async () => {
  const answer = async (command, args, act) => {
    await window.run(
      (command, args) => void (globalThis.answer = velith.call(`plugin:dialog|${command}`, args)),
      command,
      args,
    )
    await act()
    return window.run(() => globalThis.answer)
  }
  const press = key => async () => {
    await until(() => ![id, ''].includes(output('xdotool', 'getactivewindow')))
    output('xdotool', 'key', key)
    await until(() => output('xdotool', 'getactivewindow') === id)
  }
  const question = { message: 'Sure?', buttons: { OkCancelCustom: ['Do it', 'Leave it'] } }
  assert.equal(await answer('message', question, press('Return')), 'Do it')
  assert.equal(await answer('message', question, press('Escape')), 'Leave it')
  assert.equal(await answer('save', { options: { title: 'Save one' } }, press('Escape')), null)
  const many = { options: { title: 'Open many', multiple: true } }
  assert.deepEqual(await answer('open', many, () => chooseFile('Open many', `${home}/note`)), [
    `${home}/note`,
  ])
})

test('links and folders go to the programs of the desktop', async () => {
  const opens = text => until(() => readFileSync(`${home}/opened`, 'utf8').endsWith(`${text} 1024\n`))
  assert.equal(await call('opener|open_url', { url: 'https://example.com/a?b' }), null)
  await opens('https://example.com/a?b')
  assert.equal(await call('opener|reveal_item_in_dir', { path: `${home}/note` }), null)
  await opens(home)
})

test('the small ones answer', async () => {
  const store = 'file-associations.json'
  const request = await call('http|fetch', { method: 'GET', url: 'data:,hi', headers: [] })
  for (const [command, args, answer] of [
    ['store|set', { store, key: 'a', value: 1 }, null],
    ['store|save', { store }, null],
    ['store|reload', { store }, null],
    ['store|keys', { store }, ['a']],
    ['store|values', { store }, [1]],
    ['store|reset', { store }, null],
    ['store|length', { store }, 0],
    ['store|clear', { store: '../x' }, 'the store ../x is not open'],
    ['notification|is_permission_granted', {}, true],
    ['deep-link|get_current', {}, null],
    [
      'http|fetch_send',
      { request },
      { status: 200, url: 'data:,hi', headers: [['Content-Type', 'text/plain;charset=US-ASCII']] },
    ],
    ['http|fetch_read_body', { request }, 'aGk='],
    ['http|fetch_cancel_body', { request }, null],
    ['http|fetch_cancel', { request }, null],
    ['http|fetch_read_body', { request }, `there is no request ${request}`],
  ])
    assert.deepEqual(await call(command, args), answer, command)
})

test("a page that isn't the program's own can neither call nor listen", async () => {
  await window.run(async () => void (await velith.listen('window-resized', () => {})))
  await window.ask('POST', '/url', { url: 'about:blank' })
  await window.run(() => {
    globalThis.heard = []
    globalThis.__VELITH_RECEIVE__ = (...items) => heard.push(items)
  })
  for (const width of [910, 920]) {
    output('xdotool', 'windowsize', id, width, 600)
    await until(() => window.run(width => innerWidth === width, width))
  }
  assert.deepEqual(await window.run(() => [location.href, typeof __VELITH_SHELL__, heard]), [
    'about:blank',
    'undefined',
    [],
  ])
})
