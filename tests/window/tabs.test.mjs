import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { once } from 'node:events'
import { createServer } from 'node:net'
import { after, before, test } from 'node:test'

import { xdotool } from './device.mjs'
import { openWindow, until } from './driver.mjs'
import {
  enter,
  focusIsOn,
  hasPrompt,
  makeBusy,
  openShells,
  pick,
  pointer,
  press,
  shows,
  storeHost,
  stripIs,
  stripOf,
  tabCalled,
  write,
} from './person.mjs'
import { startServer } from './server.mjs'
import { pane, refuse, tab } from './windows.mjs'

let window
let server

before(async () => {
  server = await startServer()
  window = await openWindow()
  await window.openVault()
  await openShells(window, server, 'one', 'two', 'three', 'four')
})
after(async () => {
  server.stop()
  await window.close()
})

/** Takes hold of something and pulls until it hangs on the pointer. */
async function lift(selector) {
  await pointer.moveTo(window, selector, [0.3, 0.5])
  pointer.down()
  await pointer.moveTo(window, selector, [0.5, 0.5])
  await window.appears('.cursor-grabbing')
}

async function drag(from, to, place) {
  await lift(from)
  await pointer.moveTo(window, to, place)
  pointer.up()
}

/** Left, top and width of each pane in parts of the area, as they are drawn. */
const panesAre = wanted =>
  until(
    () =>
      window.run(() =>
        [...document.querySelectorAll('[data-pane-area] > section')].map(
          ({ ariaLabel, style }) =>
            `${ariaLabel} ${[style.left, style.top, style.width].map(part => Math.round(parseFloat(part)))}`,
        ),
      ),
    panes => panes.join('|') === wanted.join('|'),
  )

test('what is typed behind a shortcut or a click goes to what that shows, also in a busy page', async () => {
  async function go(...input) {
    await makeBusy(window)
    xdotool('mousemove_relative', 2, 2, ...input)
  }
  const text = text => ['type', '--delay', 5, text]
  const isSearched = text => until(() => window.run(text => document.activeElement.value === text, text))

  await go('key', 'alt+1', ...text('echo one-$name'))
  await shows(window, 'echo one-$name')
  await go('key', 'ctrl+shift+t', ...text('two'))
  await isSearched('two')
  await go('key', 'ctrl+shift+w', ...text('echo four-$name'))
  await shows(window, 'echo four-$name')
  await go('key', 'ctrl+shift+d', 'Return') // opens a second terminal on the host
  await hasPrompt(window, 'four (1)')
  await go('key', 'ctrl+shift+w', 'Return')
  await shows(window, 'four-four')
  await pointer.moveTo(window, tab('one'))
  await go('click', 1, 'key', 'Return')
  await shows(window, 'one-one')
  await go('key', 'ctrl+shift+o', ...text('fo'))
  await isSearched('fo')
  press('alt+4')
  await focusIsOn(window, 'terminal four')
})

test('a tab is dragged along the strip; dropped elsewhere or given up, it stays', async () => {
  await drag(tab('one'), tab('three'), [0.9, 0.5])
  await stripIs(window, 'two', 'three', 'one', 'four*')
  await drag(tab('four'), tab('two'), [0.1, 0.5])
  await stripIs(window, 'four*', 'two', 'three', 'one')

  await drag(tab('two'), 'nav', [0.5, 0.5])
  await lift(tab('three'))
  await pointer.moveTo(window, pane('four'), [0.9, 0.5])
  await window.appears('[data-placement-preview]')
  press('Escape')
  await window.vanishes('[data-placement-preview]')
  pointer.up()
  await focusIsOn(window, 'terminal four')
  assert.deepEqual(await stripOf(window), ['four*', 'two', 'three', 'one'])
})

test('while a dialog is open the tabs wait for it, and the window still moves and grows', async () => {
  press('ctrl+comma')
  await window.appears('[role=dialog]')
  const strip = await stripOf(window)
  for (const [selector, place, wanted] of [
    [tab('two'), [0.5, 0.5], 'start_dragging'],
    [`${tab('four')} button`, [0.5, 0.5], 'start_dragging'],
    ['[data-tab-strip] [aria-label="New tab"]', [0.5, 0.5], 'start_dragging'],
    ['[data-tab-strip]', [0.98, 0.5], 'start_dragging'],
    ['[aria-label=Maximize]', [0.5, 0.5], 'toggle_maximize'],
  ]) {
    // A window that really moves or grows would take the next press.
    await refuse(window, `plugin:window|${wanted}`)
    const calls = await window.watchCalls()
    await pointer.moveTo(window, selector, place)
    pointer.click()
    const isAnswer = ([command]) => /^session_|start_dragging|toggle_maximize/.test(command)
    const answers = await until(
      async () => (await calls()).filter(isAnswer),
      found => found.length > 0,
    )
    assert.equal(answers[0][0], `plugin:window|${wanted}`, selector)
  }
  assert.ok(await window.has('[role=dialog]'))
  assert.deepEqual(await stripOf(window), strip)
  await refuse(window, null)
  press('Escape')
  await focusIsOn(window, 'terminal four')
})

test('the gap between two tabs moves the window', async () => {
  const calls = await window.watchCalls()
  await pointer.moveTo(window, tab('two'), [1.012, 0.5])
  pointer.click()
  await until(async () => (await calls()).some(([command]) => command === 'plugin:window|start_dragging'))
})

test('a tab docks beside a pane and along an edge, and keeps its shell', async () => {
  await drag(tab('two'), pane('four'), [0.9, 0.5])
  await panesAre(['four 0,0,50', 'two 50,0,50'])
  await focusIsOn(window, 'terminal two')
  enter('echo still-$name')
  await shows(window, 'still-two')
  await drag(tab('three'), '[data-pane-area]', [0.3, 0.99])
  await panesAre(['four 0,0,50', 'two 50,0,50', 'three 0,50,100'])
  await stripIs(window, 'three, 3 panes*', 'one')
})

test('panes swap with each other and with a tab, and a header on the strip becomes a tab', async () => {
  await drag(`${pane('four')} header`, pane('three'), [0.5, 0.5])
  await panesAre(['three 0,0,50', 'two 50,0,50', 'four 0,50,100'])
  await focusIsOn(window, 'terminal four')
  await drag(tab('one'), pane('two'), [0.5, 0.5])
  await panesAre(['three 0,0,50', 'one 50,0,50', 'four 0,50,100'])
  await stripIs(window, 'one, 3 panes*', 'two')
  assert.match(await window.run(tab => document.querySelector(tab).innerText, tab('one')), /^one\s+3\s*$/)
  await drag(`${pane('three')} header`, '[role=tab][aria-selected=true]', [0.1, 0.5])
  await stripIs(window, 'three*', 'one, 2 panes', 'two')
  await focusIsOn(window, 'terminal three')
})

test('the active tab can dock too: its neighbour shows when it leaves the strip', async () => {
  await lift(tab('three'))
  await pointer.moveTo(window, '[data-pane-area]')
  await pointer.moveTo(window, pane('four'), [0.1, 0.5])
  pointer.up()
  await panesAre(['one 0,0,100', 'three 0,50,50', 'four 50,50,50'])
})

test('a divider is dragged, and the keyboard stays in the terminal', async () => {
  await focusIsOn(window, 'terminal three')
  await pointer.moveTo(window, '[role=separator][aria-orientation=vertical]')
  pointer.down()
  await pointer.moveTo(window, '[data-pane-area]', [0.3, 0.8])
  pointer.up()
  await until(async () => {
    const { tabs } = await window.call('session_get_state')
    return Object.values(tabs).some(({ panes }) => panes?.root.second.ratio.toFixed(1) === '0.3')
  })
  await panesAre(['one 0,0,100', 'three 0,50,30', 'four 30,50,70'])
  await focusIsOn(window, 'terminal three')
})

test('a tab gets a name; without one it is called after its focused pane again', async () => {
  const rename = async (start, type) => {
    await pointer.moveTo(window, '[role=tab][aria-selected=true]', [0.3, 0.5])
    await start()
    await focusIsOn(window, 'Name of the tab')
    type()
    await focusIsOn(window, 'terminal three')
  }
  const byMenu = () => {
    pointer.click(3)
    return window.click('menuitem', 'Rename F2')
  }
  await rename(
    () => pointer.click(1, 2),
    () => enter(' Shop '),
  )
  await stripIs(window, 'Shop, 3 panes*', 'two')
  await rename(byMenu, () => press('x', 'Escape'))
  assert.deepEqual(await stripOf(window), ['Shop, 3 panes*', 'two'])
  await rename(byMenu, () => press('BackSpace', 'Return'))
  await stripIs(window, 'three, 3 panes*', 'two')
})

test('a press on a button of another pane leaves the keyboard where it is', async () => {
  await pick(window, 'one')
  await hasPrompt(window, 'one (1)')
  for (const name of ['two', 'four']) {
    await pick(window, name, 'ctrl+shift+d')
    await hasPrompt(window, `${name} (1)`)
  }
  press('ctrl+shift+Left', 'ctrl+shift+Left')
  await focusIsOn(window, 'terminal one (1)')
  const pressIn = async (title, button) => {
    await pointer.moveTo(window, `${pane(title)} ${button}`)
    pointer.click()
  }
  press('ctrl+shift+b')
  await window.sees('What you type goes to all panes')
  await pressIn('four (1)', '[role=status] button')
  await window.sees('This terminal gets only its own typing')
  enter('echo typed-$((2*2))')
  await shows(window, 'typed-4')
  await focusIsOn(window, 'terminal one (1)')
  await pressIn('four (1)', '[aria-label="Close pane"]')
  await stripIs(window, 'three, 3 panes', 'two', 'one (1), 2 panes*')
  await focusIsOn(window, 'terminal one (1)')
  await window.click('button', 'Close one (1)')
  await stripIs(window, 'three, 3 panes', 'two*')
  press('alt+1')
  await stripIs(window, 'three, 3 panes*', 'two')
})

test('closing the active tab shows the one to its right, at the end the one to its left', async () => {
  for (const count of [3, 4, 5]) {
    press('ctrl+shift+t')
    await until(async () => (await stripOf(window))[count - 1] === 'New tab*')
  }
  press('alt+4')
  await stripIs(window, 'three, 3 panes', 'two', 'New tab', 'New tab*', 'New tab')
  press('ctrl+shift+w')
  await stripIs(window, 'three, 3 panes', 'two', 'New tab', 'New tab*')
  await pointer.moveTo(window, '[role=tab][aria-selected=true]')
  pointer.click(2)
  await stripIs(window, 'three, 3 panes', 'two', 'New tab*')
})

test('a new tab becomes a page, and closing the other tabs ends their sessions', async () => {
  await window.click('button', 'Vault in this tab')
  await window.sees('Key of one')
  await stripIs(window, 'three, 3 panes', 'two', 'Vault*')
  const closedBefore = server.goodbyes()
  await pointer.moveTo(window, '[role=tab][aria-selected=true]')
  pointer.click(3)
  await window.click('menuitem', 'Close other tabs')
  await stripIs(window, 'Vault*')
  await until(() => server.goodbyes() === closedBefore + 4)
  assert.equal(await tabCalled(window, 'one'), undefined)
})

test('the open tab stays in sight when the window gets narrower', async () => {
  const tabs = 20
  for (let i = 1; i < tabs; ++i) press('ctrl+shift+t')
  await until(async () => (await stripOf(window)).length === tabs)
  execFileSync('xdotool', ['getactivewindow', 'windowsize', '800', '500'])
  await until(() =>
    window.run(() => {
      const [strip, tab] = ['[role=tablist]', '[role=tab][aria-selected=true]'].map(selector =>
        document.querySelector(selector).getBoundingClientRect(),
      )
      return innerWidth === 800 && tab.left >= strip.left && tab.right <= strip.right
    }),
  )
})

test('with more tabs than fit each keeps its title, and a list finds any of them', async () => {
  const titles = () =>
    window.run(() =>
      [...document.querySelectorAll('[role=tab] .truncate')].map(
        title => title.scrollWidth <= title.clientWidth,
      ),
    )
  assert.ok((await titles()).every(isReadable => isReadable))
  const isInSight = name =>
    until(() =>
      window.run(name => {
        const tab = document.querySelector('[role=tab][aria-selected=true]')
        const [strip, box] = [tab.closest('[role=tablist]'), tab].map(part => part.getBoundingClientRect())
        return tab.ariaLabel.startsWith(name) && box.left >= strip.left && box.right <= strip.right
      }, name),
    )
  const { windows } = await window.call('session_get_state')
  const tabId = windows.main.tabIds[0]
  await window.call('session_update_tab', { tabId, updates: { title: 'needle' } })
  press('ctrl+shift+a')
  await focusIsOn(window, 'Find a tab')
  write('nee')
  await until(() =>
    window.run(() => document.querySelectorAll('[aria-label=Tabs] [role=option]').length === 1),
  )
  press('Return')
  await isInSight('needle')

  await window.click('button', 'All tabs')
  await focusIsOn(window, 'Find a tab')
  const third = '[aria-label=Tabs] [role=option]:nth-child(3)'
  const title = await window.run(third => document.querySelector(third).innerText.trim(), third)
  await pointer.moveTo(window, third)
  pointer.click()
  await isInSight(title)
})

test('a spinner turns within its box, or the pane around it would be painted anew with each step', async () => {
  const silent = createServer(() => {}).listen(0, '127.0.0.1')
  await once(silent, 'listening')
  await storeHost(window, server, 'silent', { port: silent.address().port })
  await window.reload()
  await pick(window, 'silent')
  await window.sees('Connecting to')
  const room = await window.run(() => {
    const box = document.body.appendChild(document.createElement('div'))
    box.style.cssText = 'width: 16px; height: 16px; overflow: auto'
    box.append(document.querySelector('[aria-label=Route] li').firstElementChild.cloneNode(true))
    const turning = box.querySelector('svg')
    turning.style.cssText = 'animation: none; rotate: 45deg'
    const { scrollWidth } = box
    box.remove()
    return scrollWidth
  })
  assert.equal(room, 16)
  await window.click('button', 'Cancel')
  silent.close()
})
