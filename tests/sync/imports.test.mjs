// What people take out of an account that syncs, and bring into it.
import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join as pathOf } from 'node:path'
import { test } from 'node:test'

import { newDevice, password } from './device.mjs'
import { addTeamHost, catchUp, join, newPeople, newTeam, standIn } from './people.mjs'
import { addHost, cutOff, hostsOf, isPull, mend, namesOn, syncInTurn } from './steps.mjs'

function newFolder(context) {
  const folder = mkdtempSync(pathOf(tmpdir(), 'imports-'))
  context.after(() => rmSync(folder, { recursive: true }))
  return folder
}

test('backups take the password of the account, and what comes back of them reaches its other devices', async t => {
  const folder = newFolder(t)
  const [a] = await newPeople(t, 1)
  const b = await newDevice(t, standIn, JSON.stringify(await standIn.test('trust')))
  await b.signInAs(a.email)
  await addHost(a, 'web')

  const passwords = { password: 'a long password', accountPassword: password }
  const seal = accountPassword => a.exporting.sealBackup(a.userId, 'all', { ...passwords, accountPassword })
  await assert.rejects(seal('wrong'), /^Error: Your account password is incorrect\.$/)
  cutOff(a)
  await assert.rejects(seal(password), /^Error: Your password could not be checked\./)
  mend(a)
  const { contents, count } = await seal(password)
  assert.equal(count, 1)
  writeFileSync(`${folder}/exported`, contents)

  // A server could else have backups fail for good, and then lose the entries.
  a.line.afterServer = request => {
    if (!isPull(request) || request.status !== 200) return
    const { hosts, ...others } = JSON.parse(request.answer)
    request.answer = JSON.stringify({ ...others, hosts: [...hosts, { ...hosts[0], id: 'invented' }] })
  }
  await a.restart()
  assert.equal((await a.sync()).unreadable, 1)
  a.line.afterServer = () => {}

  await a.automaticBackup.turnOn(a.userId, folder, passwords)
  const { fileName } = await a.automaticBackup.runAutoBackup(a.userId)
  assert.deepEqual(readdirSync(folder).sort(), ['exported', fileName])

  const bringIn = async (name, syncMode) => {
    const opened = await a.importing.openBackup(a.userId, `${folder}/${name}`, passwords.password)
    assert.equal(opened.canSync, true)
    await a.importing.storeImport(opened, syncMode)
    await syncInTurn(a, b)
  }
  await bringIn('exported', 'synced')
  assert.deepEqual(namesOn(b), ['web', 'web'])
  await bringIn(fileName, 'device')
  assert.deepEqual([namesOn(a).length, namesOn(b).length], [3, 2])
})

test("on another computer a second backup brings only what is new, and a team's entries lie together", async t => {
  const folder = newFolder(t)
  const [a, b] = await newPeople(t, 2)
  const { teamId } = await newTeam(a)
  const key = { label: 'deploy', publicKey: 'p', privateKey: 'secret', keyType: 'ed25519', fingerprint: 'f' }
  const { entryId } = await a.entries.createEntry('ssh-key', key, { teamId: null })
  await a.entries.createEntry(
    'identity',
    { label: 'me', username: 'me', sshKeyId: entryId },
    { teamId: null },
  )
  a.teamStore.chooseTeam(a.userId, null)
  await a.folders.createFolder('Lab', null)
  const passwords = { password: 'a long password', accountPassword: password }
  /** Gives the names of what came in. */
  const bringOver = async () => {
    const { contents } = await a.exporting.sealBackup(a.userId, 'all', passwords)
    writeFileSync(`${folder}/exported`, contents)
    const whole = await b.importing.openBackup(b.userId, `${folder}/exported`, passwords.password)
    const opened = b.importing.chosenFrom(whole, false)
    await b.importing.storeImport(opened, 'synced')
    return [...opened.folders.map(({ name }) => name), ...opened.entries.map(({ label }) => label).sort()]
  }
  await addHost(a, 'mail')
  assert.deepEqual(await bringOver(), ['Lab', 'From Ops', 'deploy', 'mail', 'me', 'web'])
  const { hosts, folders } = b.hosts.useHosts.getState()
  const ofTeam = [...folders.values()].find(({ name }) => name === 'From Ops')
  const placeOf = wanted => [...hosts.values()].find(({ name }) => name === wanted).folderId
  assert.deepEqual([placeOf('web'), placeOf('mail')], [ofTeam.id, null])

  await addHost(a, 'new')
  await addTeamHost(a, teamId, 'db')
  assert.deepEqual(await bringOver(), ['db', 'new'])
  assert.equal(b.hosts.useHosts.getState().folders.size, 2)
})

test('an entry that cannot be read any more counts as missing, and comes back from a backup', async t => {
  const folder = newFolder(t)
  const [a] = await newPeople(t, 1)
  await addHost(a, 'web')
  await a.entries.createEntry('identity', { label: 'anna', username: 'anna', password: 'secret' })
  const passwords = { password: 'a long password', accountPassword: password }
  writeFileSync(`${folder}/exported`, (await a.exporting.sealBackup(a.userId, 'all', passwords)).contents)

  cutOff(a) // the server would mend the damage
  const sql = `UPDATE cache_encrypted_identity SET "payloadAad" = "payloadAad" || '|x:y'`
  await a.call('cache_execute_sql', { sql, params: [], method: 'run' })
  await a.restart()
  const opened = await a.importing.openBackup(a.userId, `${folder}/exported`, passwords.password)
  const missing = opened.entries.filter(({ isStillThere }) => !isStillThere)
  assert.deepEqual(
    missing.map(({ label }) => label),
    ['anna'],
  )
  await a.importing.storeImport({ ...opened, entries: missing }, 'synced')
  const { entries } = a.entries.useVault.getState()
  const [{ entryId }] = entries.values()
  assert.equal((await a.entries.readEntry(entryId, true)).password, 'secret')
})

test("a configuration goes into a team's vault with its keys, unless its role forbids that", async t => {
  const folder = newFolder(t)
  const [a, b, c] = await newPeople(t, 3)
  const { teamId } = await newTeam(a, b)
  await join(a, teamId, c, 'viewer')
  await catchUp(a, b, c)

  execFileSync('ssh-keygen', ['-q', '-t', 'ed25519', '-a', '1', '-N', 'phrase', '-f', `${folder}/work`])
  writeFileSync(`${folder}/config`, `Host db\nHostName 10.0.0.9\nUser ops\nIdentityFile ${folder}/work`)
  const importOn = async person => {
    const scan = await person.call('ssh_config_scan', { path: `${folder}/config` })
    const nothing = { hosts: [], keys: [] }
    const keys = new Map([[`${folder}/work`, true]])
    const plan = person.configPlan.planImport(scan, nothing, { ticks: new Map(), keys }, teamId)
    const passphrases = new Map([[`${folder}/work`, 'phrase']])
    await person.configImport.runImport(plan, passphrases, { teamId, folderId: null })
  }
  await assert.rejects(importOn(c))
  assert.deepEqual(namesOn(c), ['web'])
  await importOn(a)
  await catchUp(a, b)
  assert.deepEqual(namesOn(b), ['db', 'web'])
  const { id } = hostsOf(b).find(({ name }) => name === 'db')
  const { metadata } = await b.call('host_get_data', { hostId: id, includePassword: false })
  const key = await b.call('vm_get_entry_data', { entryId: metadata.sshKeyId, includeSensitive: true })
  assert.match(key.privateKey, /OPENSSH PRIVATE KEY/)
})
