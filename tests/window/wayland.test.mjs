// A desktop that keeps a copy of the clipboard, as most do under Wayland. Its compositor runs in a window.
import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync } from 'node:fs'
import { test } from 'node:test'

import { openWindow, until } from './driver.mjs'
import { pressWhole } from './person.mjs'
import { hasTheFocus } from './windows.mjs'

test('a secret that is forgotten, or whose program has ended, can be pasted nowhere', async t => {
  const size = ['--width=1280', '--height=850']
  const kind = ['--backend=x11-backend.so', '--use-pixman', '--shell=kiosk-shell.so']
  const compositor = spawn('weston', [...kind, '--socket=wayland-1', ...size], { stdio: 'ignore' })
  t.after(() => compositor.kill())
  await until(() => existsSync(`${process.env.XDG_RUNTIME_DIR}/wayland-1`))
  Object.assign(process.env, { WAYLAND_DISPLAY: 'wayland-1', GDK_BACKEND: 'wayland' })
  const start = async () => {
    const window = await openWindow()
    t.after(window.close)
    return window
  }
  // A program gets the clipboard with the keyboard, and may change it only after a key or a press.
  const pasted = window => hasTheFocus(window).then(() => window.call('plugin:clipboard-manager|read_text'))

  const copy = async window => {
    await hasTheFocus(window)
    await pressWhole(window, 'Shift_L')
    await window.call('plugin:clipboard-manager|write_secret', { text: 's3' })
    assert.equal(await pasted(window), 's3')
  }

  const first = await start()
  await first.openVault()
  await copy(first)
  const other = spawn(process.env.PASTE, { stdio: ['pipe', 'pipe', 'inherit'] })
  await once(other.stdout, 'data')
  await first.call('km_logout')
  other.stdin.end()
  assert.equal(String(await once(other.stdout, 'data')), '\n')

  // Back in velith, the desktop drops its copy too.
  await pasted(first)
  await first.kill()
  const second = await start()
  assert.ok(!(await pasted(second)))

  await copy(second)
  await pressWhole(second, 'Shift_L')
  await second.close()
  const third = await start()
  assert.ok(!(await pasted(third)))
})
