// Whatever is killed, cut, refused or overtaken, no entry and no edit is lost.
import assert from 'node:assert/strict'
import { randomInt, randomUUID } from 'node:crypto'
import { test } from 'node:test'

import { startStandIn } from '../window/stand-in.mjs'
import { newDevice } from './device.mjs'
import {
  addHost,
  assertNothingIsLost,
  copiesOn,
  cutOff,
  decide,
  hostsOf,
  isPull,
  keptNamesOn,
  liveAtRandom,
  mend,
  namesOn,
  seededRandom,
  syncInTurn,
} from './steps.mjs'

const standIn = await startStandIn()

async function devicesOfOneAccount(context, count) {
  const email = `${randomUUID()}@example.org`
  const [first, ...others] = await Promise.all(
    Array.from({ length: count }, () => newDevice(context, standIn)),
  )
  await first.signUpAs(email)
  await Promise.all(others.map(device => device.signInAs(email)))
  return [first, ...others]
}

test('an entry that was closed meanwhile is opened when somebody reads it', async t => {
  const [a] = await devicesOfOneAccount(t, 1)
  const { entryId } = await a.entries.createEntry('identity', {
    label: 'me',
    username: 'root',
    password: 'x',
  })
  await a.call('vm_unload_entry', { entryId })
  assert.equal((await a.entries.readEntry(entryId, true)).password, 'x')
})

test('after random edits, deletes, cut lines, lost answers and kills, all devices agree and no last edit is gone', async t => {
  const seed = Number(process.env.SEED ?? randomInt(2 ** 31))
  t.diagnostic(`SEED=${seed}`)
  const devices = await devicesOfOneAccount(t, 3)
  await assertNothingIsLost(devices, await liveAtRandom(devices, seededRandom(seed)))
})

test('the second edit of an entry is kept aside and can be restored, and a delete that lost is told', async t => {
  const [a, b] = await devicesOfOneAccount(t, 2)
  const [web, db] = [await addHost(a, 'web'), await addHost(a, 'db')]
  const { entryId } = await a.entries.createEntry('identity', { label: 'me', username: 'root' })
  await a.rememberedLogins.rememberLogin(a.hosts.knownHost(db), entryId)
  await syncInTurn(a, b)
  cutOff(a)
  await a.hosts.updateHost(web, { name: 'web of a' })
  await a.folders.removeRecords([db])
  await b.hosts.updateHost(web, { name: 'web of b' })
  await b.hosts.updateHost(db, { name: 'db of b' })
  await syncInTurn(b)
  mend(a)
  await syncInTurn(a)
  assert.deepEqual(namesOn(a), ['db of b', 'web of b'])
  assert.deepEqual(await keptNamesOn(a), ['web of a'])
  for (const notice of [
    'A change was kept aside',
    'db of b was changed on another device and was not deleted',
  ])
    assert.ok(a.notices().includes(notice), notice)
  assert.equal(await a.rememberedLogins.rememberedLogin(a.hosts.knownHost(db)), entryId)
  await a.folders.removeRecords([db])
  await syncInTurn(a, b)
  assert.deepEqual(await a.records.query('SELECT * FROM cache_user_host_auth_overrides'), [])

  const [copy] = await copiesOn(a)
  const told = await a.keptCopies.effectOf(copy)
  assert.equal(told.replaced.updatedAt, (await a.records.find('cache_encrypted_host', web)).updatedAt)
  await b.hosts.updateHost(web, { authType: 'password', password: 'newer' })
  await syncInTurn(b, a)
  await assert.rejects(
    a.keptCopies.restoreCopy(a.engine.currentRun(), copy, told),
    /changed or moved meanwhile/,
  )
  await decide(a, 'restoreCopy', copy)
  await syncInTurn(a, b)
  assert.deepEqual([namesOn(b), await keptNamesOn(a), (await a.sync()).kept], [['web of a'], ['web of b'], 0])
  const { encryptedCek } = await a.records.find('cache_encrypted_host', web)
  assert.notEqual(encryptedCek, JSON.parse(copy.payload).encryptedCek)

  // What a restored copy has replaced can be restored in its turn, with its password.
  await decide(a, 'restoreCopy', (await copiesOn(a))[0])
  await syncInTurn(a, b)
  const { password } = await b.call('host_get_data', { hostId: web, includePassword: true })
  assert.deepEqual([password, await keptNamesOn(a)], ['newer', ['web of a']])
})

test('an edit that begins while a snapshot is applied is made on that snapshot', async t => {
  const [a, b] = await devicesOfOneAccount(t, 2)
  const id = await addHost(a, 'web')
  await syncInTurn(a, b)
  await b.hosts.updateHost(id, { port: 2222 })
  await syncInTurn(b)
  let edit
  a.beforeCall = name => void (name === 'sync_apply' && (edit ??= a.hosts.updateHost(id, { name: 'www' })))
  await a.sync()
  await edit
  await syncInTurn(a, b)
  assert.deepEqual(
    hostsOf(b).map(({ name, port }) => [name, port]),
    [['www', 2222]],
  )
})

test('what a snapshot has brought shows though something fails after it, and an edit undoes none of it', async t => {
  const [a, b] = await devicesOfOneAccount(t, 2)
  const web = await addHost(a, 'web')
  await syncInTurn(a, b)
  await a.hosts.updateHost(web, { name: 'www' })
  await syncInTurn(a)
  let isApplied = false
  b.afterCall = name => (isApplied ||= name === 'sync_apply')
  b.beforeCall = name => {
    if (!isApplied || name !== 'cache_execute_sql') return
    b.afterCall = b.beforeCall = undefined
    throw Error('The disk fails')
  }
  assert.equal((await b.sync()).failure, 'The disk fails')
  await b.hosts.updateHost(web, { port: 2222 })
  await syncInTurn(b, a)
  assert.deepEqual([namesOn(b), namesOn(a)], [['www'], ['www']])
})

test('an answer that decides nothing changes no row and leaves the queue as it is', async t => {
  const [a] = await devicesOfOneAccount(t, 1)
  await addHost(a, 'synced')
  await syncInTurn(a)
  cutOff(a)
  await addHost(a, 'waiting')
  const lists = { cursor: 9, deletedIds: [], folders: [], vaultKeys: [], identities: [], fingerprints: [] }
  for (const [status, body] of [
    [200, '<html>'],
    [500, '{"error":"down"}'],
    [204, ''],
    [200, JSON.stringify(lists)],
    [200, JSON.stringify({ ...lists, hosts: { 0: 'no list' } })],
    [200, JSON.stringify({ ...lists, hosts: Array(1_000_001).fill(0) })],
  ]) {
    a.line.fault = () => ({ status, body })
    const { failure, pending, kept } = await a.sync()
    const outcome = [failure !== '', pending, kept, namesOn(a)]
    assert.deepEqual(outcome, [true, 1, 0, ['synced', 'waiting']], body.slice(0, 100))
  }
})

test('a change that cannot be signed holds up no other', async t => {
  const [a, b] = await devicesOfOneAccount(t, 2)
  cutOff(a)
  const ids = [await addHost(a, 'stuck'), await addHost(a, 'free')]
  await a.sync() // or one that is signed already would still go out
  a.beforeCall = (name, { entryId }) => {
    if (name === 'km_sign_entry' && entryId === ids[0]) throw 'refused'
  }
  mend(a)
  assert.equal((await a.sync()).pending, 1)
  await syncInTurn(b)
  assert.deepEqual(namesOn(b), ['free'])
})

test('what a server has lost or set back is kept aside, and what it refuses can stay on the device', async t => {
  const [a] = await devicesOfOneAccount(t, 1)
  const old = await addHost(a, 'yesterday')
  await syncInTurn(a)
  const backup = a.line.requests.findLast(request => isPull(request) && request.status === 200).answer
  await a.hosts.updateHost(old, { name: 'today' })
  await addHost(a, 'new')
  await syncInTurn(a)
  a.line.fault = request =>
    isPull(request) ? { status: 200, body: backup } : { status: 413, body: '{"error":"Too large."}' }
  await addHost(a, 'huge')
  await syncInTurn(a, a)
  const copies = await copiesOn(a)
  const names = await keptNamesOn(a)
  assert.deepEqual(copies.map(({ reason, lastError }, i) => [names[i], reason, lastError]).sort(), [
    ['huge', 'refused', 'Too large.'],
    ['new', 'server_behind', null],
    ['today', 'server_behind', null],
  ])
  await decide(a, 'discardCopy', copies[names.indexOf('huge')])
  assert.deepEqual([(await a.sync()).deviceOnly, namesOn(a)], [1, ['huge', 'yesterday']])
})

test('a version that a server lost takes the place of a later one only after a question, whatever the clocks say', async t => {
  const [a, b] = await devicesOfOneAccount(t, 2)
  const id = await addHost(a, 'old')
  await syncInTurn(a)
  const backup = a.line.requests.findLast(request => isPull(request) && request.status === 200).answer
  await a.hosts.updateHost(id, { name: 'new' })
  await syncInTurn(a, b)
  cutOff(b)
  await b.hosts.updateHost(id, { name: 'made before that copy' })
  a.line.fault = request => isPull(request) && { status: 200, body: backup }
  await syncInTurn(a)
  const [copy] = await copiesOn(a)
  assert.deepEqual(await a.keptCopies.effectOf(copy), {})
  mend(a)
  mend(b)
  await syncInTurn(b, a)
  assert.deepEqual(namesOn(a), ['made before that copy'])
  assert.ok((await a.keptCopies.effectOf(copy)).replaced)
})

test('a server that turns an entry back and forth has each version kept aside once', async t => {
  const [a] = await devicesOfOneAccount(t, 1)
  const id = await addHost(a, 'old')
  await addHost(a, 'same')
  await syncInTurn(a)
  await a.hosts.updateHost(id, { name: 'new' })
  await syncInTurn(a)
  const answers = a.line.requests.filter(request => isPull(request) && request.status === 200).slice(-2)
  const served = answers.map(({ answer }) => JSON.parse(answer))
  let count = 0
  a.line.fault = request => {
    if (!isPull(request)) return
    const snapshot = served[count++ % 2]
    for (const host of snapshot.hosts) Object.assign(host, { syncedAt: 1000 - count, sortOrder: count })
    return { status: 200, body: JSON.stringify({ ...snapshot, cursor: snapshot.cursor + count }) }
  }
  await syncInTurn(a, a, a, a, a, a)
  assert.deepEqual((await keptNamesOn(a)).sort(), ['new', 'old'])

  // One that was restored is lost again with the next turn, unless it is kept again.
  const turnBack = a.line.fault
  mend(a)
  await syncInTurn(a)
  await decide(a, 'restoreCopy', (await copiesOn(a))[(await keptNamesOn(a)).indexOf('new')])
  await syncInTurn(a)
  assert.deepEqual([namesOn(a), await keptNamesOn(a)], [['new', 'same'], ['old']])
  a.line.fault = turnBack
  await syncInTurn(a, a)
  assert.deepEqual((await keptNamesOn(a)).sort(), ['new', 'old'])
})

test("a damaged record, or one that is not the account's, takes the place of none that opens", async t => {
  const [a] = await devicesOfOneAccount(t, 1)
  const torn = await addHost(a, 'torn')
  const foreign = await addHost(a, 'foreign')
  const misplaced = await addHost(a, 'misplaced')
  await a.folders.createFolder('kept folder', null)
  await syncInTurn(a)
  a.line.afterServer = request => {
    if (!isPull(request) || request.status !== 200) return
    const snapshot = JSON.parse(request.answer)
    const damage = {
      [torn]: record => (record.encryptedPayload = btoa('x'.repeat(64))),
      [foreign]: record => (record.userId = 'somebody'),
      [misplaced]: record => (record.personalWorkspaceId = 'elsewhere'),
    }
    for (const record of snapshot.hosts) {
      damage[record.id]?.(record)
      record.syncedAt += 1e6
    }
    request.answer = JSON.stringify(snapshot)
  }
  await addHost(a, 'new')
  await syncInTurn(a)
  assert.equal(a.status.useSyncStatus.getState().unreadable, 2)
  assert.deepEqual(namesOn(a), ['misplaced', 'new', 'torn'])
  assert.deepEqual(await keptNamesOn(a), ['foreign'])
  assert.equal(a.hosts.useHosts.getState().folders.size, 1)

  a.line.afterServer = () => {}
  for (const copy of await copiesOn(a)) await decide(a, 'restoreCopy', copy)
  assert.deepEqual(namesOn(a), ['foreign', 'misplaced', 'new', 'torn'])
})

test('a malformed record costs only itself, and the rest of the vault goes on syncing', async t => {
  const [a, b] = await devicesOfOneAccount(t, 2)
  const known = await addHost(a, 'known')
  await syncInTurn(a, b)
  const malformed = [
    ['updatedAt', ''],
    ['createdAt', 1e300],
    ['encryptedCek', null],
    ['payloadAad', '\ud800'],
    ['payloadNonce', JSON.parse('['.repeat(100) + ']'.repeat(100))],
  ]
  await addHost(a, 'good')
  await syncInTurn(a)
  b.line.afterServer = request => {
    if (!isPull(request) || request.status !== 200) return
    const snapshot = JSON.parse(request.answer)
    const host = snapshot.hosts.find(({ id }) => id !== known)
    snapshot.hosts = [
      ...snapshot.hosts.map(one => (one.id === known ? { ...one, cekVersion: '1' } : one)),
      ...malformed.map(([name, value], i) => ({ ...host, id: `bad ${i}`, [name]: value })),
      { ...host, id: 'odd place', favorite: 'yes', folderId: 7, lastUsedAt: {} },
      host,
      null,
    ]
    snapshot.fingerprints = [{ ...host, hostnameHash: 'a'.repeat(64) }] // with the id of another entry
    snapshot.settings = { id: 5 }
    request.answer = JSON.stringify(snapshot)
  }
  const { failure, unreadable } = await b.sync()
  assert.deepEqual([failure, unreadable, namesOn(b)], ['', malformed.length + 6, ['good', 'known']])

  b.line.afterServer = () => {}
  assert.equal((await b.sync()).unreadable, 0)
})

test('entries of a device go to the server once it syncs them, and only what changed is opened', async t => {
  const [a, b] = await devicesOfOneAccount(t, 2)
  const trust = device =>
    device.fingerprints.upsertFingerprint({
      userId: a.userId,
      hostname: 'web',
      port: 22,
      fingerprint: 'SHA256:x',
      algorithm: 'sha256',
    })
  await a.mode.keepNewEntriesHere(a.engine.currentRun())
  const ids = [await addHost(a, 'one'), await addHost(a, 'two')]
  await a.folders.createFolder('folder', null)
  await a.entries.createEntry('identity', { label: 'me', username: 'root', password: 'secret' })
  await Promise.all([a, b].map(trust))
  await syncInTurn(a, b, a)
  assert.deepEqual(namesOn(b), [])

  await a.mode.syncAllEntries(a.engine.currentRun())
  await syncInTurn(a, b)
  const counts = device => [
    hostsOf(device).length,
    device.hosts.useHosts.getState().folders.size,
    device.entries.useVault.getState().entries.size,
    device.fingerprints.useFingerprints.getState().fingerprints.size,
  ]
  assert.deepEqual([counts(a), counts(b), await keptNamesOn(a)], [[2, 1, 1, 1], [2, 1, 1, 1], ['web']])

  await b.hosts.placeHosts([ids[1]], { lastUsedAt: 5 })
  await a.hosts.updateHost(ids[0], { name: 'first' })
  await a.hosts.placeHosts([ids[1]], { favorite: true })
  await syncInTurn(a)
  b.calls.length = 0
  const opened = []
  b.beforeCall = (_, { opens, hostIds }) => void (opens && opened.push(hostIds))
  await syncInTurn(b, b)
  const counted = name => b.calls.filter(call => call === name).length
  assert.deepEqual(opened, [[ids[0]]])
  assert.equal(counted('sync_apply'), 1)
  const { favorite, lastUsedAt } = b.hosts.knownHost(ids[1])
  assert.deepEqual([favorite, lastUsedAt], [true, 5])
})

test('a vault passes through the page in small pieces, however large it is', async t => {
  const [a, b] = await devicesOfOneAccount(t, 2)
  const notes = 'x'.repeat(100_000)
  for (let i = 0; i < 12; ++i) {
    await a.entries.createEntry('identity', { label: `${i}`, username: 'me', password: 'x', notes })
    await a.hosts.updateHost(await addHost(a, `${i}`), { notes })
  }
  await syncInTurn(a)
  let largest = 0
  const note = (_, value) => void (largest = Math.max(largest, JSON.stringify(value ?? null).length))
  Object.assign(b, { beforeCall: note, afterCall: note })
  await syncInTurn(b)
  await b.restart()
  assert.deepEqual([hostsOf(b).length, b.entries.useVault.getState().entries.size], [12, 12])
  assert.ok(largest < 1e6, `${largest} characters`)
})

test("settings come down the first time, and later each device's own changes go up", async t => {
  const devices = await devicesOfOneAccount(t, 2)
  const [a, b] = devices
  const change = async (device, values) => {
    for (const [key, value] of Object.entries(values)) await device.settings.changeSetting(key, value)
  }
  const valuesOf = device =>
    ['startPage', 'sshKeepalive', 'sshHostKeyPolicy'].map(
      key => device.settings.useSettingsStore.getState()[key],
    )
  await change(a, { startPage: 'vault', sshHostKeyPolicy: 'refuse', settingsSync: true })
  await syncInTurn(a)
  await change(b, { startPage: 'sftp', settingsSync: true })
  await syncInTurn(b)
  assert.deepEqual(valuesOf(b), ['vault', '30s', 'password'])

  await Promise.all([change(a, { startPage: 'hosts' }), change(b, { sshKeepalive: 'off' })])
  await syncInTurn(a, b, a)
  assert.deepEqual(devices.map(valuesOf), [
    ['hosts', 'off', 'refuse'],
    ['hosts', 'off', 'password'],
  ])
})

test('what nobody has chosen on a new computer replaces nothing that was chosen on the old one', async t => {
  const [old, fresh] = await devicesOfOneAccount(t, 2)
  const settingsOf = device => device.settings.useSettingsStore.getState()
  const change = (device, key, value) => device.settings.changeSetting(key, value)
  const { terminal } = settingsOf(old)
  await change(old, 'startPage', 'vault')
  await change(old, 'terminal', { ...terminal, fontSize: 11, scrollback: 50_000 })
  await change(fresh, 'terminal', { ...terminal, fontSize: 16 })
  for (const device of [fresh, old]) {
    await change(device, 'settingsSync', true)
    await syncInTurn(device)
  }
  const both = () => [old, fresh].map(settingsOf).map(({ startPage, terminal }) => ({ startPage, terminal }))
  const chosen = { startPage: 'vault', terminal: { ...terminal, fontSize: 16, scrollback: 50_000 } }
  await syncInTurn(fresh)
  assert.deepEqual(both(), [chosen, chosen])

  await change(old, 'startPage', 'hosts') // as it was at first
  await syncInTurn(old, fresh)
  assert.deepEqual(both(), Array(2).fill({ ...chosen, startPage: 'hosts' }))
})

test('only the server says that a session has ended', async t => {
  const email = `${randomUUID()}@example.org`
  const a = await (await newDevice(t, standIn)).signUpAs(email)
  const hasEnded = async () => (await a.sync(), a.server.useServerStore.getState().sessionEnd)
  a.line.fault = request => isPull(request) && { status: 401 }
  assert.equal(await hasEnded(), undefined)
  mend(a)
  await standIn.test('account', { email, action: 'end-sessions' })
  assert.equal(await hasEnded(), 'revoked')
})
