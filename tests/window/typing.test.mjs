import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { test } from 'node:test'

import { xdotool } from './device.mjs'
import { openWindow, pause, until } from './driver.mjs'
import {
  connect,
  enter,
  focusIsOn,
  makeBusy,
  openShells,
  pointer,
  press,
  screensOf,
  shows,
  storeHost,
} from './person.mjs'
import { startServer } from './server.mjs'
import { pane, tab } from './windows.mjs'

test('every key arrives, and in its order, however fast they come', async t => {
  const server = await startServer()
  const window = await openWindow()
  t.after(server.stop)
  t.after(window.close)
  await window.openVault()
  await openShells(window, server, 'lab')

  // Line by line: without a graphics card, a frame for each key takes minutes.
  enter('stty -echo; echo reading-$((2*2)); tee typed')
  await shows(window, 'reading-4')
  const characters = "abcdefghijklmnopqrstuvwxyz0123456789.,-/;'[]= ABC!"
  const turned = i => characters.slice(i % 50) + characters.slice(0, i % 50)
  const text = Array.from({ length: 100 }, (_, i) => `${turned(i)}\n`).join('')
  execFileSync('xdotool', ['type', '--delay', '0', '--', text])
  press('ctrl+d')
  enter('sha256sum typed')
  // A busy machine takes its time over so many keys: it only has to get on.
  const read = async () => (await pause(200).then(() => screensOf(window)))[0]
  let screen = ''
  while (!/[0-9a-f]{64} {2}typed/.test(screen)) screen = await until(read, now => now !== screen)
  assert.ok(screen.includes(createHash('sha256').update(text).digest('hex')), screen)
})

test('a busy page gets keys and clicks in their order', async t => {
  const server = await startServer()
  const window = await openWindow()
  t.after(server.stop)
  t.after(window.close)
  await window.openVault()
  await openShells(window, server, 'left')
  await storeHost(window, server, 'right')
  await window.reload()
  await window.appears(tab('left'))
  press('alt+1')
  await connect(window, 'right', 'ctrl+shift+d')

  await window.run(() => {
    globalThis.seen = ''
    addEventListener('keydown', ({ key }) => (seen += key), true)
    // With some input methods the page gets the program's own keys twice, the second time late.
    addEventListener('keydown', () => dispatchEvent(new KeyboardEvent('keyup', { key: '\uf8ff' })), true)
    addEventListener('click', () => (seen += '+'), true)
  })

  /** Types, clicks on the place, and types on, all while the page can answer nothing. */
  async function typeAround(place, before, after) {
    await pointer.moveTo(window, place)
    await makeBusy(window)
    const type = text => ['type', '--delay', 5, '--args', 1, text]
    xdotool('mousemove_relative', 2, 2, ...type(before), 'click', 1, ...type(after))
    await shows(window, after)
    assert.equal(await window.run(() => seen), `${before}+${after}`)
    await window.run(() => void (seen = ''))
  }

  await typeAround(pane('left'), 'one', 'two')
  await typeAround(pane('right'), 'three', 'four')
  // The page never sees a press on the window's edge.
  await pointer.moveTo(window, 'html', [0.999, 0.5])
  pointer.click()
  await typeAround(pane('left'), 'five', 'six')
  const typed = (await screensOf(window)).map(screen => /[$#] (\w+)\s*$/.exec(screen)[1])
  assert.deepEqual(typed.sort(), ['onefourfive', 'twothreesix'])

  // As in a list of files, where this key opens the folder above.
  await window.run(() => {
    const open = async () => {
      await new Promise(shows => setTimeout(shows, 300))
      seen += ' opens '
    }
    addEventListener('keydown', ({ key }) => key === 'Backspace' && __VELITH_SHELL__.holdKeys(open()), true)
  })
  await makeBusy(window)
  xdotool('mousemove_relative', 2, 2, 'key', 'BackSpace', 'type', '--delay', 5, 'next')
  await until(() => window.run(() => /opens.*next|next.*opens/.test(seen)))
  assert.equal(await window.run(() => seen), 'Backspace opens next')
})
