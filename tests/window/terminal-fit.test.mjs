// Where the desktop enlarges its texts, letters rarely fill whole pixels.
// Desktop scaled: GDK_DPI_SCALE=1.25
import { after, before, test } from 'node:test'

import { openWindow, until } from './driver.mjs'
import { changeSetting, enter, openShells } from './person.mjs'
import { startServer } from './server.mjs'

let window, server
before(async () => {
  server = await startServer()
  window = await openWindow()
  await window.openVault()
  await openShells(window, server, 'lab')
})
after(async () => {
  server.stop()
  await window.close()
})

/** How many pixels lie between a line's last letter and the place where the line is cut off. */
const room = () =>
  window.run(() => {
    const row = [...document.querySelectorAll('.xterm-rows > div')].find(row => /^W+$/.test(row.textContent))
    const text = row?.lastElementChild.firstChild
    if (!text) return
    const letter = document.createRange()
    letter.setStart(text, text.length - 1)
    letter.setEnd(text, text.length)
    return row.getBoundingClientRect().right - letter.getBoundingClientRect().right
  })

test('a full line shows to its last letter, which can be wider than its cell', async () => {
  for (const fontSize of [12, 13, 14]) {
    await changeSetting(window, 'terminal', { fontSize })
    await until(
      () => window.run(() => getComputedStyle(document.querySelector('.xterm-rows')).fontSize),
      size => size === `${fontSize}px`,
    )
    enter(`clear; printf '%*s\\n' $(tput cols) '' | tr ' ' W`)
    await until(room, pixels => pixels > 1)
  }
})
