import assert from 'node:assert/strict'
import { randomInt } from 'node:crypto'
import { test } from 'node:test'

import { signingEncoding } from '../server/key-chain.mjs'
import { lengthPrefixed, sha256 } from '../server/signatures.mjs'
import { newDevice } from './device.mjs'
import {
  act,
  addTeamHost,
  catchUp,
  detailsOn,
  failsWith,
  join,
  newPeople,
  newTeam,
  runOf,
  standIn,
  teamOn,
  trust,
  versionOn,
} from './people.mjs'
import { copiesOn, cutOff, decide, hostsOf, keptNamesOn, mend, namesOn, seededRandom } from './steps.mjs'

test('who accepts has the hosts, also without the server; who declines or is removed costs the team its key', async t => {
  const [a, b, c] = await newPeople(t, 3)
  const { teamId } = await newTeam(a)
  for (const { email } of [b, c]) await act(a, 'invite', teamId, email, 'maintainer')
  await failsWith(act(a, 'invite', teamId, 'nobody@example.org', 'viewer'), /^Nobody with this email/)
  await catchUp(b)
  assert.deepEqual(detailsOn(b).invitations, [{ teamId, inviter: a.email, name: 'Ops' }])
  await act(b, 'acceptInvitation', teamId)
  await catchUp(b)
  await act(c, 'declineInvitation', teamId)
  for (const person of [a, b])
    person.beforeCall = (name, { opens }) => assert.ok(!opens, `${name} opens hosts that haven't changed`)
  await catchUp(a, b)
  for (const person of [a, b]) person.beforeCall = undefined
  assert.deepEqual([await versionOn(a, teamId), await versionOn(b, teamId)], [2, 2])

  cutOff(b)
  await b.restart()
  assert.deepEqual([teamOn(b, teamId).name, namesOn(b)], ['Ops', ['web']])
  await addTeamHost(b, teamId, 'too late')
  await act(a, 'removeMember', teamId, b.userId)
  mend(b)
  await catchUp(b)
  assert.deepEqual(
    [await versionOn(a, teamId), await versionOn(b, teamId), teamOn(b, teamId), namesOn(b)],
    [3, null, undefined, ['too late']],
  )
  assert.deepEqual(await copiesOn(b), [])
  await failsWith(b.folders.createFolder('late', null, { teamId }), /^You are no longer in this team/)
})

test("what a member changes of a team's folders, identities and keys, the others have", async t => {
  const [a, b] = await newPeople(t, 2)
  await newTeam(a, b)
  const key = await a.call('ssh_generate_keypair', { keyType: 'ed25519' })
  const folder = await a.folders.createFolder('old', null)
  const entries = [
    await a.entries.createEntry('identity', { label: 'old', username: 'root', password: 'secret' }),
    await a.entries.createEntry('ssh-key', { label: 'old', ...key }),
  ]
  await catchUp(a, b)
  await b.folders.renameFolder(folder.id, 'new')
  for (const entry of entries) await b.entries.updateEntry(entry, { label: 'new' })
  await catchUp(b, a)
  const { entries: known } = a.entries.useVault.getState()
  assert.deepEqual(
    [
      a.hosts.useHosts.getState().folders.get(folder.id).name,
      ...entries.map(e => known.get(e.entryId).label),
    ],
    ['new', 'new', 'new'],
  )
})

test("a teammate's host lies in nobody's own folder, and a team can't pass for one's own vault", async t => {
  const [a, b] = await newPeople(t, 2)
  const { teamId, hostId } = await newTeam(a, b)
  b.teamStore.chooseTeam(b.userId, null)
  const { id: folderId } = await b.folders.createFolder('mine', null)
  await a.hosts.placeHosts([hostId], { folderId })
  await catchUp(b, a, b)
  assert.equal(b.hosts.knownHost(hostId).folderId, null)
  b.line.requests.length = 0
  await b.folders.removeRecords([folderId])
  await catchUp(b)
  const sent = b.line.requests.filter(({ method }) => method !== 'GET').map(({ path }) => path.split('?')[0])
  assert.deepEqual(sent, [`/api/folders/${folderId}`])

  for (const [name, shown] of [
    ['Personal', 'Personal (team)'],
    ['\u200bPERSONAL ', 'Personal (team)'],
    ['Persona\u0406', 'Personal (team)'],
    ['PersonaI', 'Personal (team)'],
    ['\u200b', 'Unnamed team'],
    ['Personal trainers', 'Personal trainers'],
  ]) {
    await act(a, 'renameTeam', teamId, name)
    await catchUp(b)
    assert.equal(teamOn(b, teamId).name, shown)
  }

  const trap = await act(a, 'createTeam', 'PersonaI trainers')
  await act(a, 'invite', trap, b.email, 'maintainer')
  await act(b, 'acceptInvitation', trap)
  const names = () => b.teamStore.useTeamStore.getState().teams.map(({ name }) => name)
  assert.deepEqual(new Set(names().map(name => name.slice(-3))), new Set(['(1)', '(2)']))
  await act(b, 'removeMember', trap, b.userId)
  assert.deepEqual(names(), ['Personal trainers'])
})

test('a team learns of connections to its own hosts alone', async t => {
  const [a, b] = await newPeople(t, 2)
  const { teamId } = await newTeam(a, b)
  const server = { hostname: 'gate.example', port: 22, fingerprint: 'SHA256:x' }
  await a.fingerprints.upsertFingerprint({
    ...{ userId: a.userId, teamId, ...server, algorithm: 'SHA256', lastSeen: 1 },
  })
  await catchUp(a, b)
  const address = { name: 'gate', host: server.hostname, port: 22, username: 'root', authType: 'none' }
  for (const [vault, count] of [
    [null, 1],
    [teamId, 2],
  ]) {
    b.teamStore.chooseTeam(b.userId, vault)
    const { id: hostId } = await b.hosts.createHost(address, null)
    await b.fingerprints.noteSeenKey({ hostId, ...server, keyType: 'ssh-ed25519' })
    await catchUp(b, a)
    const known = [...a.fingerprints.useFingerprints.getState().fingerprints.values()]
    assert.equal(known.find(({ hostname }) => hostname === server.hostname).seenCount, count)
  }
})

test('an edit made offline arrives under the newest key, after a rotation whose answer was lost', async t => {
  const [a, b, c] = await newPeople(t, 3)
  const { teamId, hostId } = await newTeam(a, b, c)
  cutOff(b)
  await b.hosts.updateHost(hostId, { name: 'www' })
  await b.fingerprints.upsertFingerprint({
    userId: b.userId,
    teamId,
    hostname: 'web',
    port: 22,
    fingerprint: 'SHA256:x',
    algorithm: 'SHA256',
  })
  a.line.fault = ({ path }) => path.endsWith('/rotate') && 'lose-answer'
  await act(a, 'removeMember', teamId, c.userId)
  mend(a)
  await a.restart()
  await catchUp(a, c)
  await join(a, teamId, c)
  await act(c, 'removeMember', teamId, c.userId)
  await catchUp(a)
  await b.restart()
  mend(b)
  await catchUp(b, a)
  assert.deepEqual([await versionOn(a, teamId), namesOn(a), await copiesOn(b)], [3, ['www'], []])
  assert.equal(
    (await a.call('fingerprint_get', { hostname: 'web', port: 22, teamId })).fingerprint,
    'SHA256:x',
  )
})

test('a change whose answer is lost has been made, and is not made twice', async t => {
  const [a, b] = await newPeople(t, 2)
  a.line.fault = ({ method, body }) => method !== 'GET' && body.includes('"keyLink"') && 'lose-answer'
  const teamId = await act(a, 'createTeam', 'Ops')
  await act(a, 'invite', teamId, b.email, 'admin')
  await act(b, 'acceptInvitation', teamId)
  await act(a, 'removeMember', teamId, b.userId)
  assert.deepEqual(
    [a.teamStore.useTeamStore.getState().teams.map(({ id }) => id), await versionOn(a, teamId)],
    [[teamId], 2],
  )
  // The line fails for longer than the reading after the change, and the person tries again.
  await catchUp(b)
  await join(a, teamId, b)
  a.line.fault = ({ method, body }) => (method === 'GET' || body.includes('"keyLink"')) && 'lose-answer'
  await failsWith(act(a, 'removeMember', teamId, b.userId), /^The server could not be reached/)
  mend(a)
  await act(a, 'removeMember', teamId, b.userId)
  assert.equal(await versionOn(a, teamId), 3)
})

test('what a server never takes for a team is deleted with its copy, and only that', async t => {
  const [a] = await newPeople(t, 1)
  const { teamId, hostId } = await newTeam(a)
  a.line.fault = ({ method }) => method === 'PUT' && { status: 413, body: '{"error":"Too large."}' }
  await addTeamHost(a, teamId, 'huge')
  await a.hosts.updateHost(hostId, { name: 'huge too' })
  await a.sync()
  const copies = await copiesOn(a)
  const deletes = copy => a.keptCopies.deletesEntry(runOf(a), copy)
  assert.deepEqual(new Set(await Promise.all(copies.map(deletes))), new Set([true, false]))
  for (const copy of copies) await decide(a, 'discardCopy', copy)
  assert.deepEqual(
    hostsOf(a).map(({ id }) => id),
    [hostId],
  )
})

test('what somebody has changed in a team that they are no longer in is still called by its name', async t => {
  const [a, b] = await newPeople(t, 2)
  const { teamId, hostId } = await newTeam(a, b)
  await catchUp(b)
  cutOff(b)
  await b.hosts.updateHost(hostId, { name: 'www' })
  await act(a, 'removeMember', teamId, b.userId)
  mend(b)
  await catchUp(b)
  await b.restart()
  const [copy, ...others] = await copiesOn(b)
  assert.deepEqual(others, [])
  await failsWith(b.keptCopies.inspect(copy), /./)
  assert.deepEqual(await b.lostNames.lostNames(runOf(b), copy), { name: 'www', team: 'Ops' })
  await decide(b, 'discardCopy', copy)
  assert.deepEqual(await copiesOn(b), [])
})

test('what somebody has changed offline while they were removed and invited again is not lost', async t => {
  for (const hearsFirst of ['the sync', 'the teams']) {
    const [a, b] = await newPeople(t, 2)
    const { teamId, hostId } = await newTeam(a, b)
    cutOff(b)
    await b.hosts.updateHost(hostId, { name: 'www' })
    await act(a, 'removeMember', teamId, b.userId)
    await act(a, 'invite', teamId, b.email, 'admin')
    mend(b)
    if (hearsFirst === 'the sync') await b.sync()
    await b.teamLoading.teamsOf(runOf(b)).loadTeams()
    await b.restart()
    assert.equal(teamOn(b, teamId), undefined)
    await act(b, 'acceptInvitation', teamId)
    await catchUp(b)
    for (const copy of await copiesOn(b)) await decide(b, 'restoreCopy', copy)
    await catchUp(b, a)
    assert.deepEqual([namesOn(a), namesOn(b), (await b.sync()).kept], [['www'], ['www'], 0], hearsFirst)
  }
})

test("a viewer's device opens what it has, without the server, after the team got a new key", async t => {
  const [a, b, c] = await newPeople(t, 3)
  const { teamId } = await newTeam(a, c)
  await join(a, teamId, b, 'viewer')
  await catchUp(b)
  await act(a, 'removeMember', teamId, c.userId)
  await b.teamLoading.teamsOf(runOf(b)).loadTeams()
  cutOff(b)
  await b.restart()
  assert.deepEqual([await versionOn(b, teamId), namesOn(b), teamOn(b, teamId).role], [2, ['web'], 'viewer'])
})

test('wherever a device is killed while a team changes, it opens the team without the server', async t => {
  const [a, b, c] = await newPeople(t, 3)
  const { teamId } = await newTeam(a, b)
  const invite = async () => {
    const { members } = detailsOn(a).chains[teamId].at(-1)
    if (!members.some(({ userId }) => userId === c.userId)) await act(a, 'invite', teamId, c.email, 'viewer')
  }
  const withdraw = () => act(a, 'removeMember', teamId, c.userId)
  const work = {
    "takes another member's key": [
      b,
      () => invite().then(withdraw),
      () => b.teamLoading.teamsOf(runOf(b)).loadTeams(),
    ],
    'makes the new key': [a, invite, withdraw],
  }
  for (const [name, [device, before, change]] of Object.entries(work))
    for (let step = 0, isKilled = true; isKilled; ++step) {
      await before()
      let left = step
      isKilled = await new Promise((resolve, reject) => {
        // The page of a program that was killed never hears its answer.
        device.beforeCall = called =>
          ['cache_execute_sql_batch', 'tm_pin_team_chain'].includes(called) &&
          left-- === 0 &&
          new Promise(() => resolve(called))
        change().then(() => resolve(false), reject)
      })
      device.beforeCall = undefined
      cutOff(device)
      await device.restart()
      const where = `${name}, killed before write ${step}: ${isKilled}`
      assert.equal(teamOn(device, teamId).refusal, undefined, where)
      assert.deepEqual([namesOn(device), device.hosts.useHosts.getState().unreadable], [['web'], []], where)
      mend(device)
      await catchUp(a, b)
    }
})

test('a device that saw a team before the links that the server dropped asks whether to trust it anew', async t => {
  const [a, b] = await newPeople(t, 2)
  const { teamId } = await newTeam(a, b)
  cutOff(b)
  await act(a, 'removeMember', teamId, b.userId)
  await act(a, 'invite', teamId, b.email, 'maintainer')

  const drop = link =>
    'members' in link && link.tekVersion === 1
      ? {
          seq: link.seq,
          digest: sha256(
            lengthPrefixed('velith-team-key-digest-v1', signingEncoding(teamId, link), link.signature),
          ).toString('base64'),
        }
      : link
  const shorten = value =>
    Array.isArray(value)
      ? value.map(shorten)
      : value?.keyChain
        ? { ...value, keyChain: value.keyChain.map(drop) }
        : value
  /** Passes reading on itself, with the shorter chain. */
  const withoutOldLinks = async ({ method, path, headers }) => {
    if (method !== 'GET' || !path.startsWith('/api/teams')) return
    const answer = await fetch(standIn.url + path, { headers })
    const body = await answer.json()
    return {
      status: answer.status,
      body: JSON.stringify(body.teams ? { ...body, teams: shorten(body.teams) } : shorten(body)),
    }
  }
  const other = await (await newDevice(t, standIn, trust)).signInAs(b.email)
  other.line.fault = b.line.fault = withoutOldLinks
  await act(other, 'acceptInvitation', teamId)
  assert.equal(teamOn(other, teamId).refusal, undefined)

  await b.restart()
  await catchUp(b)
  assert.ok(b.failureTexts.meansStalePin(teamOn(b, teamId).refusal))
  assert.deepEqual(namesOn(b), ['web'])
  cutOff(b)
  await act(b, 'trustAsNewDevice', teamId)
  await b.restart()
  assert.deepEqual([teamOn(b, teamId).refusal, namesOn(b)], [undefined, ['web']])
  b.line.fault = withoutOldLinks
  await catchUp(b)
  await act(b, 'trustAsNewDevice', teamId)
  assert.deepEqual([teamOn(b, teamId).refusal, await versionOn(b, teamId)], [undefined, 2])
})

test("a team's policy reaches the back end, and its directory changes members only where that was allowed", async t => {
  const [a, b] = await newPeople(t, 2)
  const { teamId } = await newTeam(a)
  const told = {}
  a.beforeCall = (name, args) => void (told[name] = args)
  const policy = { sessionLogs: false, agents: {} }
  await standIn.test('team', {
    teamId,
    policy,
    directoryWork: [{ email: b.email, change: 'add', role: 'viewer' }],
  })
  await a.directory.runDirectoryTeamWork(runOf(a))
  assert.deepEqual(
    [told.ssh_session_logs_forbid.teamIds, told.agents_set_team_policy.teams[0].id],
    [[teamId], teamId],
  )
  assert.deepEqual([detailsOn(a).directoryWork.length, detailsOn(a).chains[teamId].length], [1, 1])
  await a.directory.allowDirectory(runOf(a), teamId)
  await act(b, 'acceptInvitation', teamId)
  assert.deepEqual([teamOn(b, teamId).role, b.teamStore.canWrite(teamId)], ['viewer', false])
})

test('after random invitations, removals, writes, lost answers and kills, every member opens every record', async t => {
  const seed = Number(process.env.SEED ?? randomInt(2 ** 31))
  t.diagnostic(`SEED=${seed}`)
  const random = seededRandom(seed)
  const people = await newPeople(t, 3)
  const [owner, ...others] = people
  const { teamId } = await newTeam(owner)
  const ignore = () => {}
  for (const person of people)
    person.line.fault = ({ method }) => method !== 'GET' && ['cut', 'lose-answer'][random(12)]

  const heldByRemoved = []
  for (let step = 0; step < 30; ++step) {
    const [person, other] = [people[random(3)], others[random(2)]]
    const choice = random(10)
    if (choice < 3) await join(owner, teamId, other, ['admin', 'maintainer'][random(2)]).catch(ignore)
    else if (choice < 5)
      await act(teamOn(person, teamId) ? person : owner, 'removeMember', teamId, other.userId).catch(ignore)
    else if (choice < 9 && teamOn(person, teamId))
      await addTeamHost(person, teamId, `host ${step}`).then(person.sync, ignore)
    else await person.restart()
  }
  people.forEach(mend)
  await owner.teamLoading.teamsOf(runOf(owner)).retryRotation(teamId)
  await catchUp(...people, ...people)

  const chain = detailsOn(owner).chains[teamId]
  const head = chain.at(-1)
  for (const person of people) {
    const isMember = head.members.some(({ userId }) => userId === person.userId)
    if (!isMember)
      heldByRemoved.push(
        ...chain.filter(({ members }) => members.some(({ userId }) => userId === person.userId)),
      )
    if (isMember && !teamOn(person, teamId))
      await act(person, 'acceptInvitation', teamId).then(() => catchUp(person))
    cutOff(person)
    await person.restart()
    assert.equal(teamOn(person, teamId)?.refusal, undefined)
    assert.deepEqual(person.hosts.useHosts.getState().unreadable, [])
    // What somebody made in the team and never got there, because they were removed, lies in their own vault.
    const taken = async device =>
      (await device.records.snapshot(['cache_encrypted_host']))[0].filter(
        row => row.syncedAt && row.teamId === teamId,
      ).length
    assert.equal(await taken(person), isMember ? await taken(owner) : 0)
    assert.equal(await versionOn(person, teamId), isMember ? head.tekVersion : null)
  }
  assert.ok(hostsOf(owner).length > 0)
  // The rows open after a restart, which leaves only the head's key: nobody who has gone was ever listed with it.
  assert.deepEqual(
    heldByRemoved.filter(({ tekVersion }) => tekVersion === head.tekVersion),
    [],
  )
})

test('an entry that nobody can read leaves a removed member no key of the team', async t => {
  const [a, b] = await newPeople(t, 2)
  const { teamId } = await newTeam(a, b)
  const sign = async args => {
    delete b.answers.km_sign_entry
    const signature = await b.call('km_sign_entry', {
      ...args,
      encryptedCek: args.encryptedCek.toWellFormed(),
    })
    b.answers.km_sign_entry = sign
    return signature
  }
  b.answers.km_sign_entry = sign
  for (const encryptedCek of [btoa('x'.repeat(48)), ','.repeat(1_000_000), '\ud800']) {
    b.answers.tm_bind_team_write = () => ({ tekVersion: 1, encryptedCek, cekNonce: btoa('x'.repeat(12)) })
    await addTeamHost(b, teamId, 'trap')
    await b.sync()
  }
  await catchUp(a)
  assert.equal(a.hosts.useHosts.getState().unreadable.length, 2)
  assert.equal(a.status.useSyncStatus.getState().unreadable, 1)
  await act(a, 'removeMember', teamId, b.userId)
  assert.deepEqual([detailsOn(a).rotationFailures[teamId], await versionOn(a, teamId)], [undefined, 2])
  await a.restart()
  assert.deepEqual(namesOn(a), ['web'])
})

test('a second host key that a teammate writes for a server shuts nobody out when the key changes', async t => {
  const [a, b, c] = await newPeople(t, 3)
  const { teamId } = await newTeam(a, b, c)
  const seen = { userId: b.userId, teamId, hostname: 'web', port: 22, fingerprint: 'f', algorithm: 'SHA256' }
  await b.fingerprints.upsertFingerprint(seen)
  const hostnameHash = 'f'.repeat(64)
  b.answers.fingerprint_hostname_hash = () => hostnameHash
  b.answers.fingerprint_encrypt = async args => {
    delete b.answers.fingerprint_encrypt
    return { ...(await b.call('fingerprint_encrypt', args)), hostnameHash }
  }
  await b.fingerprints.upsertFingerprint(seen)
  await catchUp(b, a, c)
  await act(a, 'removeMember', teamId, b.userId)
  await catchUp(a, c)
  for (const person of [a, c]) {
    const { unreadable } = person.status.useSyncStatus.getState()
    assert.deepEqual(
      [await versionOn(person, teamId), teamOn(person, teamId).refusal, unreadable],
      [2, undefined, 0],
    )
  }
})

test('a team stays open while the disk is full, and is stored as soon as there is space', async t => {
  const [a, b, c] = await newPeople(t, 3)
  const { teamId } = await newTeam(a, b, c)
  const seen = { userId: b.userId, teamId, hostname: 'web', port: 22, fingerprint: 'f', algorithm: 'SHA256' }
  await b.fingerprints.upsertFingerprint(seen)
  await catchUp(b)
  b.beforeCall = (name, { statements }) => {
    if (name === 'cache_execute_sql_batch' && statements.some(({ sql }) => /INTO cache_team_keys/.test(sql)))
      throw 'Cache operation failed. The disk is full.'
  }
  await act(a, 'renameTeam', teamId, 'Night')
  await act(a, 'removeMember', teamId, c.userId)
  await failsWith(b.teamLoading.teamsOf(runOf(b)).loadTeams(), /The disk is full/)
  assert.equal(teamOn(b, teamId).refusal, undefined)
  await b.fingerprints.upsertFingerprint(seen) // under the new key already
  b.beforeCall = undefined
  assert.equal((await b.sync()).failure, '')
  assert.deepEqual([teamOn(b, teamId).name, teamOn(b, teamId).refusal], ['Night', undefined])
})

test("a team's changes that a damaged cache has lost from its queue are kept aside", async t => {
  const [a, b] = await newPeople(t, 2)
  const { teamId, hostId } = await newTeam(b, a)
  cutOff(a)
  await addTeamHost(a, teamId, 'new')
  await a.hosts.updateHost(hostId, { name: 'edited' })
  // As `keep_unsent_changes` leaves them.
  await runOf(a).write([
    a.records.statement('DELETE FROM sync_queue WHERE "cacheOwnerUserId" = ?1', a.userId),
    a.records.statement(
      'UPDATE cache_encrypted_host SET "syncedAt" = ?2 WHERE "cacheOwnerUserId" = ?1',
      a.userId,
      Number.MAX_SAFE_INTEGER,
    ),
  ])
  await a.restart() // a round that is under way could still send them
  mend(a)
  await a.sync()
  assert.deepEqual([namesOn(a), (await keptNamesOn(a)).sort()], [['web'], ['edited', 'new']])
  for (const copy of await copiesOn(a)) await decide(a, 'restoreCopy', copy)
  await catchUp(a, b)
  assert.deepEqual(namesOn(b), ['edited', 'new'])
})
