import assert from 'node:assert/strict'
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { after, before, test } from 'node:test'

import { copied, copy } from './desktop.mjs'
import { data, windowIds, xdotool } from './device.mjs'
import { openWindow, pause, until } from './driver.mjs'
import { dialogIsGone, valueOf } from './lists.mjs'
import { changeSetting, focusIsIn, pointer, press, write } from './person.mjs'

const stored = name => JSON.parse(readFileSync(`${data}/${name}.local.json`, 'utf8'))

let window
before(async () => {
  mkdirSync(data, { recursive: true })
  writeFileSync(`${data}/settings.local.json`, '{"theme":"icy-blue"}')
  window = await openWindow()
  await window.openVault()
})
after(() => window.close())

const look = () =>
  window.run(() => [
    [...document.documentElement.classList].sort().join(' '),
    localStorage.getItem('velith-theme'),
  ])
const isOpen = () => window.has('[role=dialog]')
const openSettings = async section => {
  if (!(await isOpen())) await window.click('button', 'Settings')
  await window.click('tab', section)
}

/** Goes there as a link inside the page does. */
const go = path =>
  window.run(path => {
    history.pushState({}, '', path)
    dispatchEvent(new PopStateEvent('popstate'))
  }, path)

async function clickOn(selector, button, times) {
  await pointer.moveTo(window, selector)
  pointer.click(button, times)
}

test('a retired theme is read as the one that replaced it, and another is there without a reload', async () => {
  assert.deepEqual(await until(look, ([classes]) => classes.includes('nord')), ['dark nord', 'nord'])
  await window.run(() => void (window.isSamePage = true))
  await openSettings('Appearance')
  await window.click('radio', 'Catppuccin Latte')
  const latte = ['catppuccin-latte light', 'catppuccin-latte']
  assert.deepEqual(await until(look, ([, theme]) => theme === latte[1]), latte)
  await until(() => stored('settings').theme === latte[1])
  assert.equal(await window.run(() => window.isSamePage), true)
})

test('an address of the settings opens them over the hosts, and the active tab stays', async () => {
  press('Escape')
  await dialogIsGone(window)
  const config = { title: 'a', tabType: 'ssh', status: 'connecting', metadata: {} }
  const { id } = await window.call('session_create_tab', { windowId: null, config })
  await go('/settings/general')
  await until(isOpen)
  const selected = () => document.querySelector('[role=dialog] [role=tab][aria-selected=true]').textContent
  assert.equal(await window.run(selected), 'Behavior')
  assert.equal(await window.run(() => location.pathname), '/hosts')
  const activeTab = async () => (await window.call('session_get_state')).windows.main.activeTabId
  assert.equal(await activeTab(), id)
  await go('/hosts')
  await until(activeTab, active => active === null)
})

test('every section has something to say, and teams are nowhere', async () => {
  const sections = await window.run(() =>
    [...document.querySelectorAll('[role=dialog] [role=tab]')].map(tab => tab.textContent),
  )
  assert.deepEqual(sections.slice(0, 2), ['Account', 'Security'])
  assert.deepEqual(sections.slice(2), [
    'Appearance',
    'Behavior',
    'Terminal',
    'Keyboard',
    'SSH',
    'AI agents',
    'Files',
    'Backup & import',
    'Version',
    'Privacy',
  ])
  for (const section of sections) {
    await window.click('tab', section)
    const text = await until(
      () => window.run(() => document.querySelector('[role=tabpanel]').innerText),
      text => text.trim().length > section.length, // the scripts of some come only now
    )
    assert.doesNotMatch(text, /team/i)
  }
  press('Escape')
  await dialogIsGone(window)
  await go('/teams')
  await window.sees('Teams need a cloud account')
  await go('/hosts')
  await window.sees('No hosts yet')
  await window.canBeUsed()
})

test('every place of the sidebar leads to its page, and the mark of this device to its account', async () => {
  const places = await window.run(() =>
    [...document.querySelectorAll('nav[aria-label=Areas] a')].map(link => [link.ariaLabel, link.pathname]),
  )
  assert.deepEqual(places, [
    ['Hosts', '/hosts'],
    ['Fingerprints', '/fingerprints'],
    ['Vault', '/vault'],
    ['SFTP', '/sftp'],
  ])
  const shown = () => window.run(() => [location.pathname, document.querySelector('main').innerText])
  for (const [name, path] of places.toReversed()) {
    const [, before] = await shown()
    await window.click('link', name)
    await until(shown, ([now, text]) => now === path && text !== '' && text !== before)
  }
  await window.click('button', 'Only on this device')
  await window.sees('Nothing is ever sent.')
  press('Escape')
  await dialogIsGone(window)
})

test('shortcuts work with real keys, and change', async () => {
  press('ctrl+comma')
  await until(isOpen)
  await openSettings('Keyboard')
  await window.click('button', 'Larger text: Ctrl+Plus')
  press('ctrl+shift+o')
  await until(() => window.run(() => document.querySelector('[role=alert]')?.textContent.includes('Hosts')))
  press('Escape')
  assert.ok(await isOpen())
  await window.click('button', 'Larger text: Ctrl+Plus')
  press('ctrl+shift+l')
  await window.find('button', 'Larger text: Ctrl+Shift+L')
  await until(() => existsSync(`${data}/shortcuts.local.json`)) // the page shows a change before it is stored
  assert.deepEqual(stored('shortcuts'), { largerText: 'Ctrl+Shift+L' })
  press('Escape')
  await dialogIsGone(window)
  press('ctrl+shift+l')
  await until(() => stored('settings').terminal?.fontSize === 14)
})

test('an open dialog leaves the frame of the window alone', async () => {
  await openSettings('Terminal')
  const height = () => window.run(() => innerHeight)
  const usual = await height()
  const maximise = () => clickOn('[aria-label=Maximize]')
  await maximise()
  await until(height, now => now > usual)
  await maximise()
  await until(height, now => now === usual)
  await window.ask('POST', `${await window.find('spinbutton', 'Size')}/click`, {})
  press('Up')
  await until(() => stored('settings').terminal.fontSize === 15)
  press('Escape')
  await dialogIsGone(window)
})

test('a click on a button of the window leaves the keyboard where it was', async () => {
  const height = () => window.run(() => innerHeight)
  const usual = await height()
  await clickOn('[aria-label="Search hosts"]')
  await clickOn('[aria-label=Maximize]')
  write('ab')
  await until(
    () => valueOf(window, 'Search hosts'),
    text => text === 'ab',
  )
  press('Escape')
  await until(height, now => now > usual)
  await clickOn('[aria-label=Maximize]')
  await until(height, now => now === usual)
})

test('empty places of the title bar move the window, and a double press there maximises and restores it', async () => {
  const [id] = windowIds()
  const corner = () => xdotool('getwindowgeometry', id)
  const before = corner()
  let step = 40
  await pointer.moveTo(window, '[data-tab-strip]')
  pointer.down()
  await until(() => {
    xdotool('mousemove_relative', '--', step, 0)
    step = -step
    return corner() !== before
  })
  pointer.up()

  const height = () => window.run(() => innerHeight)
  const usual = await height()
  // In two places: a third press that follows quickly in the same one belongs to the first two.
  await clickOn('header [aria-label=velith]', 1, 2)
  await until(height, now => now > usual)
  await clickOn('[data-tab-strip]', 1, 2)
  await until(height, now => now === usual)
})

/** Opens the menu of a text field and gives what can be chosen in it. */
async function openEditMenu(selector) {
  await clickOn(selector, 3)
  await focusIsIn(window, '[role=menu]')
  return until(
    () =>
      window.run(() =>
        [...document.querySelectorAll('[role=menuitem]:not([data-disabled]) span')].map(
          item => item.textContent,
        ),
      ),
    items => items.length > 0,
  )
}

test('a text field has a menu that cuts and pastes; a password can only be replaced', async () => {
  await window.run(() => {
    const style = 'position: fixed; top: 200px; z-index: 99'
    document.body.insertAdjacentHTML(
      'beforeend',
      `<input id="name" style="${style}; left: 300px" value="zebra"><input id="secret" style="${style}; left: 600px" type="password" value="quagga">`,
    )
    document.querySelector('#name').select()
  })
  assert.deepEqual(await openEditMenu('#name'), ['Cut', 'Copy', 'Paste', 'Select all'])
  press('Down', 'Return')
  await until(() => window.run(() => document.querySelector('#name').value === ''))
  assert.equal(copied(), 'zebra')

  await window.run(() => document.querySelector('#secret').select())
  assert.deepEqual(await openEditMenu('#secret'), ['Paste', 'Select all'])
  press('Down', 'Return')
  await until(() => window.run(() => document.querySelector('#secret').value === 'zebra'))
  assert.equal(await window.run(() => document.activeElement.id), 'secret')
  await window.run(() => document.querySelectorAll('#name, #secret').forEach(field => field.remove()))
})

test('a field keeps what was typed into it while its menu is open', async () => {
  const paste = async (selector, text) => {
    const value = () => window.run(selector => document.querySelector(selector)?.value, selector)
    const typed = await value()
    await copy(text)
    assert.deepEqual(await openEditMenu(selector), ['Paste', 'Select all'])
    press('Down', 'Return')
    await until(value, now => now === typed + text)
  }
  await go('/sftp')
  await window.type('Path on this computer', '/us')
  await paste('[aria-label="Path on this computer"]', 'r')

  await window.run(() => document.querySelector('[data-tab-strip] [role=tab]').focus())
  press('F2')
  await window.type('Name of the tab', 'build ')
  await paste('[aria-label="Name of the tab"]', 'server')
  press('Return')
  const titles = async () =>
    Object.values((await window.call('session_get_state')).tabs).map(tab => tab.title)
  await until(titles, ([title]) => title === 'build server')
})

test('a click beside an open menu counts for what it falls on', async () => {
  await window.run(() => {
    const style = 'position: fixed; top: 200px; z-index: 99'
    document.body.insertAdjacentHTML(
      'beforeend',
      `<input id="first" style="${style}; left: 300px"><input id="second" style="${style}; left: 600px">`,
    )
  })
  const values = () => window.run(() => ['first', 'second'].map(id => document.getElementById(id).value))
  await openEditMenu('#first')
  await clickOn('#second')
  await until(() => window.run(() => document.activeElement.id === 'second'))
  write('web')
  await until(values, ([first, second]) => first + second === 'web')
  assert.deepEqual(await values(), ['', 'web'])

  await copy('1')
  await openEditMenu('#first')
  await clickOn('#second', 3)
  await until(() =>
    window.run(() => document.querySelector('[role=menu]')?.getBoundingClientRect().left > 600),
  )
  press('Down', 'Return')
  await until(values, ([, second]) => second === 'web1')
  await window.run(() => document.querySelectorAll('#first, #second').forEach(field => field.remove()))
})

test('the wheel scrolls at the speed of the settings', async () => {
  const turn = async speed => {
    await changeSetting(window, 'scrolling', { speed, smoothing: 'short' })
    await window.run(() => document.querySelector('[role=radiogroup]').parentElement.scrollTo(0, 0))
    await until(async () => {
      await pointer.moveTo(window, '[role=radiogroup]')
      return window.run(
        () => document.querySelector('[role=radiogroup]:hover') && !document.getAnimations().length,
      )
    })
    pointer.click(5)
    // A busy machine can take its time from one frame to the next.
    const top = async () => (
      await pause(200),
      window.run(() => document.querySelector('[role=radiogroup]').parentElement.scrollTop)
    )
    let last = -1
    return until(top, now => (now > 0 && now === last) || void (last = now))
  }
  await openSettings('Appearance')
  const slow = await turn('slow')
  assert.ok((await turn('fast')) > slow * 2)
})
