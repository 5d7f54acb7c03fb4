import assert from 'node:assert/strict'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { test } from 'node:test'

import { newDevice, password } from './device.mjs'
import { failsWith, newPeople, standIn, trust } from './people.mjs'
import { addHost, cutOff, keptNamesOn, mend, namesOn, syncInTurn } from './steps.mjs'

const sharesOn = person => person.shares.currentShares()
const stateOn = person => person.shareStore.useShares.getState()

async function refresh(...people) {
  for (const person of people) await sharesOn(person).refresh()
}

/** Gives the share's id. */
async function share(owner, entry, person) {
  await sharesOn(owner).share(entry, person.email)
  await refresh(person)
  const [{ id }] = stateOn(person).invitations
  await sharesOn(person).accept(id)
  await refresh(owner, person)
  return id
}

test('a shared host follows its owner, and whoever stays gets its new key when another share ends', async t => {
  const [a, b, c] = await newPeople(t, 3)
  const entry = { entryId: await addHost(a, 'web'), entityType: 'host' }
  const toB = await share(a, entry, b)
  await share(a, entry, c)
  assert.ok(a.notices().includes(`${b.email} now has web`))

  await a.hosts.updateHost(entry.entryId, { authType: 'password', password: 'new' })
  await syncInTurn(a)
  await refresh(b)
  cutOff(b)
  await b.restart()
  assert.equal(
    (await b.call('host_get_data', { hostId: entry.entryId, includePassword: true })).password,
    'new',
  )
  assert.equal(b.teamStore.canWrite(b.hosts.knownHost(entry.entryId).teamId), false)
  mend(b)

  const wrap = async () => (await a.records.find('cache_encrypted_host', entry.entryId)).encryptedCek
  const before = await wrap()
  const known = [`person_email:${a.userId}:${c.userId}`]
  await a.records.query('DELETE FROM cache_metadata WHERE key = ?1', known) // as if another device had given c the key
  await sharesOn(a).stopSharing(entry, toB)
  assert.deepEqual(await a.records.query('SELECT value FROM cache_metadata WHERE key = ?1', known), [
    { value: c.email },
  ])
  await a.hosts.updateHost(entry.entryId, { name: 'www' })
  await syncInTurn(a)
  await refresh(b, c)
  assert.deepEqual([namesOn(b), await b.call('host_list_cached'), namesOn(c)], [[], [], ['www']])
  assert.notEqual(await wrap(), before)

  await standIn.test('lie', { lie: 'old-share-list', email: a.email })
  await failsWith(sharesOn(a).share(entry, b.email), /^An older share list than this account saw/)
})

test('an entry gets its new key though the account of somebody who has it is gone', async t => {
  const [a, b, c] = await newPeople(t, 3)
  const entry = { entryId: await addHost(a, 'web'), entityType: 'host' }
  const [toB, toC] = [await share(a, entry, b), await share(a, entry, c)]
  const wrap = async () => (await a.records.find('cache_encrypted_host', entry.entryId)).encryptedCek
  const before = await wrap()
  a.line.fault = ({ path }) =>
    path === `/api/shares/${toC}/recipient-key` && { status: 404, body: '{"code":"NOT_FOUND"}' }
  await sharesOn(a).stopSharing(entry, toB)
  assert.notEqual(await wrap(), before)
  assert.equal(stateOn(a).failures.get(entry.entryId), undefined)
})

test('ending a share is no change of the entry that could meet one of another device', async t => {
  const [a, b] = await newPeople(t, 2)
  const other = await (await newDevice(t, standIn, trust)).signInAs(a.email)
  const entry = { entryId: await addHost(a, 'web'), entityType: 'host' }
  const toB = await share(a, entry, b)
  await syncInTurn(a, other)
  cutOff(a)
  await failsWith(sharesOn(a).stopSharing(entry, toB), /^The server could not be reached/)
  await other.hosts.updateHost(entry.entryId, { name: 'db' })
  await syncInTurn(other)
  mend(a)
  await syncInTurn(a)
  await other.hosts.updateHost(entry.entryId, { name: 'gate' })
  await syncInTurn(other)
  await sharesOn(a).stopSharing(entry, toB)
  await syncInTurn(a)
  await refresh(b)
  assert.deepEqual([namesOn(a), await keptNamesOn(a), namesOn(b)], [['gate'], [], []])
})

test('a server can neither keep the old key of an ended share in use nor have new ones made without end', async t => {
  const [a, b] = await newPeople(t, 2)
  const entry = { entryId: await addHost(a, 'web'), entityType: 'host' }
  const toB = await share(a, entry, b)
  const wrap = async () => (await a.records.find('cache_encrypted_host', entry.entryId)).encryptedCek
  const before = await wrap()
  a.line.afterServer = request => {
    if (request.path === '/api/shares') request.answer = JSON.stringify({ sent: [], received: [] })
  }
  await sharesOn(a).stopSharing(entry, toB)
  const renewed = await wrap()
  assert.notEqual(renewed, before)

  a.line.afterServer = () => {}
  await standIn.test('lie', { lie: 'old-share-list', email: a.email })
  do {
    await new Promise(resolve => setTimeout(resolve, 200))
    await refresh(a)
  } while (!stateOn(a).failures.get(entry.entryId))
  assert.match(stateOn(a).failures.get(entry.entryId), /^An older share list than this account saw/)
  assert.equal(await wrap(), renewed)

  a.line.afterServer = request =>
    (request.answer = request.answer.replace(/"rotationDue":true/g, '"rotationDue":false'))
  await refresh(a)
  assert.equal(await wrap(), renewed)
})

test('when a server is restored from a backup, whoever was out by then gets nothing new', async t => {
  const [a, b] = await newPeople(t, 2)
  const other = await (await newDevice(t, standIn, trust)).signInAs(a.email)
  const entry = { entryId: await addHost(a, 'web'), entityType: 'host' }
  const toB = await share(a, entry, b)
  const wrapOn = async device =>
    (await device.records.find('cache_encrypted_host', entry.entryId)).encryptedCek
  const passwordOn = async device =>
    (await device.call('host_get_data', { hostId: entry.entryId, includePassword: true })).password

  const before = await wrapOn(a)
  await standIn.test('backup', {})
  await sharesOn(a).stopSharing(entry, toB)
  await syncInTurn(a, other)
  await refresh(other, b)
  assert.deepEqual(namesOn(b), [])
  await standIn.test('restore', {})
  await refresh(b)
  assert.deepEqual(namesOn(b), ['web'])

  await refresh(a)
  await syncInTurn(a)
  await a.hosts.updateHost(entry.entryId, { authType: 'password', password: 'new' })
  await syncInTurn(a)
  await refresh(b)
  assert.notEqual(await passwordOn(b), 'new')
  assert.match(stateOn(a).failures.get(entry.entryId), /^An older share list than this account saw/)

  const renewed = await wrapOn(a)
  assert.notEqual(renewed, before)
  await a.restart()
  await refresh(a, other)
  await syncInTurn(other, a)
  assert.deepEqual([await wrapOn(a), await wrapOn(other), await passwordOn(other)], [renewed, renewed, 'new'])
})

test('after a restored server a share goes on, though an earlier one of its entry had ended', async t => {
  const [a, b, c] = await newPeople(t, 3)
  const entry = { entryId: await addHost(a, 'web'), entityType: 'host' }
  const toB = await share(a, entry, b)
  await share(a, entry, c)
  await sharesOn(a).stopSharing(entry, toB)
  await refresh(a, c)
  await standIn.test('backup', {})
  await sharesOn(a).share(entry, b.email)
  await standIn.test('restore', {})
  await refresh(a)
  assert.match(stateOn(a).failures.get(entry.entryId), /^An older share list than this account saw/)
  await a.hosts.updateHost(entry.entryId, { name: 'www' })
  await syncInTurn(a)
  await refresh(c)
  assert.deepEqual(namesOn(c), ['www'])
})

test('an entry that was shared, deleted and brought back from a backup can be shared again', async t => {
  const [a, b] = await newPeople(t, 2)
  const entry = { entryId: await addHost(a, 'gate'), entityType: 'host' }
  // What others still name comes back under its id.
  const behind = { name: 'web', host: '10.0.0.2', port: 22, username: 'root', authType: 'none' }
  await a.hosts.createHost({ ...behind, jumpHostIds: [entry.entryId] }, null)
  await share(a, entry, b)
  const folder = mkdtempSync(`${tmpdir()}/shares-`)
  t.after(() => rmSync(folder, { recursive: true }))
  const passwords = { password: 'a long password', accountPassword: password }
  const { contents } = await a.exporting.sealBackup(a.userId, 'all', passwords)
  writeFileSync(`${folder}/exported`, contents)
  await a.folders.removeRecords([entry.entryId])
  await syncInTurn(a)
  await refresh(b)
  assert.deepEqual(namesOn(b), [])

  const opened = await a.importing.openBackup(a.userId, `${folder}/exported`, passwords.password)
  await a.importing.storeImport(opened, 'synced')
  await syncInTurn(a)
  await share(a, entry, b)
  // It came back with a new key, which its owner's devices first put into the list.
  do {
    await new Promise(resolve => setTimeout(resolve, 200))
    await refresh(a, b)
  } while (stateOn(a).sent[0].rotationDue && !stateOn(a).failures.get(entry.entryId))
  await refresh(a, b)
  assert.deepEqual([stateOn(a).failures.get(entry.entryId), namesOn(b)], [undefined, ['gate']])
})

test("a share that can't be read stays as it is, and the others go on", async t => {
  const [a, b] = await newPeople(t, 2)
  const torn = { entryId: await addHost(a, 'torn'), entityType: 'host' }
  const whole = { entryId: await addHost(a, 'whole'), entityType: 'host' }
  for (const entry of [torn, whole]) await share(a, entry, b)
  assert.deepEqual(namesOn(b), ['torn', 'whole'])
  await a.hosts.updateHost(whole.entryId, { name: 'changed' })
  await syncInTurn(a)

  const isTorn = ({ entryId }) => entryId === torn.entryId
  a.line.afterServer = b.line.afterServer = request => {
    if (request.path !== '/api/shares' || request.method !== 'GET') return
    const { sent, received } = JSON.parse(request.answer)
    for (const one of sent.filter(isTorn)) one.shares = [{ id: 7 }, null]
    for (const one of received.filter(isTorn)) one.entry = null
    request.answer = JSON.stringify({ sent: [null, ...sent], received: [null, ...received] })
  }
  await refresh(a, b)
  assert.deepEqual(namesOn(b), ['changed', 'torn'])
  assert.match(stateOn(a).failures.get(torn.entryId), /can't be read/)
  await failsWith(sharesOn(a).share(torn, b.email), /can't be read/)

  const wish = { ids: [whole.entryId], to: null, folderId: null, isMove: false, withSignIn: true }
  for (const list of ['[', '{}', '{"recipients":[null]}', '{"recipients":[]}'.padEnd(1_000_001)]) {
    a.line.afterServer = request => {
      if (request.path !== '/api/shares' || request.method !== 'GET') return
      const { sent, received } = JSON.parse(request.answer)
      for (const one of sent.filter(isTorn)) one.shareList.list = list
      request.answer = JSON.stringify({ sent, received })
    }
    await refresh(a)
    assert.match(stateOn(a).failures.get(torn.entryId), /can't be read/)
    await a.copyPlan.planCopy(wish) // looks at the recipients of all shared entries
  }
})

test('an identity is sealed for no false key, and its recipient can remove it', async t => {
  const [a, b] = await newPeople(t, 2)
  const { entryId } = await a.entries.createEntry('identity', {
    label: 'me',
    username: 'root',
    password: 'secret',
  })
  const labelsOn = person =>
    [...person.entries.useVault.getState().entries.values()].map(({ label }) => label)
  await standIn.test('lie', { lie: 'swap-key', email: b.email })
  const id = await share(a, { entryId, entityType: 'identity' }, b)
  assert.match(stateOn(a).failures.get(id), /^velith could not confirm this person's keys/)
  assert.deepEqual(labelsOn(b), [])

  await standIn.test('lie', { lie: 'none' })
  await refresh(a, b)
  assert.deepEqual(labelsOn(b), ['me'])
  await sharesOn(b).remove(id)
  assert.deepEqual(labelsOn(b), [])
  do {
    await new Promise(resolve => setTimeout(resolve, 200))
    await refresh(a)
  } while (stateOn(a).sent[0].rotationDue && !stateOn(a).failures.get(entryId))
  assert.deepEqual([stateOn(a).failures.get(entryId), labelsOn(a)], [undefined, ['me']])
  assert.equal(
    await a.shareLists.addressHash(' Ann@Example.ORG '),
    'f5dbd55c3ca11ebe627eadd3a7e95b65271d8ac8219f354013538ff3bc985471',
  )
})
