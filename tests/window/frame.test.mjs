import assert from 'node:assert/strict'
import { execFileSync, spawnSync } from 'node:child_process'
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { after, before, test } from 'node:test'

import { openWindow, until } from './driver.mjs'

const folder = `${process.env.HOME}/.local/share/com.morbask.velith`
const stored = name => JSON.parse(readFileSync(`${folder}/${name}.local.json`, 'utf8'))
const desktop = (...args) => execFileSync('xdotool', args.map(String), { encoding: 'utf8' }).trim()

let window
before(async () => {
  mkdirSync(folder, { recursive: true })
  writeFileSync(`${folder}/settings.local.json`, '{"theme":"icy-blue"}')
  window = await openWindow()
  await window.openVault()
})
after(() => window.close())

const look = () =>
  window.run(() => [
    [...document.documentElement.classList].sort().join(' '),
    localStorage.getItem('velith-theme'),
  ])
const isOpen = () => window.run(() => document.querySelector('[role=dialog]') !== null)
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

/** Where the element is on the screen. */
async function place(selector) {
  const id = desktop('search', '--onlyvisible', '--name', '^velith$')
  const [, x, y] = /X=(\d+)\nY=(\d+)/.exec(desktop('getwindowgeometry', '--shell', id))
  const box = await window.boxOf(selector)
  return [+x + box.left + box.width / 2, +y + box.top + box.height / 2].map(Math.round)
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
  desktop('key', 'Escape')
  await until(isOpen, open => !open)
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
  desktop('key', 'Escape')
  await until(isOpen, open => !open)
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
  assert.deepEqual(places.slice(0, 2), [
    ['Hosts', '/hosts'],
    ['Vault', '/vault'],
  ])
  const shown = () => window.run(() => [location.pathname, document.querySelector('main').innerText])
  for (const [name, path] of places.toReversed()) {
    const [, before] = await shown()
    await window.click('link', name)
    await until(shown, ([now, text]) => now === path && text !== '' && text !== before)
  }
  await window.click('button', 'Only on this device')
  await window.sees('Nothing is ever sent.')
  desktop('key', 'Escape')
  await until(isOpen, open => !open)
})

test('shortcuts work with real keys, and change', async () => {
  desktop('key', 'ctrl+comma')
  await until(isOpen)
  await openSettings('Keyboard')
  await window.click('button', 'Larger text: Ctrl+Plus')
  desktop('key', 'ctrl+shift+o')
  await until(() => window.run(() => document.querySelector('[role=alert]')?.textContent.includes('Hosts')))
  desktop('key', 'Escape')
  assert.ok(await isOpen())
  await window.click('button', 'Larger text: Ctrl+Plus')
  desktop('key', 'ctrl+shift+l')
  await window.find('button', 'Larger text: Ctrl+Shift+L')
  await until(() => existsSync(`${folder}/shortcuts.local.json`)) // the page shows a change before it is stored
  assert.deepEqual(stored('shortcuts'), { largerText: 'Ctrl+Shift+L' })
  desktop('key', 'Escape')
  await until(isOpen, open => !open)
  desktop('key', 'ctrl+shift+l')
  await until(() => stored('settings').terminal?.fontSize === 14)
})

test('an open dialog leaves the frame of the window alone', async () => {
  await openSettings('Terminal')
  const height = () => window.run(() => innerHeight)
  const usual = await height()
  const maximise = async () => desktop('mousemove', ...(await place('[aria-label=Maximize]')), 'click', 1)
  await maximise()
  await until(height, now => now > usual)
  await maximise()
  await until(height, now => now === usual)
  await window.ask('POST', `${await window.find('spinbutton', 'Size')}/click`, {})
  desktop('key', 'Up')
  await until(() => stored('settings').terminal.fontSize === 15)
  desktop('key', 'Escape')
  await until(isOpen, open => !open)
})

test('empty places of the title bar move the window, and a double press there maximises and restores it', async () => {
  const id = desktop('search', '--onlyvisible', '--name', '^velith$')
  const corner = () => desktop('getwindowgeometry', id)
  const before = corner()
  let step = 40
  desktop('mousemove', ...(await place('[data-tab-strip]')), 'mousedown', 1)
  await until(() => {
    desktop('mousemove_relative', '--', step, 0)
    step = -step
    return corner() !== before
  })
  desktop('mouseup', 1)

  const height = () => window.run(() => innerHeight)
  const usual = await height()
  const pressTwice = async selector =>
    desktop('mousemove', ...(await place(selector)), 'click', '--repeat', 2, 1)
  // In two places: a third press that follows quickly in the same one belongs to the first two.
  await pressTwice('header [aria-label=velith]')
  await until(height, now => now > usual)
  await pressTwice('[data-tab-strip]')
  await until(height, now => now === usual)
})

/** Opens the menu of a text field and gives what can be chosen in it. */
async function openEditMenu(selector) {
  desktop('mousemove', ...(await place(selector)), 'click', 3)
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
  desktop('key', 'Down', 'Return')
  await until(() => window.run(() => document.querySelector('#name').value === ''))
  assert.equal(spawnSync('xclip', ['-selection', 'clipboard', '-o']).stdout.toString(), 'zebra')

  await window.run(() => document.querySelector('#secret').select())
  assert.deepEqual(await openEditMenu('#secret'), ['Paste', 'Select all'])
  desktop('key', 'Down', 'Return')
  await until(() => window.run(() => document.querySelector('#secret').value === 'zebra'))
  assert.equal(await window.run(() => document.activeElement.id), 'secret')
  await window.run(() => document.querySelectorAll('#name, #secret').forEach(field => field.remove()))
})

test('a field keeps what was typed into it while its menu is open', async () => {
  const paste = async (selector, text) => {
    const value = () => window.run(selector => document.querySelector(selector)?.value, selector)
    const typed = await value()
    spawnSync('xclip', ['-selection', 'clipboard'], { input: text, stdio: ['pipe', 'ignore', 'ignore'] })
    assert.deepEqual(await openEditMenu(selector), ['Paste', 'Select all'])
    desktop('key', 'Down', 'Return')
    await until(value, now => now === typed + text)
  }
  await go('/sftp')
  await window.type('Path on this computer', '/us')
  await paste('[aria-label="Path on this computer"]', 'r')

  await window.run(() => document.querySelector('[data-tab-strip] [role=tab]').focus())
  desktop('key', 'F2')
  await window.type('Name of the tab', 'build ')
  await paste('[aria-label="Name of the tab"]', 'server')
  desktop('key', 'Return')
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
  desktop('mousemove', ...(await place('#second')), 'click', 1)
  await until(() => window.run(() => document.activeElement.id === 'second'))
  desktop('type', 'web')
  await until(values, ([first, second]) => first + second === 'web')
  assert.deepEqual(await values(), ['', 'web'])

  spawnSync('xclip', ['-selection', 'clipboard'], { input: '1', stdio: ['pipe', 'ignore', 'ignore'] })
  await openEditMenu('#first')
  desktop('mousemove', ...(await place('#second')), 'click', 3)
  await until(() =>
    window.run(() => document.querySelector('[role=menu]')?.getBoundingClientRect().left > 600),
  )
  desktop('key', 'Down', 'Return')
  await until(values, ([, second]) => second === 'web1')
  await window.run(() => document.querySelectorAll('#first, #second').forEach(field => field.remove()))
})

test('the wheel scrolls at the speed of the settings', async () => {
  const turn = async speed => {
    await window.call('plugin:store|set', {
      store: 'settings.local.json',
      key: 'scrolling',
      value: { speed, smoothing: 'short' },
    })
    await window.run(() => document.querySelector('[role=radiogroup]').parentElement.scrollTo(0, 0))
    await until(async () => {
      desktop('mousemove', ...(await place('[role=radiogroup]')))
      return window.run(
        () => document.querySelector('[role=radiogroup]:hover') && !document.getAnimations().length,
      )
    })
    desktop('click', 5)
    const top = () => window.run(() => document.querySelector('[role=radiogroup]').parentElement.scrollTop)
    let last = -1
    return until(top, now => (now > 0 && now === last) || void (last = now))
  }
  await openSettings('Appearance')
  const slow = await turn('slow')
  assert.ok((await turn('fast')) > slow * 2)
})
