// Menus under a hand that moves as it clicks.
import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { after, before, test } from 'node:test'

import { openWindow, pause, until } from './driver.mjs'
import { focusIsOn, openShells, pointer, press } from './person.mjs'
import { startServer } from './server.mjs'
import { pane, tab } from './windows.mjs'

let window, server
before(async () => {
  server = await startServer()
  window = await openWindow()
  await window.openVault()
  await openShells(window, server, 'one', 'two')
})
after(async () => {
  server.stop()
  await window.close()
})

/** The menu has the keyboard, which it keeps once what closed before it has given up its own. */
async function menuIs(first) {
  await until(() =>
    window.run(first => document.activeElement.closest('[role=menu]')?.innerText.startsWith(first), first),
  )
  await window.run(() => new Promise(done => setTimeout(done, 100)))
  assert.equal(await window.run(() => document.querySelectorAll('[role=menu][data-state=open]').length), 1)
}

test('a right click opens its menu also while another is open', async () => {
  for (const [element, place, first] of [
    [pane('two'), [0.3, 0.5], 'Copy'],
    [pane('two'), [0.7, 0.3], 'Copy'],
    [tab('one'), [0.5, 0.5], 'Rename'],
    [tab('two'), [0.5, 0.5], 'Rename'],
    [pane('two'), [0.3, 0.5], 'Copy'],
  ]) {
    await pointer.moveTo(window, element, place)
    pointer.click(3)
    await menuIs(first)
  }
  press('Escape')
  await focusIsOn(window, 'terminal two')
})

test('a click that moves a little chooses nothing, and a press that is held does', async () => {
  const drag = (button, time) => {
    const steps = `mousedown ${button} sleep ${time} mousemove_relative 12 12 sleep 0.05 mouseup ${button}`
    execFileSync('xdotool', steps.split(' '))
  }
  const isBusy = () =>
    addEventListener('mousedown', () => {
      for (const end = performance.now() + 700; performance.now() < end;);
    })
  await pointer.moveTo(window, tab('one'), [0.5, 0.3])
  drag(3, 0.05)
  await menuIs('Rename')
  press('Escape')
  await focusIsOn(window, 'terminal two')

  await pointer.moveTo(window, tab('one'), [0.5, 0.3])
  drag(3, 0.8)
  await focusIsOn(window, 'Name of the tab')
  press('Escape')
  await focusIsOn(window, 'terminal two')

  await window.run(isBusy)
  await pointer.moveTo(window, tab('one'), [0.5, 0.3])
  drag(3, 0.05)
  await menuIs('Rename')
})

test('a pointer that rests takes no choice from the keyboard when the menu scrolls', async () => {
  press('Escape')
  await focusIsOn(window, 'terminal two')
  await window.run(() => {
    const style = document.head.appendChild(document.createElement('style'))
    style.textContent = '[role=menu] { max-height: 120px !important }'
  })
  await pointer.moveTo(window, pane('two'), [0.3, 0.5])
  pointer.click(3)
  await menuIs('Copy')
  await pointer.moveTo(window, '[role=menuitem]')
  for (const key of ['End', 'Up', 'Down']) {
    press(key)
    await pause(300) // the pointer's move comes after the scrolling
  }
  const isLast = () => document.activeElement === [...document.querySelectorAll('[role=menuitem]')].at(-1)
  assert.ok(await window.run(isLast))
})
