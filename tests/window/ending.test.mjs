import assert from 'node:assert/strict'
import { spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { readFileSync, writeFileSync } from 'node:fs'
import { createInterface } from 'node:readline'
import { test } from 'node:test'

import { data, isRunning, output, windowIds } from './device.mjs'
import { openWindow, pause, program, until } from './driver.mjs'
import { answerQuestion } from './windows.mjs'

const pageProcess = parent => output('pgrep', '-P', String(parent), 'WebKitWebProces')

test('a page whose process dies is loaded again, but not for ever', async () => {
  const velith = spawn(program, { stdio: ['ignore', 'pipe', 'ignore'] })
  const ended = once(velith, 'exit')
  let log = ''
  velith.stdout.on('data', text => (log += text))
  let ends = 0
  const isTold = () => windowIds().length === 2
  // A page that has hardly started takes the program with it.
  const isLoaded = () => log.split('[Page main] [Platform] Detected').length > ends + 1
  // Three ends within ten seconds are too many. On a busy machine a page can take so long that it needs more.
  while ((await until(() => (isTold() ? 'told' : isLoaded() && 'loaded'))) === 'loaded') {
    process.kill(Number(pageProcess(velith.pid)), 'SIGKILL')
    await until(() => log.split('has crashed').length > ends + 1)
    ++ends
  }
  assert.ok(ends >= 3)
  await answerQuestion('Return')
  assert.deepEqual(await ended, [1, null])
})

test('a signal ends it in order, and the next start opens where it was', async () => {
  for (const size of [
    [1280, 800],
    [900, 600],
  ]) {
    const velith = spawn(program, { stdio: 'ignore' })
    const ended = once(velith, 'exit')
    const [id] = await until(windowIds, found => found.length === 1)
    const now = () => output('xdotool', 'getwindowgeometry', id)
    await until(now, text => text.includes(`Geometry: ${size.join('x')}`))
    output('xdotool', 'windowsize', id, '900', '600')
    await until(now, text => text.includes('Geometry: 900x600'))
    velith.kill('SIGTERM')
    assert.deepEqual(await ended, [0, null])
  }
})

test('without a session bus, and with its screen gone, it opens all the same', async () => {
  const place = { x: 5000, y: 3000, width: 900, height: 600, isMaximised: false, isFullscreen: false }
  writeFileSync(`${data}/.window-state.json`, JSON.stringify({ main: place }))
  const env = { ...process.env, DBUS_SESSION_BUS_ADDRESS: 'unix:path=/nowhere' }
  const velith = spawn(program, { env, stdio: ['ignore', 'pipe', 'ignore'] })
  const ended = once(velith, 'exit')
  let log = ''
  velith.stdout.on('data', text => (log += text))
  const [id] = await until(windowIds, found => found.length === 1)
  assert.match(output('xdotool', 'getwindowgeometry', id), /Position: \d{1,3},\d{1,3} .*Geometry: 900x600/s)
  await until(() => log.includes("[Instance] Other starts can't be handed over: "))
  velith.kill('SIGINT')
  assert.deepEqual(await ended, [0, null])
})

test('it goes on when the session bus ends', async () => {
  const bus = spawn('dbus-daemon', ['--session', '--nofork', '--print-address'], {
    stdio: ['ignore', 'pipe', 'ignore'],
  })
  const [address] = await once(createInterface(bus.stdout), 'line')
  const env = { ...process.env, DBUS_SESSION_BUS_ADDRESS: address }
  const velith = spawn(program, { env, stdio: 'ignore' })
  const ended = once(velith, 'exit')
  await until(windowIds, found => found.length === 1)
  bus.kill()
  await once(bus, 'exit')
  await pause(5000) // an orderly end takes half of that
  assert.ok(isRunning(velith.pid))
  velith.kill('SIGTERM')
  assert.deepEqual(await ended, [0, null])
})

test('beside one in another session of the same user it says so, and ends', async () => {
  const first = spawn(program, { stdio: 'ignore' })
  const firstEnded = once(first, 'exit')
  const [window] = await until(windowIds, found => found.length === 1)
  const env = { ...process.env, DBUS_SESSION_BUS_ADDRESS: 'unix:path=/nowhere' }
  const second = spawn(program, { env, stdio: ['ignore', 'ignore', 'pipe'] })
  const secondEnded = once(second, 'exit')
  const [told] = await once(second.stderr, 'data')
  assert.match(String(told), new RegExp(`already open in another session of yours.* process ${first.pid},`))
  const both = await until(windowIds, found => found.length === 2)
  const notice = both.find(id => id !== window)
  output('xdotool', 'windowactivate', '--sync', notice, 'key', 'Return')
  assert.deepEqual(await secondEnded, [1, null])

  const third = spawn(program, { env, stdio: 'ignore' })
  first.kill('SIGTERM') // the next one has only to wait for it
  assert.deepEqual(await firstEnded, [0, null])
  await until(windowIds, found => found.length === 1)
  third.kill('SIGTERM')
  assert.deepEqual(await once(third, 'exit'), [0, null])
})

test('the page can end the program, and start it again without the link that it came by', async t => {
  const tell = async command => {
    const window = await openWindow('velith://auth/callback?error=denied')
    t.after(window.close)
    const [id] = await until(windowIds, found => found.length === 1)
    const pid = output('xdotool', 'getwindowpid', id)
    const page = pageProcess(pid)
    // The driver loses its window meanwhile.
    await window.run(command => void velith.call(command), `plugin:process|${command}`).catch(() => {})
    return { pid, page }
  }
  const ended = await tell('exit')
  await until(() => !isRunning(ended.pid))

  const { pid, page } = await tell('restart')
  await until(() => ![page, ''].includes(output('pgrep', '--newest', '-P', pid, 'WebKitWebProces')))
  await until(windowIds, found => found.length === 1)
  const args = () => readFileSync(`/proc/${pid}/cmdline`, 'utf8').split('\0').slice(1, -1)
  await until(args, found => found.join() === '--automation')
  process.kill(Number(pid))
  await until(() => !isRunning(pid))
})

test('without a display one line says so', () => {
  const { DISPLAY, ...env } = process.env
  const { status, stderr } = spawnSync(program, { env, encoding: 'utf8' })
  assert.equal(status, 1)
  assert.match(stderr, /^velith needs a desktop.*\n$/)
})
