import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'

import { connectAgent, letAgentsIn, shareHost } from './agent-client.mjs'
import { openWindow, until } from './driver.mjs'
import { dialogIsGone } from './lists.mjs'
import { enter, focusIsOn, focusOf, hasPrompt, press, shows, step, stripIs, write } from './person.mjs'
import { startServer } from './server.mjs'

// No step here uses the pointer, or moves the focus from outside.

let window
let server

before(async () => {
  server = await startServer()
  window = await openWindow()
  await window.canBeUsed()
})
after(async () => {
  server.stop()
  await window.close()
})

/** Presses the key until that has the focus. */
async function walkTo(name, key = 'Tab') {
  const way = [await until(() => focusOf(window))]
  while (way.at(-1) !== name) {
    assert.ok(way.length < 30, `no way to ${name}: ${way.join(', ')}`)
    await step(window, key)
    way.push(await focusOf(window))
  }
}

async function fill(name, text) {
  await walkTo(name)
  write(text)
  await until(() => window.run(text => document.activeElement.value === text, text))
}

test('a vault is made', async () => {
  await window.sees('Create local account')
  await fill('Name (optional)', 'Laptop')
  await fill('Password', '12345678')
  await fill('Confirm password', '12345678')
  press('Return')
  await window.sees('Your recovery key')
  await walkTo('I have saved my recovery key.')
  press('space')
  await until(() => window.run(() => document.activeElement.ariaChecked === 'true'))
  await walkTo('Continue')
  press('Return')
  await window.sees('Ask for the password')
  await walkTo('Ask for the password')
  press('Return')
  await window.sees('No hosts yet')
})

test('a host is added and connected', async () => {
  await walkTo('New host')
  press('Return')
  await window.find('textbox', 'Address')
  await fill('Name', 'lab')
  await fill('Address', '127.0.0.1')
  await fill('Port', String(server.port))
  await fill('User', 'anna')
  await fill('Password', 'secret')
  press('Return')
  await window.sees('anna@127.0.0.1')
  await dialogIsGone(window)
  await walkTo('Hosts')
  press('Return')
  await window.sees('Trust this server?')
  await focusIsOn(window, 'Cancel')
  await walkTo('Trust and connect')
  press('Return')
  await hasPrompt(window, 'lab')
})

test('it is split, walked through, searched and closed', async () => {
  for (const [keys, title] of [
    ['ctrl+shift+d', 'lab (1)'],
    ['ctrl+shift+e', 'lab (2)'],
  ]) {
    press(keys)
    await focusIsOn(window, 'Find a host')
    press('Return')
    await hasPrompt(window, title)
  }
  for (const [arrow, title] of [
    ['Up', 'lab (1)'],
    ['Down', 'lab (2)'],
    ['Left', 'lab'],
  ]) {
    press(`ctrl+shift+${arrow}`)
    await focusIsOn(window, `terminal ${title}`)
  }
  enter('echo needle-$((6*7))')
  await shows(window, 'needle-42')
  press('ctrl+shift+f')
  await focusIsOn(window, 'Find')
  write('needle-42')
  await window.sees('1 of 1')
  press('Escape')
  await focusIsOn(window, 'terminal lab')
  press('ctrl+shift+w')
  await focusIsOn(window, 'terminal lab (2)') // which was used before
  await stripIs(window, 'lab (2), 2 panes*')
})

test("the vault is locked over its terminals and opened again, without an agent's", async () => {
  const [{ hostId }] = Object.values((await window.call('session_get_state')).tabs)
  const { client, use } = await connectAgent(await letAgentsIn(window))
  await shareHost(window, hostId)
  await use('open_terminal', { server: hostId })
  await client.close()
  await stripIs(window, 'lab (2), 2 panes*', 'lab (3)')
  press('ctrl+shift+o')
  await focusIsOn(window, 'Hosts')
  const isInSidebar = () => window.run(() => document.activeElement.closest('nav[aria-label=Areas]') !== null)
  while (!(await isInSidebar())) await step(window, 'shift+Tab')
  await walkTo('Account Laptop', 'Down')
  press('Return')
  await focusIsOn(window, 'Account settings')
  await walkTo('Lock', 'Down')
  press('Return')
  await focusIsOn(window, 'Cancel')
  await walkTo('Lock')
  press('Return')
  await window.sees('Unlock Laptop')
  await until(() => server.goodbyes() === 4)
  await focusIsOn(window, 'Password')
  enter('12345678')
  await focusIsOn(window, 'Hosts')
  await stripIs(window, 'lab, 2 panes, ended') // to be connected again
})
