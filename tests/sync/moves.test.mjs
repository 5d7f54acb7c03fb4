// However a move to another vault ends, the entry is there once, with its password.
import assert from 'node:assert/strict'
import { test } from 'node:test'

import { newDevice } from './device.mjs'
import { act, catchUp, join, newPeople, runOf, standIn, trust, versionOn } from './people.mjs'
import { copiesOn, cutOff, hostsOf, isPull, keptNamesOn, mend, namesOn, syncInTurn } from './steps.mjs'

const table = 'cache_encrypted_host'

const addSecretHost = async (person, folderId = null) =>
  (
    await person.hosts.createHost(
      { name: 'web', host: '10.0.0.1', port: 22, username: 'root', authType: 'password', password: 'secret' },
      folderId,
    )
  ).id

/** In one batch, with the removal of these folders. */
const move = (person, ids, teamId, emptied = []) =>
  person.rows.changeRows(runOf(person), async () => {
    const { findAll, moving, removing, resealedFor, runBatch } = person.records
    const moves = (await findAll(table, ids)).map(async row =>
      moving(table, row, await resealedFor(teamId, table, row), teamId, { folderId: null }),
    )
    const removals = emptied.map(id => removing('cache_encrypted_folder', id))
    await runBatch([...(await Promise.all(moves)), ...removals])
  })

/** What the person has of each host: its name, its team and its password. */
const seenOn = person =>
  Promise.all(
    hostsOf(person).map(async ({ id, name, teamId }) => [
      name,
      teamId ?? null,
      (await person.call('host_get_data', { hostId: id, includePassword: true })).password,
    ]),
  )

/** Two people in a team, and a host that the first one has of their own. */
async function newScene(t) {
  const [a, b] = await newPeople(t, 2)
  const teamId = await act(b, 'createTeam', 'Ops')
  await join(b, teamId, a, 'admin')
  const id = await addSecretHost(a)
  await catchUp(a, b)
  return { a, b, teamId, id }
}

const secondDeviceOf = async (t, { email }) => (await newDevice(t, standIn, trust)).signInAs(email)

test('a moved host keeps its id, and everybody in the new vault opens it', async t => {
  const { a, b, teamId, id } = await newScene(t)
  await move(a, [id], teamId)
  await catchUp(a, b)
  const there = [['web', teamId, 'secret']]
  assert.deepEqual([await seenOn(a), await seenOn(b), hostsOf(b)[0].id], [there, there, id])

  await move(a, [id], null)
  await catchUp(a, b)
  assert.deepEqual([await seenOn(a), await seenOn(b)], [[['web', null, 'secret']], []])
  assert.equal((await a.sync()).kept, 0)
})

test('what somebody moves to a team that has removed them stays theirs, and so does what they changed in it', async t => {
  for (const hearsFirst of ['the sync', 'the teams']) {
    const { a, b, teamId, id } = await newScene(t)
    cutOff(a)
    await move(a, [id], teamId)
    await a.hosts.updateHost(id, { name: 'www', password: 'newer' })
    await act(b, 'removeMember', teamId, a.userId)
    mend(a)
    if (hearsFirst === 'the sync') await a.sync()
    await catchUp(a)
    await a.restart()
    assert.deepEqual(await seenOn(a), [['web', null, 'secret']], hearsFirst)
    assert.deepEqual(await keptNamesOn(a), ['www'])
  }
})

test('a server that refuses the move leaves the entry where it stood, in its folder', async t => {
  const { a, b, teamId } = await newScene(t)
  const outer = await a.folders.createFolder('outer', null)
  const inner = await a.folders.createFolder('inner', outer.id)
  const ids = [await addSecretHost(a, inner.id), await addSecretHost(a, inner.id)]
  await a.sync()
  const before = await a.records.snapshot([table, 'cache_encrypted_folder'])
  a.line.fault = ({ method, body }) =>
    method === 'PUT' &&
    body.includes(teamId) && {
      status: 422,
      body: '{"code":"REFUSED","error":"It belongs to another vault."}',
    }
  await move(a, ids, teamId, [inner.id, outer.id])
  const { failure, kept, pending } = await a.sync()
  assert.deepEqual([failure, kept, pending], ['', 0, 0])
  assert.deepEqual(await a.records.snapshot([table, 'cache_encrypted_folder']), before)
  assert.ok(a.notices().includes('web and web were not moved to Ops'))
  await catchUp(b)
  assert.deepEqual(await seenOn(b), [])
})

test('an entry that was changed elsewhere first stays there as it is by now, and the person is told', async t => {
  const { a, teamId, id } = await newScene(t)
  const other = await secondDeviceOf(t, a)
  const told = device => device.notices().filter(title => /moved/.test(title))

  // One's own edit from before the move is kept aside, as without the move.
  cutOff(a)
  await a.hosts.updateHost(id, { name: 'w3' })
  await move(a, [id], teamId)
  await other.hosts.updateHost(id, { password: 'newer' })
  await syncInTurn(other)
  mend(a)
  await syncInTurn(a, other)
  for (const device of [a, other]) assert.deepEqual(await seenOn(device), [['web', null, 'newer']])
  assert.deepEqual(await keptNamesOn(a), ['w3'])
  assert.deepEqual(told(a), ['w3 was changed elsewhere first and was not moved to Ops'])

  // Two devices move it to two teams.
  const second = await act(a, 'createTeam', 'Dev')
  await catchUp(a, other)
  cutOff(a)
  await move(a, [id], teamId)
  await move(other, [id], second)
  await syncInTurn(other)
  mend(a)
  await syncInTurn(a, other)
  for (const device of [a, other]) assert.deepEqual(await seenOn(device), [['web', second, 'newer']])
  assert.equal(told(a).at(-1), 'web was changed elsewhere first and was not moved to Ops')
  assert.equal((await a.sync()).kept, 1)

  // It is deleted while it moves.
  cutOff(a)
  await move(a, [id], teamId)
  await other.folders.removeRecords([id])
  await syncInTurn(other)
  mend(a)
  await syncInTurn(a, other)
  assert.deepEqual([namesOn(a), (await keptNamesOn(a)).sort()], [[], ['w3', 'web']])
})

test('a lost answer, a kill and new keys of both teams leave the move as it is', async t => {
  const { a, b, teamId, id } = await newScene(t)
  const [c] = await newPeople(t, 1)
  const second = await act(b, 'createTeam', 'Dev')
  await join(b, second, a, 'admin')
  const renew = async team => {
    const version = await versionOn(b, team)
    await act(b, 'invite', team, c.email, 'viewer')
    await act(b, 'removeMember', team, c.userId)
    assert.equal(await versionOn(b, team), version + 1)
  }
  for (const fault of ['cut', 'lose-answer']) {
    a.line.fault = ({ method }) => method === 'PUT' && fault
    for (const target of [teamId, second]) {
      await move(a, [id], target)
      await a.sync()
      await renew(teamId)
      await a.restart()
    }
    await renew(second)
    mend(a)
    await catchUp(a, b)
    for (const person of [a, b]) assert.deepEqual(await seenOn(person), [['web', second, 'secret']], fault)
    assert.deepEqual([await copiesOn(a), (await a.sync()).pending], [[], 0], fault)
    await move(a, [id], null)
    await catchUp(a, b)
  }
})

test('the move has arrived, its answer is lost, and the team removes who made it: they keep a copy', async t => {
  const { a, b, teamId, id } = await newScene(t)
  a.line.fault = ({ method }) => method === 'PUT' && 'lose-answer'
  await move(a, [id], teamId)
  await a.sync()
  await act(b, 'removeMember', teamId, a.userId)
  mend(a)
  await catchUp(a, b)
  assert.deepEqual([await seenOn(b), await seenOn(a)], [[['web', teamId, 'secret']], []])
  assert.deepEqual(await keptNamesOn(a), ['web'])
})

test('colleagues never get a host before its key, identity and jump host', async t => {
  const { a, teamId } = await newScene(t)
  const key = await a.call('ssh_generate_keypair', { keyType: 'ed25519' })
  a.teamStore.chooseTeam(a.userId, teamId)
  cutOff(a)
  const host = { port: 22, username: 'root', authType: 'none' }
  const inner = await a.hosts.createHost({ ...host, name: 'inner', host: '10.0.0.1' }, null)
  const outer = await a.hosts.createHost({ ...host, name: 'outer', host: '10.0.0.2' }, null)
  const { entryId: identity } = await a.entries.createEntry('identity', { label: 'me', username: 'root' })
  const { entryId: keyId } = await a.entries.createEntry('ssh-key', { label: 'key', ...key })
  await a.hosts.updateHost(inner.id, { jumpHostIds: [outer.id] })
  mend(a)
  a.line.requests.length = 0
  await a.sync()
  const sent = a.line.requests.filter(({ method, status }) => method === 'PUT' && status === 200)
  const ids = [...new Set(sent.map(({ path }) => path.split('/').at(-1)))]
  assert.deepEqual(ids, [keyId, identity, outer.id, inner.id])
})
