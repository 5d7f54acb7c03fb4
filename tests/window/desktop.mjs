// The real keyboard and pointer, and the desktop's own windows.
import { execFileSync, spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'

import { until } from './driver.mjs'

const xdotool = (...args) => execFileSync('xdotool', args.map(String), { encoding: 'utf8' }).trim()

export const press = (...keys) => xdotool('key', ...keys)
export const write = text => xdotool('type', text)

const activeTitle = () =>
  spawnSync('xdotool', ['getactivewindow', 'getwindowname'], { encoding: 'utf8' }).stdout.trim()

/** Answers the file chooser with that title. */
export async function chooseFile(title, path) {
  await until(activeTitle, now => now === title)
  // A path in the clipboard arrives at once; typed, it would race with the chooser's own completion.
  spawnSync('xclip', ['-selection', 'clipboard'], { input: path, stdio: ['pipe', 'ignore', 'ignore'] })
  await until(
    () => spawnSync('xclip', ['-selection', 'clipboard', '-o'], { encoding: 'utf8' }).stdout === path,
  )
  press('ctrl+l', 'ctrl+a', 'ctrl+v')
  // Only the chooser hears these keys: it ignores Enter until it has looked at the path.
  await until(() => {
    if (activeTitle() !== title) return true
    press('alt+o', 'alt+s')
  })
}

/** Where the middle of an element is on the screen. */
export async function placeOf(window, element) {
  const id = xdotool('search', '--onlyvisible', '--name', '^velith$')
  const [, left, top] = /X=(\d+)\nY=(\d+)/.exec(xdotool('getwindowgeometry', '--shell', id))
  const { x, y, width, height } = await window.ask('GET', `${element}/rect`)
  return [+left + x + width / 2, +top + y + height / 2].map(Math.round)
}

/** Drags from one place to another, and lets go once that has noticed. */
export async function drag(from, [x, y], isNoticed) {
  xdotool('mousemove', ...from, 'mousedown', 1)
  try {
    let step = 0
    await until(() => {
      xdotool('mousemove', x + (step++ % 8), y)
      return isNoticed()
    })
  } finally {
    xdotool('mouseup', 1)
  }
}

/** Drags a file in from another program. */
export async function dropFile(window, path) {
  await window.run(async () => {
    globalThis.isFileOver = false
    await velith.listen('window-drag-over', () => (globalThis.isFileOver = true))
  })
  const source = spawn(process.env.DRAG_SOURCE, [path, '1210', '20'], {
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  const ended = once(source, 'exit')
  await once(source.stdout, 'data')
  await drag([1230, 40], [700, 400], () => window.run(() => globalThis.isFileOver))
  await ended
}
