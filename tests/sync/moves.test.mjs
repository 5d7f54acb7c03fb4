// However a move to another vault ends, the entry is there once, with its password.
import assert from 'node:assert/strict'
import { randomInt } from 'node:crypto'
import { test } from 'node:test'

import { newDevice } from './device.mjs'
import { act, catchUp, failsWith, join, newPeople, runOf, standIn, trust, versionOn } from './people.mjs'
import {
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

const table = 'cache_encrypted_host'

const addSecretHost = async (person, folderId = null) =>
  (
    await person.hosts.createHost(
      { name: 'web', host: '10.0.0.1', port: 22, username: 'root', authType: 'password', password: 'secret' },
      folderId,
    )
  ).id

/** Of any kind, in one batch with the removal of these folders. */
const move = (person, ids, teamId, emptied = []) =>
  person.rows.changeRows(runOf(person), async () => {
    const { findAll, moving, removingFollower, resealedFor, runBatch } = person.records
    const tables = ['cache_encrypted_host', 'cache_encrypted_keys', 'cache_encrypted_identity']
    const rows = await Promise.all(
      tables.map(async table => (await findAll(table, ids)).map(row => [table, row])),
    )
    const moves = rows
      .flat()
      .map(async ([table, row]) => moving(table, row, await resealedFor(teamId, table, row), teamId, {}))
    const removals = emptied.map(id => removingFollower('cache_encrypted_folder', id))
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
    const own = await act(a, 'createTeam', 'Dev')
    cutOff(a)
    await a.mode.keepNewEntriesHere(runOf(a))
    const neverSynced = await addSecretHost(a)
    await move(a, [neverSynced], own)
    await move(a, [id, neverSynced], teamId)
    await a.hosts.updateHost(id, { name: 'www', password: 'newer' })
    await act(b, 'removeMember', teamId, a.userId)
    await a.sync() // The next round begins with what waits.
    mend(a)
    if (hearsFirst === 'the sync') await a.sync()
    await catchUp(a)
    await a.restart()
    assert.deepEqual(await keptNamesOn(a), ['www'], hearsFirst)
    // The first of the other host's two moves may have arrived.
    const here = ['web', null, 'secret']
    const seen = (await seenOn(a)).map(host => host.map(value => (value === own ? null : value)))
    assert.deepEqual(seen, [here, here], hearsFirst)
    assert.equal(a.hosts.knownHost(id).teamId, null)
  }
})

test('nothing is kept aside of the keys and jump hosts that were to come along into a lost team', async t => {
  for (const hearsFirst of ['the sync', 'the teams']) {
    const { a, b, teamId, id } = await newScene(t)
    const key = await a.call('ssh_generate_keypair', { keyType: 'ed25519' })
    const { entryId: sshKeyId } = await a.entries.createEntry('ssh-key', { label: 'key', ...key })
    const folder = await a.folders.createFolder('servers', null)
    const host = {
      name: 'inner',
      host: '10.0.0.2',
      port: 22,
      username: 'root',
      authType: 'publicKey',
      sshKeyId,
    }
    await a.hosts.createHost({ ...host, jumpHostIds: [id] }, folder.id)
    await syncInTurn(a)
    const kept = () => a.records.snapshot(['cache_encrypted_folder', table, 'cache_encrypted_keys'])
    const before = await kept()
    cutOff(a)
    const wish = { ids: [folder.id], isMove: true, to: teamId, folderId: null, withSignIn: true }
    await a.copying.runCopy(await a.copyPlan.planCopy(wish))
    assert.equal((await kept()).flat().length, before.flat().length + 2)
    await act(b, 'removeMember', teamId, a.userId)
    await a.sync()
    mend(a)
    if (hearsFirst === 'the sync') await a.sync()
    await catchUp(a)
    assert.deepEqual([await kept(), await copiesOn(a)], [before, []], hearsFirst)
  }
})

test('what somebody makes in a team that has removed them comes into their own vault', async t => {
  for (const hearsFirst of ['the sync', 'the teams']) {
    const { a, b, teamId, id } = await newScene(t)
    const { entryId: secretId } = await a.entries.createEntry('identity', { label: 'own', username: 'root' })
    a.teamStore.chooseTeam(a.userId, teamId)
    const { entryId: ofTeam } = await a.entries.createEntry('identity', { label: 'ops', username: 'root' })
    const oldHost = await addSecretHost(a)
    await catchUp(a, b)
    cutOff(a)
    const folder = await a.folders.createFolder('new', null)
    const { entryId: identityId } = await a.entries.createEntry('identity', {
      ...{ label: 'me', username: 'root', password: 'mine' },
    })
    const address = { host: '10.0.0.3', port: 22, username: 'root' }
    const withIdentity = { ...address, authType: 'identity' }
    await a.hosts.createHost({ ...withIdentity, name: 'db', identityId }, folder.id)
    await a.hosts.createHost({ ...withIdentity, name: 'log', identityId: ofTeam }, null)
    // Like a duplicate of a teammate's host that names somebody's own password and jump host.
    const trap = { ...withIdentity, name: 'trap', identityId: secretId, jumpHostIds: [id] }
    await a.hosts.createHost(trap, null)
    await a.hosts.createHost({ ...address, name: 'mail', authType: 'password', password: 'new' }, folder.id)
    await a.fingerprints.upsertFingerprint({
      ...{ userId: a.userId, teamId, hostname: '10.0.0.3', port: 22 },
      ...{ fingerprint: 'SHA256:x', algorithm: 'SHA256' },
    })
    await act(b, 'removeMember', teamId, a.userId)
    let isDiskFull = true
    a.beforeCall = (_, args) => {
      if (!isDiskFull || !JSON.stringify(args).includes('DELETE FROM cache_team_keys')) return
      isDiskFull = false
      throw 'The disk is full.'
    }
    mend(a)
    await (hearsFirst === 'the sync' ? a.sync() : catchUp(a).catch(() => {}))
    assert.equal(isDiskFull, false)
    await catchUp(a, b)
    const { hosts, folders } = a.hosts.useHosts.getState()
    const shown = [...hosts.values()].map(({ name, teamId, folderId, authType, identityId }) => [
      name,
      teamId ?? null,
      folders.get(folderId)?.name,
      authType,
      a.entries.useVault.getState().entries.get(identityId)?.label,
    ])
    assert.deepEqual(
      shown.sort(),
      [
        ['db', null, 'new', 'identity', 'me'],
        ['log', null, undefined, 'none', undefined],
        ['mail', null, 'new', 'password', undefined],
        ['trap', null, undefined, 'none', undefined],
        ['web', null, undefined, 'password', undefined],
      ],
      hearsFirst,
    )
    const { jumpHostIds } = hostsOf(a).find(({ name }) => name === 'trap')
    assert.deepEqual([jumpHostIds.length, jumpHostIds.includes(id)], [1, false])
    assert.deepEqual(
      (await seenOn(a))
        .map(([, , password]) => password)
        .filter(Boolean)
        .sort(),
      ['new', 'secret'],
    )
    assert.deepEqual([await copiesOn(a), (await a.sync()).pending], [[], 0])
    assert.ok(a.notices().some(title => /^(db|log|mail|me|trap)[\w, ]+ were not added to Ops$/.test(title)))
    const ofB = b.hosts.useHosts.getState()
    assert.deepEqual([[...ofB.hosts.keys()], ofB.unreadable], [[oldHost], []])
  }
})

test('what somebody makes in a team and moves elsewhere is there, though the team has removed them meanwhile', async t => {
  for (const hearsFirst of ['the sync', 'the teams']) {
    const { a, b, teamId } = await newScene(t)
    const own = await act(a, 'createTeam', 'Dev')
    cutOff(a)
    a.teamStore.chooseTeam(a.userId, teamId)
    const [moved, movedBack, passedOn] = [
      await addSecretHost(a),
      await addSecretHost(a),
      await addSecretHost(a),
    ]
    await move(a, [moved, movedBack], null)
    await move(a, [movedBack], teamId)
    await move(a, [passedOn], own)
    await act(b, 'removeMember', teamId, a.userId)
    mend(a)
    if (hearsFirst === 'the sync') await a.sync()
    await catchUp(a)
    await a.restart()
    await catchUp(a)
    const here = ['web', null, 'secret']
    const seen = (await seenOn(a)).sort(([, one], [, other]) => Number(!!one) - Number(!!other))
    assert.deepEqual(seen, [here, here, here, ['web', own, 'secret']], hearsFirst)
    assert.deepEqual([await copiesOn(a), (await a.sync()).pending], [[], 0], hearsFirst)
  }
})

test('a folder stays on the server while one of its hosts is still on the way', async t => {
  const { a, teamId } = await newScene(t)
  const folder = await a.folders.createFolder('servers', null)
  const ids = [await addSecretHost(a, folder.id), await addSecretHost(a, folder.id)]
  await a.sync()
  a.line.fault = ({ method, path }) =>
    method === 'PUT' && path.endsWith(ids[0]) && { status: 500, body: '{}' }
  await move(a, ids, teamId, [folder.id])
  await a.sync()
  const isDeleted = () =>
    a.line.requests.some(({ method, path }) => method === 'DELETE' && path.includes(folder.id))
  assert.equal(isDeleted(), false)
  mend(a)
  await a.sync()
  assert.equal(isDeleted(), true)
})

test('a server that refuses the move leaves the entry where it stood, in its folder', async t => {
  for (const isSynced of [true, false]) await refuseMove(t, isSynced)
})

async function refuseMove(t, isSynced) {
  const { a, b, teamId } = await newScene(t)
  if (!isSynced) await a.mode.keepNewEntriesHere(runOf(a))
  const outer = await a.folders.createFolder('outer', null)
  const inner = await a.folders.createFolder('inner', outer.id)
  const ids = [await addSecretHost(a, inner.id), await addSecretHost(a, inner.id)]
  await a.sync()
  const stored = async () =>
    (await a.records.snapshot([table, 'cache_encrypted_folder'])).map(rows =>
      rows.sort((one, other) => one.id.localeCompare(other.id)),
    )
  const before = await stored()
  a.line.fault = ({ method, body }) =>
    method === 'PUT' &&
    body.includes(teamId) && {
      status: 422,
      body: '{"code":"REFUSED","error":"It belongs to another vault."}',
    }
  await move(a, ids, teamId, [inner.id, outer.id])
  const { failure, kept, pending } = await a.sync()
  assert.deepEqual([failure, kept, pending], ['', 0, 0])
  assert.deepEqual(await stored(), before)
  assert.ok(a.notices().includes('web and web were not moved to Ops'))
  await catchUp(b)
  assert.deepEqual(await seenOn(b), [])
}

test('whoever may not take an entry out of a team by the time the move arrives has it there, or no longer', async t => {
  const { a, b, teamId, id } = await newScene(t)
  const takeOut = async change => {
    cutOff(a)
    await move(a, [id], null)
    await a.hosts.updateHost(id, { name: 'www' })
    await change()
    mend(a)
    await catchUp(a)
    assert.ok(a.notices().includes('web was not moved to Personal'))
    return [await seenOn(a), await seenOn(b)]
  }
  await move(a, [id], teamId)
  await catchUp(a, b)
  const there = [['web', teamId, 'secret']]
  const policy = { egressToPersonalMinRole: 'owner' }
  assert.deepEqual(await takeOut(() => standIn.test('team', { teamId, policy })), [there, there])
  assert.deepEqual(await keptNamesOn(a), ['www'])
  await decide(a, 'discardCopy', (await copiesOn(a))[0])
  assert.deepEqual(await takeOut(() => act(b, 'removeMember', teamId, a.userId)), [[], there])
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

test('what was edited and moves, or has moved, is kept aside when the server is set back to before that', async t => {
  for (const hasArrived of [false, true]) {
    const { a, teamId, id } = await newScene(t)
    const backup = a.line.requests.findLast(request => isPull(request) && request.status === 200).answer
    await a.hosts.updateHost(id, { password: 'newer' })
    await a.sync()
    const setBack = request =>
      isPull(request)
        ? { status: 200, body: backup }
        : request.method === 'PUT' && { status: 409, body: '{"code":"CONFLICT"}' }
    if (!hasArrived) a.line.fault = setBack
    await move(a, [id], teamId)
    await a.sync()
    a.line.fault = setBack
    if (hasArrived) await a.restart()
    await a.sync()
    assert.deepEqual(await seenOn(a), [['web', null, 'secret']])
    const copies = await copiesOn(a)
    assert.deepEqual(
      copies.map(({ reason }) => reason),
      ['server_behind'],
    )
    await decide(a, 'restoreCopy', copies[0])
    assert.deepEqual(await seenOn(a), [['web', null, 'newer']])
  }
})

test('a password is saved for nobody else, and for no other server, though its host changes at that moment', async t => {
  const { a, teamId, id } = await newScene(t)
  const host = a.hosts.knownHost(id)
  const typed = { host, target: host, username: 'root', password: 'typed', keep: true, storedIn: 'host' }
  const saveDuring = async change => {
    await a.logins.keepLogin(typed)
    a.beforeCall = name => {
      if (name !== 'cache_execute_sql_batch') return
      a.beforeCall = undefined
      a.logins.saveLogin(typed)
    }
    await change()
    await a.hosts.updateHost(id, {}) // its turn comes after that of the saving
    return (await seenOn(a))[0]
  }
  assert.deepEqual(await saveDuring(() => move(a, [id], teamId)), ['web', teamId, 'secret'])
  await move(a, [id], null)
  assert.deepEqual(await saveDuring(() => a.hosts.updateHost(id, { host: '10.0.0.2' })), [
    'web',
    null,
    'secret',
  ])
})

test('what was moved to a team while somebody was asked about it is not deleted there', async t => {
  const { a, teamId, id } = await newScene(t)
  const { entryId } = await a.entries.createEntry('identity', { label: 'root', username: 'root' })
  const { hosts } = a.hosts.useHosts.getState()
  const { entries } = a.entries.useVault.getState()
  await move(a, [id, entryId], teamId)
  await failsWith(a.folders.removeRecords([id], hosts), /moved to another vault/)
  await failsWith(a.entries.removeEntries('identity', [entryId], entries), /moved to another vault/)
  assert.deepEqual([namesOn(a), a.entries.useVault.getState().entries.has(entryId)], [['web'], true])
})

test("an edit of what another device has moved meanwhile is restored where the entry is, and one's own password isn't shared", async t => {
  const { a, b, teamId, id } = await newScene(t)
  const other = await secondDeviceOf(t, a)
  const edit = name => other.hosts.updateHost(id, { name, host: '10.0.0.2', password: `${name}'s` })
  const restore = async () => {
    await syncInTurn(other)
    const [copy] = await copiesOn(other)
    const { newReaders } = await other.keptCopies.effectOf(copy)
    await decide(other, 'restoreCopy', copy)
    await syncInTurn(other, a)
    await catchUp(b)
    assert.equal((await other.sync()).kept, 0)
    return newReaders
  }
  cutOff(other)
  await edit('www')
  await move(a, [id], teamId)
  await syncInTurn(a)
  mend(other)
  assert.equal(await restore(), teamId)
  for (const person of [a, b, other]) assert.deepEqual(await seenOn(person), [['www', teamId, 'secret']])
  const login = await other.rememberedLogins.rememberedLogin(hostsOf(other)[0])
  assert.equal((await other.entries.readEntry(login, true)).password, "www's")

  cutOff(other)
  await edit('w3')
  await move(a, [id], null)
  await syncInTurn(a)
  mend(other)
  assert.equal(await restore(), undefined)
  for (const person of [a, other]) assert.deepEqual(await seenOn(person), [['w3', null, "w3's"]])
  assert.deepEqual(await seenOn(b), [])
})

test('an edited identity is restored in the team to which it has moved, with the key that it has there', async t => {
  const { a, b, teamId } = await newScene(t)
  const other = await secondDeviceOf(t, a)
  const key = await a.call('ssh_generate_keypair', { keyType: 'ed25519' })
  const newKey = () => a.entries.createEntry('ssh-key', { label: 'key', ...key })
  const [{ entryId: own }, { entryId: shared }] = [await newKey(), await newKey()]
  const me = { label: 'me', username: 'root', password: 'old', sshKeyId: own }
  const { entryId } = await a.entries.createEntry('identity', me)
  await syncInTurn(a, other)
  cutOff(other)
  await other.entries.updateEntry(other.entries.useVault.getState().entries.get(entryId), { password: 'new' })
  await move(a, [entryId, shared], teamId)
  await a.entries.updateEntry(a.entries.useVault.getState().entries.get(entryId), { sshKeyId: shared })
  await syncInTurn(a)
  mend(other)
  await syncInTurn(other)
  const [copy] = await copiesOn(other)
  const agreedBeforeTheMove = other.keptCopies.restoreCopy(runOf(other), copy, {})
  await assert.rejects(agreedBeforeTheMove, /changed or moved meanwhile/)
  await decide(other, 'restoreCopy', copy)
  await syncInTurn(other)
  await catchUp(b)
  const { password, sshKeyId } = await b.entries.readEntry(entryId, true)
  assert.deepEqual([password, sshKeyId], ['new', shared])
})

test('a shared host that moves to a team is no longer shared, and can be shared again once it is back', async t => {
  const { a, b, teamId, id } = await newScene(t)
  const [c] = await newPeople(t, 1)
  const sharesOn = person => person.shares.currentShares()
  const share = async () => {
    await sharesOn(a).share({ entryId: id, entityType: 'host' }, c.email)
    await sharesOn(c).refresh()
    await sharesOn(c).accept(c.shareStore.useShares.getState().invitations[0].id)
    do {
      await new Promise(resolve => setTimeout(resolve, 200)) // a new key waits for a while
      for (const person of [a, c]) await sharesOn(person).refresh()
      assert.deepEqual(Object.values(a.shareStore.useShares.getState().failures).filter(Boolean), [])
    } while (namesOn(c).length === 0)
  }
  await share()
  await move(a, [id], teamId)
  await catchUp(a, b)
  for (const person of [a, c]) await sharesOn(person).refresh()
  assert.deepEqual([namesOn(c), a.shareStore.useShares.getState().sent], [[], []])

  await move(a, [id], null)
  await syncInTurn(a)
  await sharesOn(a).refresh()
  await share()
  assert.deepEqual(namesOn(c), ['web'])
})

test('a colleague who has edited a host that left the team can restore it there as a new one', async t => {
  const { a, b, teamId, id } = await newScene(t)
  await move(a, [id], teamId)
  await catchUp(a, b)
  cutOff(b)
  await b.hosts.updateHost(id, { password: 'newer' })
  await move(a, [id], null)
  await syncInTurn(a)
  mend(b)
  await catchUp(b)
  assert.deepEqual(await seenOn(b), [])
  await decide(b, 'restoreCopy', (await copiesOn(b))[0])
  await catchUp(b, a)
  const there = ['web', teamId, 'newer']
  assert.deepEqual(
    [await seenOn(b), (await seenOn(a)).sort()],
    [[there], [['web', null, 'secret'], there].sort()],
  )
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

test('after random moves, edits, deletes, cut lines, lost answers and kills, no entry and no last edit is gone', async t => {
  const seed = Number(process.env.SEED ?? randomInt(2 ** 31))
  t.diagnostic(`SEED=${seed}`)
  const random = seededRandom(seed)
  const [a] = await newPeople(t, 1)
  const vaults = [null, await act(a, 'createTeam', 'Ops'), await act(a, 'createTeam', 'Dev')]
  const devices = [a, await secondDeviceOf(t, a), await secondDeviceOf(t, a)]
  await catchUp(...devices)
  const lastEdits = await liveAtRandom(devices, random, (device, id) => move(device, [id], vaults[random(3)]))
  await assertNothingIsLost(devices, lastEdits)
  const waiting = `SELECT * FROM sync_quarantine WHERE "status" = 'moving'`
  for (const device of devices) {
    assert.deepEqual(device.hosts.useHosts.getState().unreadable, [])
    assert.deepEqual(await device.records.query(waiting), [])
  }
})
