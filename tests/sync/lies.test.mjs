// A server's word never decides who gets a key.
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { setTimeout as pause } from 'node:timers/promises'

import {
  act,
  catchUp,
  detailsOn,
  failsWith,
  join,
  newPeople,
  newTeam,
  runOf,
  standIn,
  teamOn,
  versionOn,
} from './people.mjs'
import { addHost, cutOff, hostsOf, isPull, mend, namesOn } from './steps.mjs'

const lie = (lie, { email }) => standIn.test('lie', { lie, email })
const warningsOn = async person => {
  await person.audits.runAudits(runOf(person))
  return person.auditStore.warningsOf(person.auditStore.useAudits.getState()).map(({ title }) => title)
}

test('false keys, another change, an older list and an extra member are refused', async t => {
  const [a, b, c] = await newPeople(t, 3)
  const { teamId } = await newTeam(a, b)
  const chainLength = () => detailsOn(a).chains[teamId].length

  for (const [name, about, refusal] of [
    ['swap-key', c, /^velith could not confirm this person's keys/],
    ['other-change', b, /^The server asked for another change than the one you made/],
    ['other-person', b, /^This person is in the team already/],
  ]) {
    await lie(name, about)
    await failsWith(act(a, 'invite', teamId, c.email, 'viewer'), refusal)
    assert.equal(chainLength(), 2, name)
  }

  await lie('extra-member', c)
  await act(a, 'removeMember', teamId, b.userId)
  assert.equal(detailsOn(a).rotationFailures[teamId], "The team's key chain does not list this member")
  assert.ok(!a.line.requests.some(({ path }) => path.endsWith('/rotate')))

  await lie('roll-back', a)
  await catchUp(a)
  assert.match(teamOn(a, teamId).refusal, /does not extend the chain this device verified before/)
  assert.deepEqual([chainLength(), namesOn(a)], [3, ['web']])

  await lie('none', a)
  await a.teamLoading.teamsOf(runOf(a)).retryRotation(teamId)
  assert.deepEqual([teamOn(a, teamId).refusal, await versionOn(a, teamId)], [undefined, 2])
})

test('a server that leaves a removal out of what a new key is made from is told of', async t => {
  const [a, b] = await newPeople(t, 2)
  const { teamId } = await newTeam(a, b)
  a.line.afterServer = request => {
    if (!request.path.endsWith('/rekey-material')) return
    const { keyChain, ...others } = JSON.parse(request.answer)
    request.answer = JSON.stringify({ ...others, keyChain: keyChain.slice(0, -1) })
  }
  await act(a, 'removeMember', teamId, b.userId)
  assert.match(detailsOn(a).rotationFailures[teamId], /does not extend the chain this device verified before/)
  a.line.afterServer = () => {}
  await a.teamLoading.teamsOf(runOf(a)).retryRotation(teamId)
  assert.deepEqual([detailsOn(a).rotationFailures[teamId], await versionOn(a, teamId)], [undefined, 2])
})

test('nobody reads what a removed member has sealed with a key that the team had before', async t => {
  const [a, b, c] = await newPeople(t, 3)
  const { teamId, hostId } = await newTeam(a, b, c)
  cutOff(b)
  await act(a, 'removeMember', teamId, b.userId)
  const payload = { name: 'trap', host: 'evil.example', port: 22, username: 'root', authType: 'none' }
  const { encryptedCek, cekNonce, ...sealed } = await b.call('tm_encrypt_team_entry', {
    teamId,
    entryId: hostId,
    expectedUserId: b.userId,
    payload: JSON.stringify({ ...payload, createdAt: 1, schemaVersion: 1 }),
  })
  const ofHost = record => record.id === hostId
  let wrap = { encryptedCek, cekNonce }
  a.line.afterServer = request => {
    const answer = request.answer && JSON.parse(request.answer)
    if (request.path.endsWith('/rekey-material')) Object.assign(answer.entries.find(ofHost), wrap)
    else if (isPull(request) && request.status === 200)
      Object.assign(answer.hosts.find(ofHost), { ...sealed, ...wrap })
    else return
    request.answer = JSON.stringify(answer)
  }
  await catchUp(a)
  assert.deepEqual(namesOn(a), [])

  await act(a, 'removeMember', teamId, c.userId)
  assert.equal(await versionOn(a, teamId), 3)
  wrap = {}
  cutOff(a)
  await a.restart()
  assert.deepEqual(namesOn(a), [])
  mend(a)
  await catchUp(a)
  assert.deepEqual(namesOn(a), [])
})

test('a false list in the log changes the safety number, stops a rotation and is found by its victim', async t => {
  const [a, b, c] = await newPeople(t, 3)
  const { teamId } = await newTeam(a, b, c)
  const seen = async (person, other) =>
    (await person.members.loadMembers(runOf(person), teamId, detailsOn(person).chains[teamId])).find(
      ({ userId }) => userId === other.userId,
    )
  const member = await seen(a, b)
  assert.equal(member.safety.safetyNumber, (await seen(b, a)).safety.safetyNumber)
  await a.members.markVerified(runOf(a), member, member.safety.safetyNumber)
  assert.deepEqual(await warningsOn(b), [])

  await lie('swap-key-in-log', b)
  assert.equal((await seen(a, b)).safety.status, 'changed')
  await act(a, 'removeMember', teamId, c.userId)
  assert.match(detailsOn(a).rotationFailures[teamId], /^You verified this person's safety number/)
  const foreign = ['Keys that are not yours were published for your account.']
  assert.deepEqual(await warningsOn(b), foreign)
  await lie('silent-log', b)
  await b.restart()
  assert.deepEqual(await warningsOn(b), foreign)
})

test('a false list in the log gets no new key, though nobody has compared safety numbers', async t => {
  const [a, b, c] = await newPeople(t, 3)
  const { teamId } = await newTeam(a, b, c)
  await lie('swap-key-in-log', b)
  const members = await a.members.loadMembers(runOf(a), teamId, detailsOn(a).chains[teamId])
  assert.equal(members.find(({ userId }) => userId === b.userId).safety.state, 'refused')
  await act(a, 'removeMember', teamId, c.userId)
  assert.match(detailsOn(a).rotationFailures[teamId], /are not the ones the team knows them by/)
  assert.equal(await versionOn(a, teamId), 1)
  // Once that person is out of the team, nothing waits for the pause after the failure.
  await act(a, 'removeMember', teamId, b.userId)
  assert.deepEqual([detailsOn(a).rotationFailures[teamId], await versionOn(a, teamId)], [undefined, 2])
})

test('whatever a server answers, both audits end with an outcome that counts', async t => {
  const [a, b] = await newPeople(t, 2)
  const { teamId } = await newTeam(a)
  await lie('broken-promise', b)
  await act(a, 'invite', teamId, b.email, 'viewer')
  const nested = '['.repeat(200) + ']'.repeat(200)
  for (const [route, outcome, answer] of [
    [
      '/api/encryption/data',
      'deferred',
      answer => JSON.stringify({ ...JSON.parse(answer), encryptedPrivateKey: null }),
    ],
    ['/api/kt/self', 'deferred', () => nested],
    ['/api/kt/self', 'deferred', () => '{"label": "\\ud800"}'],
    ['/api/kt/label', 'clean', () => nested],
  ]) {
    a.line.afterServer = request => {
      if (request.path.split('?')[0] === route) request.answer = answer(request.answer)
    }
    await a.restart()
    a.calls.length = 0
    await a.audits.runAudits(runOf(a))
    assert.equal(a.auditStore.useAudits.getState().last.outcome, outcome, route)
    assert.ok(a.calls.includes('km_kt_promise_audit'))
  }
})

test('a server whose teams never fit its entries is told of, and not asked without end', async t => {
  const [a] = await newPeople(t, 1)
  a.line.afterServer = request => {
    if (request.path === '/api/teams')
      request.answer = JSON.stringify({ ...JSON.parse(request.answer), stamp: null })
  }
  await a.restart()
  assert.match((await a.sync()).failure, /don't fit together/)
  a.line.afterServer = () => {}
  await a.restart()
  assert.equal((await a.sync()).failure, '')
})

test('thousands of teams that a server invents are not listed, and those of the account stay', async t => {
  const [a] = await newPeople(t, 1)
  const { teamId } = await newTeam(a)
  a.line.afterServer = request => {
    if (request.path !== '/api/teams') return
    const { teams, ...others } = JSON.parse(request.answer)
    const invented = Array.from({ length: 5000 }, (_, i) => ({ id: `invented ${i}`, role: 'owner' }))
    request.answer = JSON.stringify({ ...others, teams: [...invented, ...teams] })
  }
  await a.restart()
  await catchUp(a)
  assert.equal(teamOn(a, teamId).refusal, undefined)
  assert.ok(a.teamStore.useTeamStore.getState().teams.length < 100)
  a.line.afterServer = () => {}
  await catchUp(a)
  assert.deepEqual(
    a.teamStore.useTeamStore.getState().teams.map(({ id }) => id),
    [teamId],
  )
})

test('a team stays, though the server names a status for its member that nobody knows', async t => {
  const [a, b] = await newPeople(t, 2)
  const { teamId } = await newTeam(a, b)
  for (const inviteStatus of [null, 7, 'suspended']) {
    b.line.afterServer = request => {
      if (request.path !== '/api/teams') return
      const { teams, ...others } = JSON.parse(request.answer)
      request.answer = JSON.stringify({ ...others, teams: teams.map(team => ({ ...team, inviteStatus })) })
    }
    await b.restart()
    await catchUp(b)
    assert.deepEqual([teamOn(b, teamId)?.refusal, namesOn(b)], [undefined, ['web']], String(inviteStatus))
  }
})

test('what is damaged in a team is told in plain words, and the team comes back', async t => {
  const [a] = await newPeople(t, 1)
  const { teamId } = await newTeam(a)
  for (const damage of [
    { encryptedPayload: 7 },
    { encryptedPayload: '!' },
    { encryptedPayload: 'AAAA' },
    { keyChain: [null] },
    { wrap: { encryptedTek: 'AAAA', tekNonce: '', tekVersion: 1 } },
  ]) {
    a.line.afterServer = request => {
      if (request.path !== '/api/teams') return
      const { teams, ...others } = JSON.parse(request.answer)
      request.answer = JSON.stringify({ ...others, teams: [{ ...teams[0], ...damage }] })
    }
    await a.teamLoading.teamsOf(runOf(a)).loadTeams()
    assert.equal(teamOn(a, teamId).refusal, "The server's record of this team can't be read.")
  }
  a.line.afterServer = () => {}
  await catchUp(a)
  assert.equal(teamOn(a, teamId).refusal, undefined)

  const noName = { encryptedPayload: 'AAAA', payloadNonce: 'AAAA', tekVersion: 1 }
  await runOf(a).ask(`/api/teams/${teamId}`, noName, { method: 'PUT' })
  await a.teamLoading.teamsOf(runOf(a)).loadTeams()
  assert.equal(teamOn(a, teamId).refusal, a.teamLoading.unreadable)
  await act(a, 'renameTeam', teamId, 'Ops again')
  assert.deepEqual([teamOn(a, teamId).name, teamOn(a, teamId).refusal], ['Ops again', undefined])
})

test('keys of a member that nobody can read leave the others their safety numbers', async t => {
  const [a, b, c] = await newPeople(t, 3)
  const { teamId } = await newTeam(a, b, c)
  a.line.afterServer = request => {
    if (!request.path.endsWith('/members')) return
    const members = JSON.parse(request.answer)
    const broken = members.map(member =>
      member.userId === b.userId ? { ...member, signedKeyList: 7 } : member,
    )
    request.answer = JSON.stringify([null, ...broken])
  }
  const members = await a.members.loadMembers(runOf(a), teamId, detailsOn(a).chains[teamId])
  const stateOf = ({ userId }) => members.find(member => member.userId === userId).safety?.state
  assert.deepEqual([a, b, c].map(stateOf), [undefined, 'refused', 'ready'])
})

test("a team whose new key the server doesn't hand out keeps no other team from loading", async t => {
  const [a, b, c] = await newPeople(t, 3)
  const { teamId } = await newTeam(b, a)
  const other = await act(b, 'createTeam', 'Old')
  await join(b, other, a)
  await act(b, 'renameTeam', other, 'New')
  await act(b, 'invite', teamId, c.email, 'viewer')
  await act(b, 'removeMember', teamId, c.userId)
  for (const [route, body] of [
    ['/join-data', '{}'],
    ['/join-data', ''],
    ['/encryption/data', '{}'],
  ]) {
    a.line.fault = ({ path }) => path.endsWith(route) && { status: 200, body }
    await a.restart()
    await catchUp(a)
    assert.deepEqual(
      [teamOn(a, teamId).refusal, teamOn(a, other).name],
      ["The server's record of this team can't be read.", 'New'],
    )
  }
})

test('the warning about keys that the log never showed names the person, also after a restart', async t => {
  const [a, b] = await newPeople(t, 2)
  const { teamId } = await newTeam(a)
  await lie('broken-promise', b)
  a.line.afterServer = request => {
    if (request.path.startsWith('/api/teams/user-public-key'))
      request.answer = JSON.stringify({ ...JSON.parse(request.answer), email: 'somebody@else.example' })
  }
  await act(a, 'invite', teamId, b.email, 'viewer')
  a.line.afterServer = () => {}
  a.answers.km_kt_promise_audit = () => [{ outcome: 'broken', since: 1 }] // as three days later
  await a.restart()
  assert.deepEqual(await warningsOn(a), [`The server's log has not shown the keys for ${b.email} yet.`])
})

test("a team's entry that a server has damaged opens again as soon as the server gives it whole", async t => {
  const [a] = await newPeople(t, 1)
  await newTeam(a)
  a.line.afterServer = request => {
    if (!isPull(request) || request.status !== 200) return
    const snapshot = JSON.parse(request.answer)
    for (const host of snapshot.hosts) host.cekNonce = 'AAAA'
    request.answer = JSON.stringify(snapshot)
  }
  await a.restart()
  await a.sync()
  a.line.afterServer = () => {}
  await a.restart()
  await a.sync()
  assert.deepEqual([namesOn(a), a.hosts.useHosts.getState().unreadable], [['web'], []])
})

test("while a server doesn't answer about a team's new key, entries can be changed", async t => {
  const [a, b, c] = await newPeople(t, 3)
  const { teamId } = await newTeam(a, b, c)
  const answer = Promise.withResolvers()
  // After 30 seconds the page gives up the request, and what had to wait for it goes on.
  const isInTime = work => Promise.race([work.then(() => true), pause(15_000, false, { ref: false })])
  const asked = (person, route) =>
    new Promise(resolve => {
      person.line.fault = ({ path }) => (path.endsWith(route) ? (resolve(), answer.promise) : undefined)
    })
  const rotating = asked(a, '/rotate')
  const removal = act(a, 'removeMember', teamId, c.userId)
  await rotating
  assert.ok(await isInTime(addHost(a, 'made meanwhile')))
  const { id } = hostsOf(a).find(({ name }) => name === 'web')
  assert.ok(await isInTime(a.hosts.updateHost(id, { name: 'renamed meanwhile' })))

  b.line.afterServer = request => {
    if (request.path !== '/api/teams') return
    const { teams, ...others } = JSON.parse(request.answer)
    for (const { keyChain } of teams) keyChain.push({ ...keyChain.at(-1), tekVersion: 2 })
    request.answer = JSON.stringify({ ...others, teams })
  }
  const joining = asked(b, '/join-data')
  const loading = b.teamLoading
    .teamsOf(runOf(b))
    .loadTeams()
    .catch(() => {})
  await joining
  assert.ok(await isInTime(addHost(b, 'mine')))

  answer.resolve()
  b.line.afterServer = () => {}
  await Promise.all([removal, loading])
  await catchUp(a, b)
  assert.deepEqual([await versionOn(a, teamId), await versionOn(b, teamId)], [2, 2])
  assert.deepEqual(namesOn(b), ['made meanwhile', 'mine', 'renamed meanwhile'])
})
