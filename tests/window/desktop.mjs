// The desktop around the window: its clipboard and file chooser, and dragging.
import { spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'

import { output, xdotool } from './device.mjs'
import { pause, until } from './driver.mjs'
import { rowAt } from './lists.mjs'
import { pointer, press } from './person.mjs'

/** Puts a text on the clipboard, or in the selection "primary". */
export async function copy(text, selection = 'clipboard') {
  spawnSync('xclip', ['-selection', selection], { input: text, stdio: ['pipe', 'ignore', 'ignore'] })
  // It goes on in the background, and only there takes the selection.
  await until(() => copied(selection) === text.trim())
}

export const copied = (selection = 'clipboard') => output('xclip', '-selection', selection, '-o')

const activeTitle = () => output('xdotool', 'getactivewindow', 'getwindowname')

/** Answers the file chooser with that title. */
export async function chooseFile(title, path) {
  await until(activeTitle, now => now === title)
  // Typed, the path would race with the chooser's own completion.
  await copy(path)
  // It loses keys while it builds its field: the selection tells what has arrived there.
  await until(async () => {
    for (const key of ['ctrl+a', 'ctrl+v', 'ctrl+a']) {
      press(key)
      await pause(200)
    }
    return copied('primary') === path
  })
  // Its list of paths can be open under the field, or about to open, and then takes all keys. Enter closes it for good.
  press('Return')
  // It ignores its button until it has looked at the path. One Enter too many would reach the page. Until the
  // window behind it has the focus, keys reach nobody.
  await until(() => {
    const active = activeTitle()
    if (active === title) press(title.startsWith('Save') ? 'alt+s' : 'alt+o')
    return active !== title && active !== ''
  })
}

/** Drags what is under the pointer to wherever `move` leads, and lets go once that has noticed. */
export async function drag(move, isNoticed) {
  pointer.down()
  try {
    await until(async () => {
      await move()
      xdotool('mousemove_relative', 3, 0)
      return isNoticed()
    })
  } finally {
    pointer.up()
  }
}

/** Drags the row at that place onto a vault, which the sidebar shows only meanwhile. */
export async function dragToVault(window, row, name) {
  const target = `nav [aria-label="${name}"]`
  await pointer.moveTo(window, rowAt(row))
  await drag(
    async () =>
      pointer.moveTo(window, (await window.has(target)) ? target : 'nav [aria-label="Switch team"]'),
    () => window.has(`${target}[data-drop]`),
  )
}

/**
 * Drags a file or a link in from another program, to where `move` leads, and lets go once that has noticed.
 * `isNoticed` gets what the pointer promises: that the drop is "taken" or "refused".
 */
export async function dropFromOutside(dragged, move, isNoticed) {
  const source = spawn(process.env.DRAG_SOURCE, [dragged, '1210', '20'], {
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  const ended = once(source, 'exit')
  await once(source.stdout, 'data')
  let promised
  source.stdout.on('data', lines => (promised = String(lines).trim().split('\n').at(-1)))
  xdotool('mousemove', 1230, 40)
  await drag(move, () => isNoticed(promised))
  await ended
}

export async function dropFile(window, path, move = () => xdotool('mousemove', 700, 400)) {
  await window.run(async () => {
    globalThis.isFileOver = false
    await velith.listen('window-drag-over', () => (globalThis.isFileOver = true))
  })
  await dropFromOutside(path, move, () => window.run(() => globalThis.isFileOver))
}

export async function dropLink(window, address, selector) {
  await window.run(selector => {
    globalThis.isLinkOver = false
    document.querySelector(selector).addEventListener('dragover', () => (globalThis.isLinkOver = true))
  }, selector)
  const move = () => pointer.moveTo(window, selector)
  await dropFromOutside(address, move, () => window.run(() => globalThis.isLinkOver))
}
