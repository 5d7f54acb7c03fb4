import assert from 'node:assert/strict'
import { spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { test } from 'node:test'

import { program, until } from './driver.mjs'

const output = (...command) => spawnSync(command[0], command.slice(1), { encoding: 'utf8' }).stdout.trim()
const windows = () =>
  output('xdotool', 'search', '--onlyvisible', '--name', '^velith$').split('\n').filter(Boolean)
const pageProcess = parent => output('pgrep', '-P', String(parent), 'WebKitWebProces')

test('a page whose process dies is loaded again, but not for ever', async () => {
  const velith = spawn(program, { stdio: ['ignore', 'pipe', 'ignore'] })
  const ended = once(velith, 'exit')
  let log = ''
  velith.stdout.on('data', text => (log += text))
  for (let i = 1; i <= 3; ++i) {
    // A page that has hardly started takes the program with it.
    await until(() => log.split('[Page main] [Platform] Detected').length > i)
    process.kill(Number(pageProcess(velith.pid)), 'SIGKILL')
    await until(() => log.split('has crashed').length > i)
  }
  await until(windows, found => found.length === 2)
  output('xdotool', 'key', 'Return')
  assert.deepEqual(await ended, [1, null])
})

test('a signal ends it in order, and the next start opens where it was', async () => {
  for (const size of [
    [1280, 800],
    [900, 600],
  ]) {
    const velith = spawn(program, { stdio: 'ignore' })
    const ended = once(velith, 'exit')
    const [id] = await until(windows, found => found.length === 1)
    const now = () => output('xdotool', 'getwindowgeometry', id)
    await until(now, text => text.includes(`Geometry: ${size.join('x')}`))
    output('xdotool', 'windowsize', id, '900', '600')
    await until(now, text => text.includes('Geometry: 900x600'))
    velith.kill('SIGTERM')
    assert.deepEqual(await ended, [0, null])
  }
})

test('without a display one line says so', () => {
  const { DISPLAY, ...env } = process.env
  const { status, stderr } = spawnSync(program, { env, encoding: 'utf8' })
  assert.equal(status, 1)
  assert.match(stderr, /^velith needs a desktop.*\n$/)
})
