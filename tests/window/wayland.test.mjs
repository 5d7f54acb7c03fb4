// A desktop that keeps a copy of the clipboard, as most do under Wayland. Its compositor runs in a window.
import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { existsSync } from 'node:fs'
import { test } from 'node:test'

import { openWindow, until } from './driver.mjs'
import { press } from './person.mjs'
import { hasTheFocus } from './windows.mjs'

test('the desktop brings no secret back when velith ends', async t => {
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

  const first = await start()
  await first.openVault()
  await hasTheFocus(first)
  press('Shift_L')
  await first.call('plugin:clipboard-manager|write_secret', { text: 's3' })
  assert.equal(await pasted(first), 's3')
  await first.close()
  const second = await start()
  assert.ok(!(await pasted(second)))
})
