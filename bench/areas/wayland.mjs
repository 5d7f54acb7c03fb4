// Typing until the screen shows what it did, under Wayland and under X11. The compositor runs in a window of the X
// desktop; without a graphics card it finds what a virtual machine does.
import { spawn } from 'node:child_process'
import { existsSync } from 'node:fs'

import { measure, printRatio } from '../compare.mjs'
import { openWindow, pause, until } from '../page.mjs'

const { connect, enter, storeHost } = await import('../../tests/window/person.mjs')
const { startServer } = await import('../../tests/window/server.mjs')

const server = await startServer()

async function timeKeys(window) {
  await connect(window, 'one')
  enter(String.raw`fill() { printf '\e[48;2;%d;0;80m\e[J' $1; }; clear`)
  const times = []
  for (let red = 50; red < 100; red += 10) {
    await pause(3000)
    const type = `xdotool type --delay 33 'fill ${red} ${'x'.repeat(50)}'; xdotool key Return`
    const colour = `${red.toString(16)}0050`
    times.push(...measure('bench/until_colour', '640', '700', colour, 'sh', '-c', type))
  }
  await window.close()
  return times
}

const first = await openWindow()
await first.openVault()
await storeHost(first, server, 'one')
await first.reload()
const x11 = await timeKeys(first)

const size = ['--width=1800', '--height=1100']
const compositor = spawn(
  'weston',
  ['--backend=x11-backend.so', '--use-pixman', '--shell=kiosk-shell.so', '--socket=wayland-1', ...size],
  { stdio: 'ignore' },
)
await until(() => existsSync(`${process.env.XDG_RUNTIME_DIR}/wayland-1`))
Object.assign(process.env, { WAYLAND_DISPLAY: 'wayland-1', GDK_BACKEND: 'wayland' })
const second = await openWindow()
await second.canBeUsed()
printRatio('a typed line until it shows, Wayland : X11', 'ms', 1.5, await timeKeys(second), x11)
compositor.kill()
server.stop()
