// What people copy and move between their own vaults and teams.
import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join as pathOf } from 'node:path'
import { test } from 'node:test'

import { startServer } from '../window/server.mjs'
import { newDevice } from './device.mjs'
import { act, addTeamHost, catchUp, failsWith, join, newPeople, newTeam, standIn, trust } from './people.mjs'
import { copiesOn, cutOff, hostsOf, mend } from './steps.mjs'

const planOf = (person, wish) =>
  person.copyPlan.planCopy({ isMove: false, folderId: null, withSignIn: true, ...wish })

/** Gives the plan that was carried out. */
const copy = async (person, wish) => person.copying.runCopy(await planOf(person, wish))

const entriesOf = person => [...person.entries.useVault.getState().entries.values()]
const foldersOf = person => [...person.hosts.useHosts.getState().folders.values()]
const fingerprintsOf = person => [...person.fingerprints.useFingerprints.getState().fingerprints.values()]

/** By name, for the vault of a team, or with null for one's own. */
const namesIn = (records, vault) =>
  records
    .filter(({ teamId = null }) => teamId === vault)
    .map(({ name, label, hostname }) => name ?? label ?? hostname)
    .sort()
const hostIn = (person, vault, wanted) =>
  hostsOf(person).find(({ name, teamId = null }) => name === wanted && teamId === vault)

async function newTeamOf(owner, ...others) {
  const teamId = await act(owner, 'createTeam', 'Ops')
  for (const person of others) await join(owner, teamId, person)
  await catchUp(owner, ...others)
  return teamId
}

const secret = { port: 22, username: 'root', authType: 'password', password: 'secret' }

/** In one's own vault. */
const addOwnHost = (person, name, more, folderId = null) => {
  person.teamStore.chooseTeam(person.userId, null)
  return person.hosts.createHost({ name, host: `${name}.example`, ...secret, ...more }, folderId)
}

/** Fails when the person would be asked for anything. */
const connect = (person, { id }) =>
  person.call('ssh_connect_with_vault_entry', {
    input: { hostEntryId: id, connectionId: randomUUID(), sessionId: randomUUID() },
  })

function newKeyFile() {
  const folder = mkdtempSync(pathOf(tmpdir(), 'key-'))
  execFileSync('ssh-keygen', ['-q', '-t', 'ed25519', '-N', '', '-f', `${folder}/key`])
  const content = readFileSync(`${folder}/key`, 'utf8')
  rmSync(folder, { recursive: true })
  return content
}

test('a vault of 200 hosts goes into a team in one go, and a colleague connects at once', async t => {
  const [[a, b], server] = await Promise.all([newPeople(t, 2), startServer()])
  t.after(server.stop)
  const teamId = await newTeamOf(b, a)

  a.teamStore.chooseTeam(a.userId, null)
  const addKey = async (label, content) => {
    const key = await a.call('ssh_import_key', { content })
    const { key_type: keyType, public_key: publicKey, private_key: privateKey, fingerprint } = key
    return (await a.entries.createEntry('ssh-key', { label, keyType, publicKey, privateKey, fingerprint }))
      .entryId
  }
  const keys = [
    await addKey('deploy', server.userKey),
    await addKey('second', newKeyFile()),
    await addKey('third', newKeyFile()),
  ]
  const addIdentity = async (label, sshKeyId) =>
    (await a.entries.createEntry('identity', { label, username: 'anna', sshKeyId })).entryId
  const identities = [await addIdentity('anna', keys[0]), await addIdentity('other', keys[1])]
  const servers = (await a.folders.createFolder('Servers', null)).id
  const folderIds = [servers, (await a.folders.createFolder('Web', servers)).id]
  const withIdentity = { username: '', authType: 'identity', identityId: identities[0], password: null }
  const withKey = sshKeyId => ({ username: 'anna', authType: 'publicKey', sshKeyId, password: null })
  const here = { host: '127.0.0.1', port: server.port }
  const bastion = await addOwnHost(a, 'bastion', { ...here, ...withIdentity })
  const gate = await addOwnHost(a, 'gate', { ...here, ...withKey(keys[0]), jumpHostIds: [bastion.id] })
  const behindGate = { host: 'localhost', port: server.port, jumpHostIds: [gate.id] }
  await addOwnHost(a, 'web', { ...behindGate, ...withIdentity }, folderIds[1])
  for (let i = 1; i < 200; ++i)
    await addOwnHost(
      a,
      `host${i}`,
      {
        ...(i % 3 ? { jumpHostIds: [bastion.id] } : {}),
        ...[withKey(keys[(i / 3) % 3]), { ...withIdentity, identityId: identities[1] }, secret][i % 3],
      },
      folderIds[i % 2],
    )

  const { entries, remarks } = await copy(a, { ids: [servers], to: teamId })
  assert.deepEqual([entries.length, remarks], [200 + 2 + 2 + 3 + 2, []])
  await catchUp(a, b)
  await connect(b, hostIn(b, teamId, 'web'))

  for (const person of [a, b]) {
    assert.equal(new Set(namesIn(hostsOf(person), teamId)).size, 202)
    assert.equal(namesIn(hostsOf(person), teamId).length, 202)
    assert.deepEqual(namesIn(entriesOf(person), teamId), ['anna', 'deploy', 'other', 'second', 'third'])
    assert.deepEqual(namesIn(foldersOf(person), teamId), ['Servers', 'Web'])
  }
  assert.deepEqual((await planOf(a, { ids: [servers], to: teamId })).entries, [])

  await act(b, 'removeMember', teamId, a.userId)
  await catchUp(a)
  assert.equal(hostsOf(a).length, 202)
  await connect(a, hostIn(a, null, 'web'))
})

test('wherever a copy is cut off, it goes on, and another try makes no second one', async t => {
  const [a, b] = await newPeople(t, 2)
  const teamId = await newTeamOf(a, b)
  const identityId = (
    await a.entries.createEntry(
      'identity',
      { label: 'me', username: 'me', password: 'secret' },
      { teamId: null },
    )
  ).entryId
  const withIdentity = { authType: 'identity', identityId, username: '', password: null }
  const bastion = await addOwnHost(a, 'bastion', withIdentity)
  let isKilled = true
  for (let step = 0; isKilled; ++step) {
    const { id } = await addOwnHost(a, `web${step}`, { ...withIdentity, jumpHostIds: [bastion.id] })
    cutOff(a)
    let left = step
    isKilled = await new Promise((resolve, reject) => {
      // The page of a program that was killed never hears its answer.
      a.beforeCall = name =>
        name === 'cache_execute_sql_batch' && left-- === 0 && new Promise(() => resolve(true))
      copy(a, { ids: [id], to: teamId, isMove: step % 2 === 1 }).then(() => resolve(false), reject)
    })
    a.beforeCall = undefined
    await a.restart()
    await copy(a, { ids: [id], to: teamId })
    mend(a)
    await catchUp(a, b)
    const expected = ['bastion', ...Array.from({ length: step + 1 }, (_, i) => `web${i}`)]
    assert.deepEqual(namesIn(hostsOf(b), teamId), expected, `killed before write ${step}`)
    assert.deepEqual(namesIn(entriesOf(b), teamId), ['me'])
  }
})

test('what was agreed to is looked at again, and all of it is refused when it is true no more', async t => {
  const [a, b, c] = await newPeople(t, 3)
  const teamId = await newTeamOf(a, b)
  const allowFrom = role => standIn.test('team', { teamId, policy: { egressToPersonalMinRole: role } })
  await allowFrom('maintainer')
  const ids = [await addTeamHost(a, teamId, 'web'), await addTeamHost(a, teamId, 'db')]
  await catchUp(a, b)
  const agreed = await planOf(b, { ids, to: null })
  await a.hosts.updateHost(ids[0], { jumpHostIds: [await addTeamHost(a, teamId, 'gate')] })
  await catchUp(a, b)
  await failsWith(b.copying.runCopy(agreed), /^Something has changed meanwhile/)

  const { id } = await addOwnHost(a, 'mine')
  const forTwo = await planOf(a, { ids: [id], to: teamId })
  await join(a, teamId, c)
  await catchUp(a, b)
  await failsWith(a.copying.runCopy(forTwo), /^Something has changed meanwhile/)

  const again = await planOf(b, { ids, to: null })
  await allowFrom('owner')
  await catchUp(b)
  await failsWith(b.copying.runCopy(again), /^Ops doesn't let your role take entries out/)
  assert.deepEqual(namesIn(hostsOf(b), null), [])
})

test('who moves a host without its sign-in goes on using it, and has it in the record again after a move back', async t => {
  const [a, b] = await newPeople(t, 2)
  const teamId = await newTeamOf(a, b)
  const gate = await addOwnHost(a, 'gate')
  const folder = await a.folders.createFolder('Web', null)
  const web = await addOwnHost(a, 'web', { jumpHostIds: [gate.id] }, folder.id)
  await copy(a, { ids: [folder.id], to: teamId, isMove: true, withSignIn: false })
  assert.deepEqual([namesIn(foldersOf(a), null), namesIn(foldersOf(a), teamId)], [[], ['Web']])
  await catchUp(a, b)
  const signInsOn = async (person, vault) => {
    const logins = await person.rememberedLogins.rememberedLogins()
    return Promise.all(
      ['gate', 'web'].map(async name => {
        const { id, authType, identityId } = hostIn(person, vault, name)
        const { password } = await person.call('host_get_data', { hostId: id, includePassword: true })
        const login = logins.get(id) ?? identityId
        return [authType, password, login && (await person.entries.readEntry(login, true)).password]
      }),
    )
  }
  const asking = ['none', undefined, undefined]
  assert.deepEqual(await signInsOn(b, teamId), [asking, asking])
  const remembered = ['none', undefined, 'secret']
  assert.deepEqual(await signInsOn(a, teamId), [remembered, remembered])

  const other = await (await newDevice(t, standIn, trust)).signInAs(a.email)
  await catchUp(other)
  const proposed = async name => {
    const id = await other.rememberedLogins.likelyIdentity(hostIn(other, teamId, name))
    return id && entriesOf(other).find(({ entryId }) => entryId === id).label
  }
  assert.deepEqual([await proposed('gate'), await proposed('web')], ['root@gate', 'root@web'])
  await b.hosts.updateHost(hostIn(b, teamId, 'gate').id, { host: 'bobs.example' })
  await catchUp(b, other)
  assert.deepEqual([await proposed('gate'), await proposed('web')], [undefined, undefined])
  await b.hosts.updateHost(hostIn(b, teamId, 'gate').id, { host: gate.host })
  await catchUp(b, a)

  await copy(a, { ids: [web.id], to: null, isMove: true })
  assert.deepEqual(await signInsOn(a, null), [
    ['password', 'secret', undefined],
    ['identity', undefined, 'secret'],
  ])
  assert.deepEqual([...(await a.rememberedLogins.rememberedLogins()).keys()], [hostIn(a, teamId, 'gate').id])
})

test('the password of a host that moves stays also when its owner uses another login', async t => {
  const [a] = await newPeople(t, 1)
  const teamId = await newTeamOf(a)
  const mine = { label: 'mine', username: 'anna', password: 'own' }
  const { entryId } = await a.entries.createEntry('identity', mine, { teamId: null })
  for (const withSignIn of [true, false]) {
    const host = await addOwnHost(a, withSignIn ? 'web' : 'db')
    await a.rememberedLogins.rememberLogin(host, entryId)
    await copy(a, { ids: [host.id], to: teamId, isMove: true, withSignIn })
    assert.equal(await a.rememberedLogins.rememberedLogin(hostIn(a, teamId, host.name)), entryId)
    const { password } = await a.call('host_get_data', { hostId: host.id, includePassword: true })
    const label = `root@${host.name}`
    const kept = entriesOf(a).find(entry => entry.label === label)
    assert.equal(password ?? (kept && (await a.entries.readEntry(kept.entryId, true)).password), 'secret')
    assert.equal(password === undefined, !withSignIn)
  }
})

test('who moves a host without its security key goes on using it', async t => {
  const [a] = await newPeople(t, 1)
  const teamId = await newTeamOf(a)
  const key = {
    label: 'desk',
    publicKey: 'sk-ssh-ed25519@openssh.com AAAA',
    keyHandle: 'AAAA',
    fingerprint: 'f',
  }
  const kind = { keyType: 'sk-ed25519', verifyRequired: false, pinEnforcedByKey: false }
  const { entryId } = await a.entries.createEntry(
    'ssh-key',
    { ...key, ...kind, deviceInfo: { name: 'blue' } },
    { teamId: null },
  )
  const host = await addOwnHost(a, 'web', { authType: 'fido2Key', fido2KeyId: entryId, password: null })
  const { remarks } = await copy(a, { ids: [host.id], to: teamId, isMove: true, withSignIn: false })
  assert.deepEqual(remarks, [])
  const login = await a.rememberedLogins.rememberedLogin(hostIn(a, teamId, 'web'))
  const { username, sshKeyId } = entriesOf(a).find(({ entryId }) => entryId === login)
  assert.deepEqual([username, sshKeyId], ['root', entryId])
})

test('a host that may not leave its team keeps the login that somebody remembers for it', async t => {
  const [a] = await newPeople(t, 1)
  const teamId = await newTeamOf(a)
  const id = await addTeamHost(a, teamId, 'web')
  const mine = { label: 'mine', username: 'anna', password: 'own' }
  const { entryId } = await a.entries.createEntry('identity', mine, { teamId: null })
  await a.rememberedLogins.rememberLogin(hostIn(a, teamId, 'web'), entryId)
  await a.sync()
  const refusal = { status: 422, body: '{"code":"REFUSED","error":"No."}' }
  a.line.fault = ({ method, path }) => method === 'PUT' && path.includes(id) && refusal
  await copy(a, { ids: [id], to: null, isMove: true })
  await a.sync()
  assert.equal(await a.rememberedLogins.rememberedLogin(hostIn(a, teamId, 'web')), entryId)
})

test('a host takes its key out of a team again, unless the server refuses', async t => {
  const [a, b] = await newPeople(t, 2)
  const teamId = await newTeamOf(a, b)
  const key = { label: 'deploy', publicKey: 'p', privateKey: 'secret', keyType: 'ed25519', fingerprint: 'f' }
  const { entryId } = await a.entries.createEntry('ssh-key', key, { teamId: null })
  const { id } = await addOwnHost(a, 'web', { authType: 'publicKey', sshKeyId: entryId, password: null })
  const vaults = () => [null, teamId].map(vault => namesIn([...hostsOf(a), ...entriesOf(a)], vault))
  await copy(a, { ids: [id], to: teamId, isMove: true })
  await catchUp(a, b)
  const inTeam = [['deploy'], ['deploy', 'web']]
  assert.deepEqual(vaults(), inTeam)

  a.line.fault = ({ method, path }) =>
    method === 'PUT' && path.includes(id) && { status: 422, body: '{"code":"REFUSED","error":"No."}' }
  await copy(a, { ids: [id], to: null, isMove: true })
  await a.sync()
  await catchUp(a, b)
  assert.deepEqual(vaults(), inTeam)
  assert.deepEqual(namesIn(entriesOf(b), teamId), ['deploy'])

  mend(a)
  await copy(a, { ids: [id], to: null, isMove: true })
  await catchUp(a, b)
  assert.deepEqual(vaults(), [['deploy', 'web'], []])
  assert.equal(hostIn(a, null, 'web').sshKeyId, entryId)
  assert.deepEqual(entriesOf(b), [])
})

test('a host that went without its sign-in gets it with the next copy', async t => {
  const [a, b] = await newPeople(t, 2)
  const teamId = await newTeamOf(a, b)
  const { id } = await addOwnHost(a, 'web')
  await copy(a, { ids: [id], to: teamId, withSignIn: false })
  await catchUp(a, b)
  const there = hostIn(b, teamId, 'web')
  await b.hosts.updateHost(there.id, { notes: 'of b' })
  await catchUp(b, a)
  await copy(a, { ids: [id], to: teamId })
  await catchUp(a, b)
  assert.deepEqual(namesIn(hostsOf(b), teamId), ['web'])
  const { password, notes } = await b.call('host_get_data', { hostId: there.id, includePassword: true })
  assert.deepEqual([password, notes], ['secret', 'of b'])
})

test('a move that the server refuses leaves nothing behind', async t => {
  for (const isSynced of [true, false]) {
    const [a] = await newPeople(t, 1)
    const teamId = await newTeamOf(a)
    if (!isSynced) await a.mode.keepNewEntriesHere(a.engine.currentRun())
    const folder = await a.folders.createFolder('Web', null)
    const gate = await addOwnHost(a, 'gate')
    const web = await addOwnHost(a, 'web', { jumpHostIds: [gate.id] }, folder.id)
    await addOwnHost(a, 'db', {}, folder.id)
    const mine = { label: 'mine', username: 'anna', password: 'own' }
    const { entryId } = await a.entries.createEntry('identity', mine, { teamId: null })
    await a.rememberedLogins.rememberLogin(web, entryId)
    for (const name of ['web', 'db'])
      await a.fingerprints.upsertFingerprint({
        ...{ userId: a.userId, hostname: `${name}.example`, port: 22 },
        ...{ fingerprint: `SHA256:${name}`, algorithm: 'SHA256' },
      })
    await a.sync()
    const tables = ['folder', 'keys', 'identity', 'host', 'fingerprint'].map(
      kind => `cache_encrypted_${kind}`,
    )
    const stored = async () => [
      ...(await a.records.snapshot(tables)).map(rows =>
        rows.sort((one, other) => one.id.localeCompare(other.id)),
      ),
      await a.records.query('SELECT * FROM cache_user_host_auth_overrides'),
    ]
    const before = await stored()
    const refusal = { status: 422, body: '{"code":"REFUSED","error":"No."}' }
    a.line.fault = ({ method, body }) => method === 'PUT' && body.includes(teamId) && refusal
    await copy(a, { ids: [folder.id], to: teamId, isMove: true, withSignIn: false })
    await a.sync()
    const { kept, pending } = await a.sync()
    assert.deepEqual([await stored(), kept, pending], [before, 0, 0], `synced: ${isSynced}`)
    assert.deepEqual(
      a
        .notices()
        .filter(title => / not /.test(title))
        .sort(),
      ['db and web were not moved to Ops', 'gate was not copied to Ops'],
    )
    assert.equal(await a.rememberedLogins.rememberedLogin(hostIn(a, null, 'web')), entryId)
    assert.deepEqual(namesIn(fingerprintsOf(a), null), ['db.example', 'web.example'])
  }
})

test('a copy that waits for a lost team stays when it was changed, or its original deleted', async t => {
  for (const hearsFirst of ['the sync', 'the teams']) {
    const [a, b] = await newPeople(t, 2)
    const teamId = await newTeamOf(b, a)
    const gate = await addOwnHost(a, 'gate')
    const [web, db] = [await addOwnHost(a, 'web', { jumpHostIds: [gate.id] }), await addOwnHost(a, 'db')]
    await a.sync()
    cutOff(a)
    await copy(a, { ids: [web.id, db.id], to: teamId })
    await a.hosts.updateHost(hostIn(a, teamId, 'db').id, { name: 'db2', password: 'newer' })
    await a.folders.removeRecords([web.id])
    await act(b, 'removeMember', teamId, a.userId)
    await a.sync()
    mend(a)
    if (hearsFirst === 'the sync') await a.sync()
    await catchUp(a)
    const names = ['db', 'db2', 'gate', 'web']
    assert.deepEqual([namesIn(hostsOf(a), null), await copiesOn(a)], [names, []], hearsFirst)
    const passwordOf = async name => {
      const { id } = hostIn(a, null, name)
      return (await a.call('host_get_data', { hostId: id, includePassword: true })).password
    }
    assert.deepEqual([await passwordOf('web'), await passwordOf('db2')], ['secret', 'newer'])
    const { id, jumpHostIds } = hostIn(a, null, 'web')
    assert.deepEqual([id, jumpHostIds], [web.id, [gate.id]])
  }
})

test('what others keep and what can not be read stays, and the host asks there for a login', async t => {
  const [a, b] = await newPeople(t, 2)
  const lent = { label: 'lent', username: 'root', password: 'secret' }
  const { entryId } = await b.entries.createEntry('identity', lent, { teamId: null })
  await b.shares.currentShares().share({ entryId, entityType: 'identity' }, a.email)
  await a.shares.currentShares().refresh()
  await a.shares.currentShares().accept(a.shareStore.useShares.getState().invitations[0].id)
  for (const person of [b, a]) await person.shares.currentShares().refresh()
  const dev = await newTeamOf(b, a)
  const kept = await b.entries.createEntry('identity', { ...lent, label: 'kept' }, { teamId: dev })
  await catchUp(b, a)
  const ops = await newTeamOf(a)

  const folder = await a.folders.createFolder('Web', null)
  const addHost = (name, identityId) =>
    addOwnHost(a, name, { authType: 'identity', identityId, password: null }, folder.id)
  await addHost('web', entryId)
  await addHost('db', kept.entryId)
  const { id } = await addHost('broken', entryId)
  await a.records.runBatch([
    a.records.statement(`UPDATE cache_encrypted_host SET "encryptedPayload" = 'AAAA' WHERE "id" = ?1`, id),
  ])
  await a.hosts.loadHosts()

  const { remarks } = await copy(a, { ids: [folder.id], to: ops, isMove: true })
  assert.deepEqual(remarks, [
    "db and web will ask for a login there, since their key or identity can't come along.",
    "What can't be read in Web stays there.",
  ])
  assert.deepEqual(
    ['db', 'web'].map(name => hostIn(a, ops, name).authType),
    ['none', 'none'],
  )
  // The person who moved them signs in as before.
  const logins = await a.rememberedLogins.rememberedLogins()
  assert.deepEqual(new Set(logins.values()), new Set([entryId, kept.entryId]))
  assert.equal((await a.records.find('cache_encrypted_host', id)).folderId, folder.id)
  assert.deepEqual(namesIn(foldersOf(a), null), ['Web'])
})

test('a copy is logged, and forwards ports, as this device does it for the host', async t => {
  const [a] = await newPeople(t, 1)
  const teamId = await newTeamOf(a)
  const { id } = await addOwnHost(a, 'web')
  const { changeSetting, useSettingsStore } = a.settings
  await changeSetting('hostSessionLogs', { [a.userId]: { [id]: 'off' } })
  await changeSetting('tunnelStickToSessionByUser', { [a.userId]: { [id]: ['shop'] } })
  await copy(a, { ids: [id], to: teamId })
  const { hostSessionLogs, tunnelStickToSessionByUser } = useSettingsStore.getState()
  const copied = hostIn(a, teamId, 'web').id
  assert.equal(hostSessionLogs[a.userId][copied], 'off')
  assert.deepEqual(tunnelStickToSessionByUser[a.userId][copied], ['shop'])
})

test("a teammate's host that names somebody's own password takes it nowhere", async t => {
  const [a, b] = await newPeople(t, 2)
  const [from, other] = [await newTeamOf(a, b), await newTeamOf(a, b)]
  a.teamStore.chooseTeam(a.userId, null)
  const mine = { label: 'mine', username: 'root', password: 'secret' }
  const { entryId: identityId } = await a.entries.createEntry('identity', mine)
  const { id: jumpHostId } = await addOwnHost(a, 'gate')
  b.teamStore.chooseTeam(b.userId, from)
  const trap = { authType: 'identity', identityId, jumpHostIds: [jumpHostId] }
  const addTrap = async name =>
    (await b.hosts.createHost({ name, host: `${name}.example`, port: 22, username: 'root', ...trap }, null))
      .id
  const [copied, moved] = [await addTrap('copied'), await addTrap('moved')]
  await catchUp(b, a)

  for (const to of [other, null]) {
    await copy(a, { ids: [copied], to })
    const { authType, identityId, jumpHostIds } = hostIn(a, to, 'copied')
    assert.deepEqual([authType, identityId, jumpHostIds.includes(jumpHostId)], ['none', undefined, false])
  }
  await copy(a, { ids: [moved], to: other, isMove: true, withSignIn: false })
  assert.equal((await a.rememberedLogins.rememberedLogins()).size, 0)
  await catchUp(a, b)
  assert.deepEqual([entriesOf(b), hostIn(b, other, 'gate')], [[], undefined])
})

test("a teammate's key that claims the fingerprint of somebody's own is never taken for it", async t => {
  const [a, b] = await newPeople(t, 2)
  const { teamId } = await newTeam(b, a)
  await standIn.test('team', { teamId, policy: { egressToPersonalMinRole: 'maintainer' } })
  const newKey = (person, key) => person.entries.createEntry('ssh-key', { label: 'key', ...key })
  const newIdentity = (person, sshKeyId) =>
    person.entries.createEntry('identity', { label: 'me', username: 'root', sshKeyId })
  const newHost = (person, name, signIn) =>
    person.hosts.createHost({ name, host: `${name}.example`, port: 22, username: 'root', ...signIn }, null)
  const [mine, theirs] = await Promise.all(
    [a, b].map(p => p.call('ssh_generate_keypair', { keyType: 'ed25519' })),
  )

  a.teamStore.chooseTeam(a.userId, null)
  const { entryId: own } = await newKey(a, mine)
  const { entryId: me } = await newIdentity(a, own)
  const { entryId: claim } = await newKey(b, { ...theirs, fingerprint: mine.fingerprint })
  const { entryId: claimant } = await newIdentity(b, claim)
  const traps = [
    await newHost(b, 'key', { authType: 'publicKey', sshKeyId: claim }),
    await newHost(b, 'identity', { authType: 'identity', identityId: claimant }),
  ]
  await catchUp(b, a)
  const wish = { ids: traps.map(({ id }) => id), isMove: false, to: null, folderId: null, withSignIn: true }
  await a.copying.runCopy(await a.copyPlan.planCopy(wish))
  const copies = hostsOf(a).filter(({ teamId }) => !teamId)
  const entries = a.entries.useVault.getState().entries
  assert.equal(copies.length, 2)
  for (const { sshKeyId, identityId } of copies) {
    const used = entries.get(sshKeyId ?? identityId)
    assert.ok(used && !used.teamId && ![own, me].includes(used.entryId))
  }
})

test('the list of host keys goes with the hosts', async t => {
  const [a, b] = await newPeople(t, 2)
  const teamId = await newTeamOf(a, b)
  const ids = []
  for (const [name, host] of Object.entries({ web: 'one.example', www: 'ONE.example', db: 'two.example' })) {
    ids.push((await addOwnHost(a, name, { host })).id)
    await a.fingerprints.upsertFingerprint({
      ...{ userId: a.userId, hostname: host.toLowerCase(), port: 22 },
      ...{ fingerprint: `SHA256:${host}`, algorithm: 'SHA256' },
    })
  }
  await copy(a, { ids: [ids[0], ids[2]], to: teamId, isMove: true })
  await catchUp(a, b)
  const both = ['one.example', 'two.example']
  assert.deepEqual(namesIn(fingerprintsOf(a), null), ['one.example'])
  assert.deepEqual([namesIn(fingerprintsOf(a), teamId), namesIn(fingerprintsOf(b), teamId)], [both, both])
})
