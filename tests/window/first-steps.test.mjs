import assert from 'node:assert/strict'
import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { readFileSync, statSync } from 'node:fs'
import { createServer } from 'node:net'
import { after, before, test } from 'node:test'

import { chooseFile, copied } from './desktop.mjs'
import { data, removeKeyring, output, run } from './device.mjs'
import { openWindow, until } from './driver.mjs'
import { answer } from './lists.mjs'
import { enter, focusIsOn, pick, press, tabUntil, write } from './person.mjs'
import { fromAccountMenu } from './server-account.mjs'

let window
const start = async () => {
  window = await openWindow()
  await window.canBeUsed()
}
const path = () => window.run(() => location.pathname)
before(() => {
  removeKeyring()
  return start()
})
after(() => window.close())

async function makeKeyring(command) {
  const made = once(spawn('sh', ['-c', command], { stdio: 'inherit' }), 'exit')
  // While the focus goes from one window to the other, keys reach nobody.
  await until(() => {
    const questions = output('xdotool', 'search', '--onlyvisible', '--class', 'gcr-prompter').split('\n')
    return questions.filter(Boolean).includes(output('xdotool', 'getactivewindow'))
  })
  write('a long password')
  press('Tab')
  enter('a long password')
  return made
}

test('where the keyring has no default one, the screen has the command that makes it', async () => {
  await window.sees('Could not load your data')
  const command = await window.run(() => document.querySelector('code').innerText)
  run('dbus-update-activation-environment', ['DISPLAY']) // for the keyring's question
  const [code] = await makeKeyring(command)
  // About once in 250 times the keyring can't read the answer to its own question. Then the command is typed again.
  if (code !== 0) assert.deepEqual(await makeKeyring(command), [0, null])
  await window.click('button', 'Try again')
})

test('someone without an account makes a vault and keeps its recovery key', async () => {
  await window.sees('Create local account')
  assert.equal(await path(), '/auth/local')
  await window.type('Name (optional)', 'Laptop')
  await window.type('Password', '12345678')
  await window.type('Confirm password', '12345678')
  await window.click('button', 'Create local account')
  await window.sees('Your recovery key')
  const numbered = await window.run(() =>
    [...document.querySelectorAll('ol[aria-label="Recovery key"] li')].map(item => item.textContent),
  )
  assert.deepEqual(
    numbered.map(item => parseInt(item)),
    Array.from({ length: 24 }, (_, i) => i + 1),
  )
  const file = `${process.env.HOME}/words.txt`
  await window.run(() => {
    const save = [...document.querySelectorAll('button')].find(
      button => button.innerText === 'Save as a file…',
    )
    save.click()
    save.click()
  })
  const choosers = () => output('xdotool', 'search', '--onlyvisible', '--name', 'Save the recovery key')
  assert.match(await until(choosers), /^\d+$/)
  await chooseFile('Save the recovery key', file)
  await window.sees(file)
  assert.equal(readFileSync(file, 'utf8'), `${numbered.join(' ').replace(/\d/g, '')}\n`)
  assert.equal(statSync(file).mode & 0o777, 0o600)

  await window.click('button', 'Copy')
  await window.sees('Recovery key copied')
  const next = await window.find('button', 'Continue')
  assert.equal(await window.ask('GET', `${next}/enabled`), false)
  await window.click('checkbox', 'I have saved my recovery key.')
  await window.click('button', 'Continue')
  await window.sees('Auto-unlock')
  await window.click('button', 'Ask for the password')
  await window.sees('No hosts yet')
  const [vault] = await window.call('local_vault_list')
  assert.deepEqual([vault.displayName, vault.hasPassword, vault.recoveryConfirmed], ['Laptop', true, true])
  assert.equal(`${copied()}\n`, readFileSync(file, 'utf8'), 'it can still be pasted elsewhere')
})

test('secrets that were copied or selected are gone once the vault is locked', async () => {
  await window.click('button', 'New host')
  await window.type('Password', 'Quagga!4711')
  await window.click('button', 'Show')
  await window.run(() => [...document.querySelectorAll('[data-secret]')].find(({ value }) => value).select())
  await until(() => copied('primary') === 'Quagga!4711')
  press('ctrl+c')
  await window.sees('It can be pasted for two minutes.')
  assert.equal(copied(), 'Quagga!4711')
  await window.click('button', 'Cancel')
  await fromAccountMenu(window, 'Lock')
  await window.sees('Unlock Laptop')
  assert.deepEqual([copied(), copied('primary')], ['', ''])
  await answer(window, 'Password', '12345678')
  await window.sees('No hosts yet')
})

test('a host is added, and can not be read from the disk', async () => {
  // It never says a word, so that its tabs are still connecting when the vault is locked.
  const silent = createServer().listen(0, '127.0.0.1').unref()
  await once(silent, 'listening')
  await window.click('button', 'New host')
  await window.type('Name', 'zebra-host-77')
  await window.type('Address', '127.0.0.1')
  await window.type('Port', `${silent.address().port}`)
  await window.type('User', 'root')
  await window.type('Password', 'Quagga!4711')
  await window.click('button', 'Add host')
  await window.sees('root@127.0.0.1')
  const bytes = execFileSync('cat', [`${data}/cache.db`, `${data}/cache.db-wal`], { encoding: 'latin1' })
  for (const text of ['zebra-host-77', 'Quagga!4711']) assert.ok(!bytes.includes(text), text)
})

test('after a restart the vault asks for its password, and the host is there', async () => {
  await window.close()
  await start()
  await window.sees('Unlock Laptop')
  await answer(window, 'Password', 'wrong password')
  await window.sees('Incorrect password. Please try again.')
  await answer(window, 'Password', '12345678')
  await window.sees('zebra-host-77')
  assert.equal(await path(), '/hosts')
})

test('a locked vault shows nothing and opens again, with its tabs and panes', async () => {
  const panes = async () => {
    const { tabs } = await window.call('session_get_state')
    return Object.values(tabs).map(({ title, panes }) => [title, panes?.root.orientation])
  }
  await pick(window, 'zebra-host-77')
  await pick(window, 'zebra-host-77', 'ctrl+shift+e')
  const areOpen = panes => panes.length === 2 && panes.every(([title]) => title !== 'New tab')
  const before = await until(panes, areOpen)
  await fromAccountMenu(window, 'Lock')
  await window.sees('Unlock Laptop')
  assert.equal(await window.call('km_get_user_id'), 'Not logged in')
  assert.ok(!(await window.run(() => document.body.innerText.includes('zebra-host-77'))))
  await window.type('Password', '12345678')
  await tabUntil(window, 'Unlock by itself when velith starts')
  press('Return')
  await window.sees('zebra-host-77')
  assert.deepEqual((await until(panes, panes => panes.length === 2)).sort(), before.sort())
  assert.equal(await path(), '/hosts')

  press('alt+1')
  await window.sees('The vault was locked meanwhile.')
  await window.find('button', 'Reconnect all 2')
  press('ctrl+shift+o')
})

test('what is typed on the list searches, and a host can be deleted', async () => {
  await focusIsOn(window, 'Hosts')
  write('nothing')
  await window.sees('Nothing matches "nothing".')
  press('Escape')
  await window.sees('zebra-host-77')
  press('Down', 'Delete')
  await window.click('button', 'Delete host')
  await window.sees('No hosts yet')
  await until(async () => (await window.call('host_list_cached')).length === 0)
})
