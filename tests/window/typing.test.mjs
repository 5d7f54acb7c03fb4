import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { test } from 'node:test'

import { openWindow, pause, until } from './driver.mjs'
import { enter, openShells, press, screensOf, shows } from './person.mjs'
import { startServer } from './server.mjs'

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
