// One vault from its first host to the day on which its computer is lost.
import assert from 'node:assert/strict'
import { spawnSync } from 'node:child_process'
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { after, before, test } from 'node:test'

import { chooseFile } from './desktop.mjs'
import { data, run } from './device.mjs'
import { openWindow, until } from './driver.mjs'
import { answer, fill, rowsAre } from './lists.mjs'
import { connect, focusIsOn, openSettings, pick, press, write } from './person.mjs'
import { fromAccountMenu } from './server-account.mjs'
import { startServer } from './server.mjs'

const home = process.env.HOME
const password = 'a long password'

let window, gate, server, userId, exported
before(async () => {
  ;[window, gate, server] = await Promise.all([openWindow(), startServer(), startServer()])
  await window.openVault()
  userId = await window.call('km_get_user_id')
  await window.call('km_local_vault_change_password', { input: { userId, newPassword: '12345678' } })

  writeFileSync(`${home}/key`, server.userKey, { mode: 0o600 })
  run('ssh-keygen', ['-p', '-a', '1', '-N', 'open sesame', '-f', `${home}/key`])
  const passphrase = 'open sesame'
  const key = await window.call('ssh_import_key', {
    content: readFileSync(`${home}/key`, 'utf8'),
    passphrase,
  })
  const sshKeyId = await window.storeRecord('cache_encrypted_keys', {
    ...{ type: 'ssh-key', label: 'Locked', keyType: key.key_type, passphrase },
    ...{ privateKey: key.private_key, publicKey: key.public_key, fingerprint: key.fingerprint },
  })
  const identity = { type: 'identity', label: 'Anna', username: 'anna', sshKeyId }
  const identityId = await window.storeRecord('cache_encrypted_identity', identity)
  const parentId = await window.storeRecord('cache_encrypted_folder', { name: 'Lab' })
  const folderId = await window.storeRecord('cache_encrypted_folder', { name: 'Inner' }, { parentId })
  const host = (name, { port }, more) => ({ name, host: '127.0.0.1', port, username: 'anna', ...more })
  const jump = await window.storeRecord(
    'cache_encrypted_host',
    host('gate', gate, { authType: 'password', password: 'secret' }),
  )
  await window.storeRecord(
    'cache_encrypted_host',
    host('deep', server, { authType: 'identity', identityId, jumpHostIds: [jump] }),
    { folderId, favorite: 1 },
  )
  await window.reload()
})
after(async () => {
  await window.close()
  gate.stop()
  server.stop()
})

const rows = table => window.query(`SELECT * FROM ${table}`)

async function counts() {
  const tables = ['host', 'keys', 'identity', 'folder', 'fingerprint']
  return Promise.all(tables.map(async table => (await rows(`cache_encrypted_${table}`)).length))
}

const dialogsAre = count =>
  until(() => window.run(count => document.querySelectorAll('[role=dialog]').length === count, count))

async function openSection() {
  await openSettings(window, 'Backup & import')
  await window.sees('Daily while you use velith')
}

async function tabTo(name) {
  press('Tab')
  await focusIsOn(window, name)
}

/** Each password field has its eye behind it. */
async function typePasswords(...passwords) {
  await answer(window, 'Backup password', passwords.join('\t\t'))
}

/** The second one of a day. */
const newest = () => readdirSync(`${home}/Downloads`).find(name => name.endsWith(' (2).velith-vault'))

async function importFile(path, secret = password) {
  await window.click('button', 'Import…')
  await focusIsOn(window, 'Choose file…')
  press('Return')
  await chooseFile('Choose a velith backup', path)
  await answer(window, 'Backup password', secret)
}

async function openDeepHost() {
  const connected = connect(window, 'deep')
  await window.click('button', 'Trust and connect') // before the gate gets its password
  await connected
}

test('a trusted host key becomes a record, and the one that it replaces its history', async () => {
  const input = { hostname: '127.0.0.1', port: gate.port, fingerprint: 'SHA256:old', algorithm: 'SHA256' }
  const record = await window.call('fingerprint_encrypt', { input: { expectedUserId: userId, ...input } })
  const row = { ...record, cacheOwnerUserId: userId, source: 'device', createdAt: 1, updatedAt: 1 }
  const names = Object.keys(row)
  await window.call('cache_execute_sql', {
    sql: `INSERT INTO cache_encrypted_fingerprint ("${names.join('", "')}") VALUES (${names.map(() => '?')})`,
    params: Object.values(row),
    method: 'run',
  })
  await openDeepHost()
  await until(
    () => window.call('fingerprint_list_all'),
    all => all.filter(({ hostName }) => hostName).length === 2,
  )

  await window.reload()
  const of = ({ port }) => window.call('fingerprint_get', { hostname: '127.0.0.1', port })
  const [replaced, first] = [await of(gate), await of(server)]
  assert.deepEqual([replaced.id, replaced.fingerprint], [record.id, gate.fingerprint])
  assert.deepEqual(
    replaced.history.map(({ fingerprint }) => fingerprint),
    ['SHA256:old'],
  )
  assert.deepEqual([first.fingerprint, first.hostName, first.history], [server.fingerprint, 'deep', []])
  assert.equal((await rows('cache_encrypted_fingerprint')).length, 2)
})

test('a key that has been trusted is noted each day that it is seen', async () => {
  const known = () => window.call('fingerprint_get', { hostname: '127.0.0.1', port: server.port })
  const input = { ...(await known()), expectedUserId: userId, lastSeen: 1 }
  const record = await window.call('fingerprint_encrypt', { input })
  const sealed = ['encryptedCek', 'cekNonce', 'encryptedPayload', 'payloadNonce', 'payloadAad']
  await window.call('cache_execute_sql', {
    sql: `UPDATE cache_encrypted_fingerprint SET ${sealed.map(name => `"${name}" = ?`)} WHERE "id" = ?`,
    params: [...sealed.map(name => record[name]), record.id],
    method: 'run',
  })
  await window.call('fingerprint_remove', { id: record.id })
  await window.reload()
  assert.equal((await known()).lastSeen, 1)
  await pick(window, 'deep')
  const { lastSeen, seenCount } = await until(known, now => now.lastSeen > 1)
  assert.ok(Math.abs(Date.now() - lastSeen) < 60_000)
  assert.equal(seenCount, input.seenCount + 1)
  await window.reload()
})

test('the reminder leads to an export, which says "saved" only of a file that is there', async () => {
  press('ctrl+comma')
  const isMarked = () => window.run(() => document.querySelector('[role=tab][aria-description]')?.textContent)
  await until(isMarked).catch(() => until(isMarked)) // it comes after 45 seconds
  assert.equal(await isMarked(), 'Backup & import')
  const late = await window.storeRecord('cache_encrypted_host', { name: 'late' })
  await window.click('tab', 'Backup & import')
  await window.sees('5 entries are only on this device.')
  await window.query(`DELETE FROM cache_encrypted_host WHERE "id" = '${late}' RETURNING "id"`)
  await window.click('tab', 'Security')
  await window.click('tab', 'Backup & import')
  await window.sees('4 entries are only on this device.')
  await window.sees('No backup yet.')
  await until(isMarked, name => !name)

  await window.click('button', 'Back up')
  await window.sees('4 entries with their folders')
  await window.sees('At least 12 characters.')
  await typePasswords('too short', 'another')
  await window.sees('Use at least 12 characters for the backup password.')
  await window.sees('The two passwords do not match.')
  await window.sees('Enter your account password to export.')
  await window.type('Backup password', password)
  await window.type('Confirm backup password', password)
  await window.type('Your account password', 'wrong')
  press('Return')
  await window.sees('Your account password is incorrect.')

  // A full disk where one can be mounted, and a file in the folder's place elsewhere.
  const downloads = `${home}/Downloads`
  mkdirSync(downloads)
  const isMounted = spawnSync('mount', ['-t', 'tmpfs', '-o', 'size=4k', 'tmpfs', downloads]).status === 0
  try {
    if (!isMounted) rmSync(downloads, { recursive: true })
    writeFileSync(isMounted ? `${downloads}/filler` : downloads, 'x')
    await window.type('Your account password', '12345678')
    press('Return')
    await window.sees('The backup was not saved')
  } finally {
    if (isMounted) run('umount', ['-l', downloads])
    rmSync(downloads, { recursive: true })
  }
  assert.doesNotMatch(await window.run(() => document.body.innerText), /Backup of .* saved/)
  const lastBackup = async () =>
    (await window.call('vault_backup_status', { expectedUserId: userId })).lastBackupAt
  assert.equal(await lastBackup(), null)
  await focusIsOn(window, 'Save as…')
  press('Return')
  await chooseFile('Save the backup', `${home}/elsewhere.velith-vault`)
  await window.sees('Saved as “elsewhere.velith-vault”.')
  await window.sees('Last backup ')
  assert.doesNotMatch(await window.run(() => document.body.innerText), /Back up what is only/)
  const input = { expectedUserId: userId, password, personalWorkspaceId: userId }
  const opened = await window.call('vault_backup_import', {
    input: { ...input, path: `${home}/elsewhere.velith-vault` },
  })
  assert.equal(opened.entries.length, 4)
})

test('a busy dialog can be closed, and a double Enter exports once', async () => {
  // Of a program that was killed the day before yesterday.
  const leftover = `${home}/Downloads/.velith-download-a1b2c3`
  mkdirSync(leftover, { recursive: true })
  writeFileSync(`${leftover}/half`, 'x')
  const then = new Date(Date.now() - 2 * 86_400_000)
  utimesSync(leftover, then, then)

  await window.click('button', 'Export…')
  await window.sees('4 entries with their folders')
  const calls = await window.watchCalls()
  await fill(window, 'Backup password', [password, password, '12345678'].join('\t\t'))
  press('Return', 'Return')
  const exports = async () => (await calls()).filter(([name]) => name === 'vault_backup_export').length
  await until(exports)
  await window.run(() =>
    [...document.querySelectorAll('form button')].find(b => b.textContent === 'Close')?.click(),
  )
  await window.sees('Saved as “velith-backup-')
  await window.sees('Backup of 4 entries saved')
  assert.equal(await exports(), 1)
  const [name, ...others] = readdirSync(`${home}/Downloads`)
  assert.match(name, /^velith-backup-\d{4}-\d\d-\d\d\.velith-vault$/)
  assert.deepEqual(others, [])
  exported = `${home}/Downloads/${name}`

  await window.sees('The last one is in ~/Downloads')
  await window.click('button', 'Import…')
  await window.click('button', 'Choose file…')
  await chooseFile('Choose a velith backup', name) // it begins in that folder
  await focusIsOn(window, 'Backup password')
  press('Escape')
})

test('the automatic backup is turned on with its first file, and off again', async () => {
  await dialogsAre(1)
  await window.click('switch', 'Automatic backup')
  await typePasswords(password, password, '12345678')
  await window.sees(`First backup saved as “velith-auto-${userId}-`)
  await window.sees('Daily while you use velith, to ~/velith backups')
  const [name] = readdirSync(`${home}/velith backups`)
  assert.equal(statSync(`${home}/velith backups/${name}`).mode & 0o777, 0o600)
  assert.ok(existsSync(`${data}/backups/${userId}.json`))

  await focusIsOn(window, 'Automatic backup')
  press('space')
  await window.sees('encrypted, to a folder you choose')
  await tabTo('Export…')
})

test('a record that cannot be read is named, and backups are made without it', async () => {
  await window.call('cache_execute_sql', {
    sql: `UPDATE cache_encrypted_keys SET "payloadAad" = "payloadAad" || '|x:y'`,
    params: [],
    method: 'run',
  })
  press('Return')
  await window.sees('4 entries with their folders')
  await typePasswords(password, password, '12345678')
  await window.sees('Backup of 3 entries saved')
  await window.sees('-incomplete.velith-vault”.')
  const missing = "1 entry couldn't be read and isn't in this backup: “Locked”."
  // A notice can lie behind the settings.
  const shown = () => window.run(() => document.querySelector('[role=tabpanel]').innerText)
  await until(shown, text => text.includes(missing))

  await dialogsAre(1)
  await window.click('switch', 'Automatic backup')
  await typePasswords(password, password, '12345678')
  await window.sees(`-incomplete-`)
  await until(shown, text => text.includes(missing))
  const backups = readdirSync(`${home}/velith backups`)
  assert.equal(backups.length, 2) // the whole one of the same day is still there
})

test('whoever has lost the data of this device is offered the backup, not greeted as new', async () => {
  await window.close()
  rmSync(`${data}/cache.db`)
  window = await openWindow()
  await window.sees("velith's data is missing from this device.")
  await window.click('button', 'Restore a backup')
  await window.sees('First make the vault that it goes into.')
})

test('on a new computer the password alone brings everything back', async () => {
  await window.close()
  rmSync(data, { recursive: true })
  run('secret-tool', ['clear', 'service', 'com.velith.vault'])
  window = await openWindow()
  await window.openVault()
  await openSection()
  await importFile(exported.slice(home.length + 1), 'wrong') // the chooser begins at home
  await window.sees('Wrong password, or the backup was changed')
  await focusIsOn(window, 'Backup password')
  write(password)
  press('Return')
  await window.sees('2 hosts, 1 SSH key, 1 identity, 2 folders and 2 fingerprints')
  await focusIsOn(window, 'Import 4 entries')
  press('Return')
  await window.sees('4 entries imported')
  await dialogsAre(1)
  await window.sees('Last backup ') // all that is here is in that file, so nobody is warned that it isn't
  press('Escape')
  await dialogsAre(0)

  await rowsAre(window, 'Lab*', 'gate')
  const [folders, hosts] = [await rows('cache_encrypted_folder'), await rows('cache_encrypted_host')]
  const inner = folders.find(({ parentId }) => folders.some(({ id }) => id === parentId))
  assert.equal(hosts.find(({ favorite }) => favorite).folderId, inner.id)
  const connected = connect(window, 'deep')
  // Whether it asks about the servers' keys is not the point.
  await until(() =>
    window.run(() => {
      ;[...document.querySelectorAll('button')].find(b => b.textContent.startsWith('Trust'))?.click()
      return document.querySelector('.xterm-rows')?.innerText.trim()
    }),
  )
  await connected
})

test('the same file again brings nothing, or copies in the same folders', async () => {
  await openSection()
  await importFile(exported)
  await window.sees('Nothing is missing')
  await window.click('switch', 'Also copies of the 4 entries that you still have')
  await window.click('button', 'Import 4 entries')
  await dialogsAre(1)
  assert.deepEqual(await counts(), [4, 2, 2, 2, 2])

  // Today's name is taken, and tomorrow's in case that this runs over midnight.
  const tomorrow = new Date(Date.now() + 86_400_000)
  for (const day of [new Date(), tomorrow].map(date => date.toLocaleDateString('sv')))
    writeFileSync(`${home}/Downloads/velith-backup-${day}.velith-vault`, 'taken')
  await window.click('button', 'Export…')
  await window.sees('This account has no password, so the export does not ask for one.')
  await window.sees('8 entries with their folders')
  await typePasswords(password, password)
  await window.sees('Backup of 8 entries saved')
  await window.sees(' (2).velith-vault”.')
})

test('deleted hosts come back alone, with the identity that is still there', async () => {
  await window.query('DELETE FROM cache_encrypted_host WHERE "favorite" = 1 RETURNING "id"')
  await importFile(`${home}/Downloads/${newest()}`)
  await window.sees('Also copies of the 6 entries that you still have')
  await window.click('button', 'Import 2 entries')
  await window.sees('2 entries imported')
  await dialogsAre(1)
  assert.deepEqual(await counts(), [4, 2, 2, 2, 2])
})

test('a deleted jump host comes back as the one that others still go through', async () => {
  const deleted = await window.query('DELETE FROM cache_encrypted_host WHERE "favorite" = 0 RETURNING "id"')
  await importFile(`${home}/Downloads/${newest()}`)
  await window.click('button', 'Import 2 entries')
  await dialogsAre(1)
  const ids = (await rows('cache_encrypted_host')).map(({ id }) => id)
  // The other one was a copy that no host goes through.
  assert.equal(deleted.filter(({ id }) => ids.includes(id)).length, 1)
})

test('a lock during an import asks first, and what is stored by then is told as imported', async () => {
  const hostCount = async () => (await rows('cache_encrypted_host')).length
  const before = await hostCount()
  await importFile(`${home}/Downloads/${newest()}`)
  await window.click('switch', 'Also copies of the 8 entries that you still have')
  await window.find('button', 'Import 8 entries')
  // What reads the new rows has to wait, as for a large import.
  await window.run(() => {
    const port = Object.getPrototypeOf(webkit.messageHandlers.velith)
    const post = port.postMessage
    const released = new Promise(release => Object.assign(globalThis, { release }))
    port.postMessage = function (message) {
      if (message.includes('INSERT INTO')) void navigator.locks.request('records', () => released)
      return post.call(this, message)
    }
  })
  await window.click('button', 'Import 8 entries')
  await until(hostCount, count => count === before + 4)
  press('Escape')
  await dialogsAre(1)
  press('Escape')
  await dialogsAre(0)

  await fromAccountMenu(window, 'Other accounts')
  await window.sees('An import or a backup is not finished yet and may be lost.')
  await window.click('button', 'Lock')
  await until(() => window.run(() => location.pathname === '/auth/sign-in'))
  await window.run(() => release())
  await window.sees('8 entries imported')
  await window.click('button', 'Test')
  await window.sees('gate')
  assert.equal(await hostCount(), before + 4)
})
