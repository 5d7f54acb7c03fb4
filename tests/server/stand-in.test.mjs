// Other tests prove the client by what the stand-in refuses: so it has to refuse.
import assert from 'node:assert/strict'
import {
  createHash,
  createPrivateKey,
  createPublicKey,
  randomUUID,
  verify,
  X509Certificate,
} from 'node:crypto'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'

import { startRelay, startStandIn } from '../window/stand-in.mjs'
import { linkHash, membersAfter, signingEncoding } from './key-chain.mjs'
import {
  concat,
  keyListData,
  keyListMessage,
  newPrivateKey,
  publicKeyOf,
  recordMessage,
  signed,
} from './signatures.mjs'

const folder = mkdtempSync(join(tmpdir(), 'stand-in-'))
after(() => rmSync(folder, { recursive: true }))
let server = await startStandIn('--log', `--state=${folder}`)
const relay = await startRelay(server)

// Its start has installed these.
const { client, ready } = await import('@serenity-kit/opaque')
const { prove } = await import('./log/vrf.mjs')
const { ed25519 } = await import('@noble/curves/ed25519.js')
const { bytesToNumberLE, numberToBytesLE } = await import('@noble/curves/utils.js')
await ready

const cheap = {
  password: 'pw',
  keyStretching: { 'argon2id-custom': { memory: 8, iterations: 1, parallelism: 1 } },
}

async function ask(person, method, path, body) {
  const headers = { authorization: `Bearer ${person.token}` }
  const answer = await fetch(`${relay.url}/api${path}`, {
    method,
    headers,
    body: body && JSON.stringify(body),
  })
  person.token = answer.headers.get('set-auth-token') ?? person.token
  return answer.status === 204 ? undefined : answer.json()
}

async function register(person, route, more) {
  const { clientRegistrationState, registrationRequest } = client.startRegistration(cheap)
  const answer = await ask(person, 'POST', `${route}/start`, { email: person.email, registrationRequest })
  const { registrationRecord } = client.finishRegistration({ ...cheap, clientRegistrationState, ...answer })
  return ask(person, 'POST', `${route}/finish`, {
    email: person.email,
    name: '',
    registrationRecord,
    ...more,
  })
}

async function signIn(person) {
  const { clientLoginState, startLoginRequest } = client.startLogin(cheap)
  const start = await ask(person, 'POST', '/auth/opaque/login/start', {
    email: person.email,
    startLoginRequest,
  })
  const { finishLoginRequest } = client.finishLogin({ ...cheap, clientLoginState, ...start })
  return ask(person, 'POST', '/auth/opaque/login/finish', { loginId: start.loginId, finishLoginRequest })
}

async function mailedCode(person, type) {
  await ask(person, 'POST', '/auth/email-otp/send-verification-otp', { email: person.email, type })
  return (await server.codes(person.email, type)).at(-1)
}

async function newPerson() {
  const person = { id: randomUUID(), email: `${randomUUID()}@example.org`, key: newPrivateKey() }
  const keys = {
    signingPublicKey: publicKeyOf(person.key),
    x25519PublicKey: publicKeyOf(newPrivateKey('x25519')),
  }
  await register(person, '/auth/opaque/register', { userId: person.id })
  assert.equal((await signIn(person)).code, 'EMAIL_NOT_VERIFIED')
  const otp = await mailedCode(person, 'email-verification')
  await ask(person, 'POST', '/auth/email-otp/verify-email', { email: person.email, otp })
  const data = keyListData(person.id, keys, 1)
  for (const [route, body] of Object.entries({
    'complete-setup': { encryptedDek: 'a', dekNonce: 'b', argon2Salt: 'c' },
    'save-signing-keys': { ...keys, encryptedSigningKey: 'd', signingKeyNonce: 'e' },
    'save-x25519-keys': { ...keys, encryptedPrivateKey: 'f', privateKeyNonce: 'g' },
    'save-key-list': { data, signature: signed(person.key, keyListMessage(data)) },
  }))
    assert.deepEqual(await ask(person, 'POST', `/encryption/${route}`, body), {})
  return { ...person, ...keys }
}

function put(person, changes) {
  const sealed = {
    encryptedCek: 'a',
    cekNonce: 'b',
    encryptedPayload: 'c',
    payloadNonce: 'd',
    payloadAad: 'e',
  }
  const numbers = { cekVersion: 1, dekVersion: 1, schemaVersion: 1, createdAt: 1, updatedAt: 1 }
  const record = { userId: person.id, ...sealed, ...numbers, ...changes }
  const signature = signed(person.key, recordMessage(record, person.id))
  return ask(person, 'PUT', `/hosts/${record.id}`, { signature, ...record })
}

test('the first write wins, and one that changes nothing succeeds', async () => {
  const [ann, bob] = [await newPerson(), await newPerson()]
  const id = randomUUID()
  const { syncedAt } = await put(ann, { id })
  assert.deepEqual(await put(ann, { id }), { syncedAt })
  for (const [person, changes, code] of [
    [ann, { updatedAt: 2 }, 'CONFLICT'],
    [ann, { syncedAt, signature: signed(ann.key, 'other') }, 'REFUSED'],
    [ann, { syncedAt, dekVersion: 2 }, 'REFUSED'],
    [bob, { syncedAt }, 'REFUSED'],
    [bob, { id: `settings-${ann.id}` }, 'REFUSED'],
    [{ ...ann, token: 'none' }, { syncedAt }, 'UNAUTHORIZED'],
  ])
    assert.equal((await put(person, { id, ...changes })).code, code)
  assert.deepEqual((await ask(bob, 'GET', '/sync')).hosts, [])
  assert.equal(await ask(ann, 'GET', `/sync?cursor=${syncedAt}`), undefined)

  const deleted = await ask(ann, 'DELETE', `/hosts/${id}?syncedAt=${syncedAt}`)
  assert.deepEqual(await ask(ann, 'DELETE', `/hosts/${id}?syncedAt=${syncedAt}`), deleted)
  await server.stop()
  server = await startStandIn('--log', `--state=${folder}`, `--port=${server.port}`)
  assert.deepEqual((await ask(ann, 'GET', '/sync')).deletedIds, [id])
})

test('a reset ends the sessions, and a mailbox alone changes no vault', async () => {
  const ann = await newPerson()
  const socket = new WebSocket(`${relay.url}/ws`)
  await once(socket, 'open')
  socket.send(JSON.stringify({ type: 'auth', token: ann.token }))
  assert.equal((await once(socket, 'message'))[0].data, '{"type":"ready","cursor":0}')
  const closed = once(socket, 'close')
  await register(ann, '/auth/opaque/register/reset', { otp: await mailedCode(ann, 'forget-password') })
  assert.equal((await closed)[0].code, 4001)
  assert.equal((await ask(ann, 'GET', '/auth/get-session')).code, 'SESSION_REVOKED')
  assert.equal(await ask({ token: 'none' }, 'GET', '/auth/get-session'), null)

  await signIn(ann)
  const { challenge } = await ask(ann, 'POST', '/encryption/recovery-challenge', {
    purpose: 'complete-recovery',
  })
  const recovery = { challenge, proof: signed(ann.key, challenge), encryptedDek: 'x', dekNonce: 'y' }
  assert.equal((await ask(ann, 'POST', '/encryption/complete-recovery', recovery)).code, 'INVALID_PROOF')
  assert.equal((await ask(ann, 'POST', '/encryption/save-recovery-key', {})).code, 'STEP_UP_REQUIRED')
  assert.equal((await put(ann, { id: randomUUID() })).code, 'RECOVERY_REQUIRED')
})

const grant = ({ id, signingPublicKey }, admin) => ({ kind: 'grant', userId: id, signingPublicKey, admin })
const wrap = { encryptedTek: 'a', tekNonce: 'b', tekVersion: 1 }

/** The link that makes this change of the team's members. */
function nextLink(signer, teamId, head, change) {
  const link = {
    seq: (head?.seq ?? 0) + 1,
    prevHash: head ? linkHash(teamId, head) : '',
    tekVersion: 1,
    tekCommitment: Buffer.alloc(32).toString('base64'),
    members: membersAfter(head?.members ?? [], change),
    signerUserId: signer.id,
  }
  return { ...link, signature: signed(signer.key, signingEncoding(teamId, link)) }
}

/** A signature that begins with a point of small order. Node verifies it, and devices don't. */
function looselySigned(key, message) {
  const seed = Buffer.from(createPrivateKey(key).export({ format: 'jwk' }).d, 'base64url')
  const { scalar, pointBytes } = ed25519.utils.getExtendedPublicKey(seed)
  const point = Buffer.from([1, ...Array(31).fill(0)])
  const digest = createHash('sha512')
    .update(concat(point, pointBytes, message))
    .digest()
  const s = (bytesToNumberLE(digest) * scalar) % ed25519.Point.Fn.ORDER
  const signature = concat(point, numberToBytesLE(s, 32))
  assert.ok(verify(null, message, createPublicKey(key), signature))
  return signature.toString('base64')
}

async function newTeam(owner) {
  const id = randomUUID()
  const keyLink = nextLink(owner, id, undefined, grant(owner, true))
  await ask(owner, 'POST', '/teams', { id, encryptedPayload: 'c', payloadNonce: 'd', ...wrap, keyLink })
  return { id, keyLink }
}

function invite(owner, team, person, role, keyLink) {
  const invitation = { userId: person.id, role, tekVersion: 1, inviteBlob: 'e', inviteBlobNonce: 'f' }
  return ask(owner, 'POST', `/teams/${team.id}/members`, { ...invitation, keyLink })
}

test('a team changes only by a link that makes that very change', async () => {
  const [ann, bob] = [await newPerson(), await newPerson()]
  const team = await newTeam(ann)
  const link = admin => nextLink(ann, team.id, team.keyLink, grant(bob, admin))
  assert.deepEqual((await invite(ann, team, bob, 'viewer')).change, grant(bob, false))
  const signedAs = signature => ({ ...link(false), signature })
  const misspelled = signedAs(`${link(false).signature}\n`)
  const loose = signedAs(looselySigned(ann.key, signingEncoding(team.id, link(false))))
  for (const wrong of [link(true), misspelled, loose])
    assert.equal((await invite(ann, team, bob, 'viewer', wrong)).code, 'KEY_LINK_REQUIRED')
  assert.deepEqual(await invite(ann, team, bob, 'viewer', link(false)), {})
  assert.deepEqual((await ask(bob, 'GET', '/teams')).teams, [
    { id: team.id, role: 'viewer', inviteStatus: 'pending' },
  ])
  const longName = { encryptedPayload: 'x'.repeat(4097), payloadNonce: 'y', tekVersion: 1 }
  assert.equal((await ask(ann, 'PUT', `/teams/${team.id}`, longName)).code, 'TOO_LARGE')
  await ask(bob, 'PUT', `/teams/${team.id}/key`, wrap)

  const host = { id: randomUUID(), userId: null, teamId: team.id, tekVersion: 1 }
  assert.equal((await put(bob, host)).code, 'REFUSED')
  assert.equal((await put(ann, { ...host, tekVersion: 2 })).code, 'TEAM_KEY_CHANGED')
  const { syncedAt } = await put(ann, host)
  const { cursor, hosts } = await ask(bob, 'GET', '/sync')
  assert.deepEqual([cursor, hosts.map(({ id }) => id)], [syncedAt, [host.id]])
})

test('an entry moves to another vault in one step, for those who may write in both and take it out', async () => {
  const [ann, bob] = [await newPerson(), await newPerson()]
  const [team, other] = [await newTeam(ann), await newTeam(ann)]
  await invite(ann, team, bob, 'maintainer', nextLink(ann, team.id, team.keyLink, grant(bob, false)))
  await ask(bob, 'PUT', `/teams/${team.id}/key`, wrap)
  const id = randomUUID()
  const inTeam = ({ id }) => ({ userId: null, teamId: id, tekVersion: 1 })
  const seenBy = async person => {
    const { hosts, deletedIds } = await ask(person, 'GET', '/sync')
    return [hosts.map(({ teamId }) => teamId), deletedIds]
  }

  const { syncedAt: first } = await put(ann, { id })
  const { syncedAt } = await put(ann, { id, ...inTeam(team), syncedAt: first })
  assert.deepEqual(await put(ann, { id, ...inTeam(team), syncedAt: first }), { syncedAt })
  assert.deepEqual(
    [await seenBy(ann), await seenBy(bob)],
    [
      [[team.id], [id]],
      [[team.id], []],
    ],
  )
  for (const [person, changes, code] of [
    [ann, { syncedAt: first }, 'CONFLICT'],
    [bob, { syncedAt: first }, 'CONFLICT'],
    [bob, { syncedAt }, 'REFUSED'],
    [bob, { syncedAt, ...inTeam(other) }, 'REFUSED'],
    [await newPerson(), { syncedAt }, 'REFUSED'],
  ])
    assert.equal((await put(person, { id, ...changes })).code, code)

  await server.test('team', { teamId: team.id, policy: { egressToPersonalMinRole: 'maintainer' } })
  const moved = await put(bob, { id, syncedAt })
  assert.equal((await put(ann, { id, ...inTeam(team), syncedAt: moved.syncedAt })).code, 'REFUSED')
  assert.deepEqual(
    [await seenBy(ann), await seenBy(bob)],
    [
      [[], [id]],
      [[null], [id]],
    ],
  )
  assert.equal(await ask(ann, 'GET', `/sync?cursor=${moved.syncedAt}`), undefined)
})

test("an epoch's certificate names its chain hash", async () => {
  const { epoch } = await ask(await newPerson(), 'GET', '/kt/self?fromRevision=0')
  assert.match(
    new X509Certificate(epoch.certificate).subjectAltName,
    new RegExp(`^DNS:${epoch.chainHash.slice(0, 32)}`),
  )
})

test("the VRF gives RFC 9381's example 16", () => {
  const seed = Buffer.from('9d61b19deffd5a60ba844af492ec2cc44449c5697b326919703bac031cae7f60', 'hex')
  const { proof, output } = prove(seed, '')
  assert.match(proof.toString('hex'), /^8657106690b5526245a92b003bb079cc.{112}26a528ca76567805$/)
  assert.match(output.toString('hex'), /^90cf1df3b703cce59e2a35b925d41116/)
})
