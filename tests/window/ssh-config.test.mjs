import assert from 'node:assert/strict'
import { mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { after, before, test } from 'node:test'

import { chooseFile } from './desktop.mjs'
import { data, run } from './device.mjs'
import { freePort, openWindow, until } from './driver.mjs'
import { answer, rowAt, rowsAre } from './lists.mjs'
import { focusIsOn, hasPrompt, pick, pointer, press, tabUntil } from './person.mjs'
import { isOpen } from './server-account.mjs'
import { startServer } from './server.mjs'
import { closeWindow } from './windows.mjs'

const ssh = `${process.env.HOME}/.ssh`
let window
let server
let localPort

before(async () => {
  server = await startServer()
  localPort = await freePort()
  mkdirSync(ssh)
  writeFileSync(`${ssh}/work`, server.userKey, { mode: 0o600 })
  run('ssh-keygen', ['-q', '-p', '-a', '2', '-P', '', '-N', 'phrase', '-f', `${ssh}/work`])
  writeFileSync(
    `${ssh}/config`,
    `Host gate web1
      HostName 127.0.0.1
      Port ${server.port}
    Host web1
      ProxyJump gate
      LocalForward ${localPort} db:5432
      ForwardAgent <b>yes</b>
    Host old
      ProxyCommand nc %h %p
    Host *
      User anna
      IdentityFile ~/.ssh/work
      Port none`,
  )
  window = await openWindow()
  await window.openVault()
})
after(async () => {
  await window.close()
  server.stop()
})

const stored = async () => {
  const count = async table => (await window.query(`SELECT "id" FROM cache_encrypted_${table}`)).length
  return { keys: await count('keys'), hosts: await count('host') }
}
const ticks = () =>
  window.run(() =>
    [...document.querySelectorAll('[role=option] [role=checkbox]')].map(
      box => `${box.ariaLabel} ${box.ariaChecked}`,
    ),
  )

async function fromMenu(item) {
  await window.click('button', 'Import and export')
  await window.click('menuitem', item)
}

test('by keyboard alone, an empty vault is filled from the configuration and a host is reached', async () => {
  await tabUntil(window, 'Import from an SSH configuration…')
  press('Return')
  await focusIsOn(window, 'Hosts to import')
  await window.sees("Reached by a command, which velith can't run")
  press('space') // gate stays: web1 jumps through it
  await tabUntil(window, '1 setting stays behind')
  press('Return')
  await window.sees('ForwardAgent <b>yes</b>')
  assert.deepEqual(await ticks(), ['gate true', 'web1 true', 'old false'])

  await tabUntil(window, 'Passphrase of work')
  await answer(window, 'Passphrase of work', 'wrong')
  await window.sees('Incorrect passphrase')
  assert.deepEqual(await stored(), { keys: 0, hosts: 0 })
  await answer(window, 'Passphrase of work', 'phrase')
  await rowsAre(window, 'gate*', 'web1')
  assert.deepEqual(await stored(), { keys: 1, hosts: 2 })

  await pick(window, 'web1')
  await hasPrompt(window, 'web1')
  // Its port is forwarded as well, as ssh does, and both go through the gate.
  await until(() => server.log().split('Accepted publickey').length - 1 === 4)
  press('ctrl+shift+o')
})

test('an export is read by ssh, and comes back as the hosts that are here', async () => {
  const file = `${ssh}/exported.conf`
  await pointer.moveTo(window, rowAt(2), [0.3, 0.5])
  pointer.click()
  await rowsAre(window, 'gate', 'web1*')
  await fromMenu('Export as an SSH configuration…')
  await window.click('radio', '1 selected host')
  await window.sees('The file has 2 hosts, 1 of them because others jump through it.')
  await window.click('button', 'Save…')
  await chooseFile('Save the SSH configuration', '/proc/velith.conf')
  await window.appears('[role=dialog] [role=alert]')
  await window.click('button', 'Save…')
  await chooseFile('Save the SSH configuration', file)
  await window.sees('2 hosts exported')

  const settings = run('ssh', ['-T', '-G', '-F', file, 'web1']).split('\n')
  for (const line of [
    'hostname 127.0.0.1',
    'user anna',
    `port ${server.port}`,
    'proxyjump gate',
    `localforward [localhost]:${localPort} [db]:5432`,
  ])
    assert.ok(settings.includes(line), line)
  assert.doesNotMatch(readFileSync(file, 'utf8'), /PRIVATE KEY|phrase/)

  await fromMenu('Import from an SSH configuration…')
  await window.click('button', 'Other file…')
  await chooseFile('Choose an SSH configuration', 'exported.conf') // it begins in that folder
  await window.sees('~/.ssh/exported.conf')
  await until(ticks, now => now.join() === 'web1 false,gate false')
  await window.click('button', 'Cancel')
  await focusIsOn(window, 'Import and export')
  assert.equal(await window.run(() => document.querySelector('[role=tooltip]')?.textContent), null)
})

test('500 hosts are one batch, and when it fails nothing is imported and every choice stays', async () => {
  const names = Array.from({ length: 501 }, (_, i) => `node${i}`)
  writeFileSync(`${ssh}/config`, `IdentityFile ~/.ssh/work\nHost ${names.join(' ')}`)
  await fromMenu('Import from an SSH configuration…')
  await window.click('checkbox', 'node1')

  // All hosts get one id, so the database refuses the second row.
  await window.run(() => void (crypto.randomUUID = () => '00000000-0000-4000-8000-000000000000'))
  await window.click('button', 'Import 500 hosts')
  await window.sees('Nothing was imported.')
  assert.deepEqual(await stored(), { keys: 1, hosts: 2 })
  await window.run(() => delete crypto.randomUUID)

  const calls = await window.watchCalls()
  await window.click('button', 'Import 500 hosts')
  await window.sees('500 hosts imported')
  const count = async name => (await calls()).filter(([command]) => command === name).length
  assert.equal(await count('cache_execute_sql_batch'), 1)
  assert.equal(await count('ssh_config_seal_key'), 0)
  assert.deepEqual(await stored(), { keys: 1, hosts: 502 })
})

test('closing velith during an import asks first, and a kill leaves all of it or nothing', async () => {
  const begin = async name => {
    const names = Array.from({ length: 2000 }, (_, i) => name + i)
    writeFileSync(`${ssh}/config`, `IdentityFile ~/.ssh/work\nHost ${names.join(' ')}`)
    await fromMenu('Import from an SSH configuration…')
    await window.click('button', 'Import 2000 hosts')
  }
  // As while a vault from the server takes the records' place.
  await window.run(() => {
    const released = new Promise(release => Object.assign(globalThis, { release }))
    void navigator.locks.request('records', () => released)
  })
  await begin('kept')
  await closeWindow(window)
  await window.sees('An import or a backup is not finished yet and may be lost.')
  await focusIsOn(window, 'Cancel')
  press('Return')
  await window.run(() => release())
  await window.sees('2000 hosts imported')
  assert.deepEqual(await stored(), { keys: 1, hosts: 2502 })

  const lastWrite = () => statSync(`${data}/cache.db-wal`).mtimeMs
  const before = lastWrite()
  await begin('cut')
  await until(() => lastWrite() !== before)
  await window.kill()
  window = await openWindow()
  await isOpen(window)
  const { keys, hosts } = await stored()
  assert.equal(keys, 1)
  assert.ok([2502, 4502].includes(hosts), `${hosts} hosts`)
})
