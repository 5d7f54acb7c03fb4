// The program's own requests to a server, and what it does with the answers, against a server that plays a script.
import assert from 'node:assert/strict'
import { createHash, createPublicKey, verify } from 'node:crypto'
import { once } from 'node:events'
import { createServer } from 'node:http'
import { after, before, test } from 'node:test'

import { openWindow, until } from './driver.mjs'
import { changeSetting } from './person.mjs'

/** By path: what a request gets, as [headers, body]. Nothing means silence. */
const answers = {
  '/api/hosts': [{}, {}],
  '/api/auth/get-session': [{}, null],
  '/api/auth/opaque/login/finish': [{ 'Set-Auth-Token': 'T1' }, { user: { id: 'u1' }, token: 'T1' }],
}
const requests = []

/** Hears the first frame of a WebSocket (RFC 6455), which is short, and closes it at once. */
const frames = []
function bye(request, socket) {
  const key = `${request.headers['sec-websocket-key']}258EAFA5-E914-47DA-95CA-C5AB0DC85B11`
  const accept = createHash('sha1').update(key).digest('base64')
  const upgrade = 'HTTP/1.1 101 Switching Protocols\r\nUpgrade: websocket\r\nConnection: Upgrade\r\n'
  socket.write(`${upgrade}Sec-WebSocket-Accept: ${accept}\r\n\r\n`)
  socket.once('data', ([, size, ...bytes]) => {
    const text = bytes.slice(4, 4 + (size & 127)).map((byte, i) => byte ^ bytes[i % 4])
    frames.push(String(Buffer.from(text)))
    socket.write(Buffer.concat([Buffer.from([0x88, 5, 4001 >> 8, 4001 & 255]), Buffer.from('bye')]))
  })
  socket.on('error', () => {})
}

let url, window
before(async () => {
  const server = createServer(async (request, response) => {
    const body = Buffer.concat(await request.toArray()).toString()
    requests.push({ path: request.url, authorization: request.headers.authorization, body })
    if (!answers[request.url]) return
    const [headers, answer] = answers[request.url]
    response.writeHead(200, headers).end(JSON.stringify(answer))
  })
  server.on('upgrade', bye)
  await once(server.listen(0, '127.0.0.1').unref(), 'listening')
  url = `http://127.0.0.1:${server.address().port}`
  window = await openWindow()
  await window.canBeUsed()
  await changeSetting(window, 'selfHostedUrl', url)
})
after(() => window.close())

const fetchAs = (userId, path, more = {}) =>
  window.call('selfhosted_fetch', { url: url + path, method: 'GET', headers: {}, userId, ...more })
const signInAs = userId => {
  answers['/api/auth/opaque/login/finish'][1].user.id = userId
  return fetchAs(userId, '/api/auth/opaque/login/finish', { method: 'POST', body: '{}' })
}

test('before a vault is open only the routes that lead there carry its token, which the page never sees', async () => {
  assert.equal(
    await fetchAs('u1', '/api/hosts'),
    'Not signed in: /api/hosts is not available before the vault of user u1 is unlocked',
  )
  const { headers, body } = await signInAs('u1')
  assert.match(body, /^\{"token":"velith-session:[0-9a-f]{32}","user":\{"id":"u1"\}\}$/)
  assert.ok(!Object.keys(headers).includes('set-auth-token'))
  await fetchAs('u1', '/api/auth/get-session')
  assert.deepEqual(
    requests.splice(0).map(({ path, authorization }) => [path, authorization]),
    [
      ['/api/auth/opaque/login/finish', undefined],
      ['/api/auth/get-session', 'Bearer T1'],
    ],
  )
})

test('a request that is not allowed is never sent', async () => {
  const elsewhere = `${url.replace(/\d+$/, port => (port > 60_000 ? port - 1 : +port + 1))}/api/hosts`
  const cloud = { url: `${url}/api/hosts`, method: 'GET', headers: {} }
  for (const [refusal, answer] of [
    [
      /^selfhosted_fetch does not accept a caller-supplied Authorization header$/,
      fetchAs(null, '/api/hosts', { headers: { AUTHORIZATION: 'x' } }),
    ],
    [
      /^URL not allowed: self-hosted requests must target the configured backend$/,
      fetchAs(null, '', { url: elsewhere }),
    ],
    [
      /^URL not allowed: cloud requests must target an velith API host \(HTTPS\) or localhost$/,
      window.call('cloud_fetch', cloud),
    ],
    [/^Request failed: /, fetchAs(null, '/api/hosts', { headers: { x: '1\r\ny: 2' } })],
    [
      /^Request failed: /,
      window.run(
        url =>
          velith
            .call('selfhosted_fetch', { url: url + 'a'.repeat(9e6), method: 'GET', headers: {} })
            .catch(refusal => refusal),
        `${url}/api/hosts`,
      ),
    ],
  ])
    assert.match(await answer, refusal)
  assert.deepEqual(requests, [])
})

test('the live connection begins with the token, and tells its end once', async () => {
  await window.openVault()
  const userId = await window.call('km_get_user_id')
  await signInAs(userId)
  const heard = await window.run(
    async (url, userId) => {
      const heard = []
      const channel = __VELITH_SHELL__.register(({ message }) => message && heard.push(message))
      const onMessage = `__CHANNEL__:${channel}`
      const id = await velith.call('ws_proxy_open', { url, userId, onMessage })
      while (heard.length < 2) await new Promise(resolve => setTimeout(resolve, 10))
      const refusal = await velith.call('ws_proxy_send', { id, data: 'x' }).catch(refusal => refusal)
      return [id, heard, refusal]
    },
    `${url.replace('http', 'ws')}/ws`,
    userId,
  )
  assert.deepEqual(frames, ['{"type":"auth","token":"T1"}'])
  assert.deepEqual(heard, [
    1,
    [{ type: 'open' }, { type: 'closed', code: 4001, reason: 'bye' }],
    'no open WebSocket with id 1',
  ])
})

test('the device proves itself, and waits ten seconds for a silent server', async () => {
  const expectedUserId = await window.call('km_get_user_id')
  const attest = () => window.call('device_attest', { server: `${url}/`, expectedUserId })
  assert.equal(await attest(), 'The server did not answer in time')
  answers['/api/devices/challenge'] = [{}, { challenge: 'ünique' }]
  answers['/api/devices/attest'] = [{}, { recorded: true }]
  requests.length = 0
  assert.deepEqual(await attest(), { status: 200, body: { recorded: true } })
  const [asked, proved] = await until(
    () => requests,
    ({ length }) => length === 2,
  )
  assert.deepEqual([asked.authorization, proved.authorization], ['Bearer T1', 'Bearer T1'])
  const proof = JSON.parse(proved.body)
  assert.deepEqual(Object.keys(proof), ['challenge', 'name', 'platform', 'publicKey', 'signature'])
  const key = { kty: 'OKP', crv: 'Ed25519', x: Buffer.from(proof.publicKey, 'base64').toString('base64url') }
  const message = Buffer.from(`velith-device-attest/v1\n${proof.challenge}`)
  const signature = Buffer.from(proof.signature, 'base64')
  assert.ok(verify(null, message, createPublicKey({ key, format: 'jwk' }), signature))
})
