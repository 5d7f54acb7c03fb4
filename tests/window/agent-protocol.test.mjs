import assert from 'node:assert/strict'
import { createHash } from 'node:crypto'
import { after, before, test } from 'node:test'

import { clients, connectAgent, connectOnce, letAgentsIn, playUser, shareHost } from './agent-client.mjs'
import { openWindow, until } from './driver.mjs'
import { loadHost, startServer } from './server.mjs'

let window
let server
let hostId
let access
const agents = []

before(async () => {
  server = await startServer()
  window = await openWindow()
  await window.pageIsReady()
  await playUser(window)
  hostId = await loadHost(window, server, 'web')
  await connectOnce(window, hostId)
  access = await letAgentsIn(window)
  await shareHost(window, hostId)
})
after(async () => {
  await Promise.all(agents.map(({ client }) => client.close()))
  server.stop()
  await window.close()
})

const connect = async (...how) => agents[agents.push(await connectAgent(access, ...how)) - 1]
const sha256 = text => createHash('sha256').update(text).digest('hex')
const withSortedKeys = (_, value) =>
  value?.constructor === Object
    ? Object.fromEntries(Object.entries(value).sort(([a], [b]) => (a < b ? -1 : 1)))
    : value
const oldestQuestion = () => until(async () => (await window.call('agents_get_state')).approvals[0])

for (const [name, version, ...how] of [
  ['the first client', '2025-11-25', clients.sdk],
  ['the second client', '2025-11-25', clients.client],
  [
    'the second client without a handshake',
    '2026-07-28',
    clients.client,
    { versionNegotiation: { mode: 'auto' } },
  ],
])
  test(`${name} finds the tools and uses them`, async () => {
    const { client, transport, use } = await connect(...how)
    assert.equal(transport.protocolVersion, version)
    assert.equal(transport.sessionId === undefined, version === '2026-07-28')
    const [release] = (await window.call('plugin:app|version')).split('-')
    assert.deepEqual(client.getServerVersion(), { name: 'velith', version: release })
    assert.deepEqual(client.getServerCapabilities(), { tools: {} })
    assert.equal(
      sha256(client.getInstructions()),
      'ae16c366a672a0193a19a3430b3a7630e59db791992fac07933a3d69837329e9',
    )
    assert.equal(
      sha256(JSON.stringify((await client.listTools()).tools, withSortedKeys)),
      '5ea189eda171478bd9cbca4aa6fc872fc8b392188900b2734ebcb8f5a8cc66a2',
    )

    assert.equal(JSON.parse(await use('list_servers')).servers[0].id, hostId)
    assert.equal(
      await use('run_command', { server: 'web', command: 'echo a; echo b' }),
      'exit_code: 0\nstdout:\na\nb\nstderr: (empty)\n',
    )
    const content = 'é'.repeat(524_288)
    assert.equal(await use('write_file', { server: 'web', path: 'x', content }), 'Wrote 1048576 bytes to x.')
    assert.ok(
      JSON.parse(await use('read_file', { server: 'web', path: 'x', max_bytes: 1e7 })).content === content,
    )
    assert.equal(await use('reboot', {}), '!velith has no tool "reboot".')
  })

test('a client hears why it is refused, also in the middle of a large body', async () => {
  const post = async (headers, size) => {
    const answer = await fetch(access.url, { method: 'POST', headers, body: 'x'.repeat(size) })
    return `${answer.status} ${await answer.text()}`
  }
  const key = { Authorization: `Bearer ${access.token}` }
  assert.equal(await post(key, 4_194_305), '413 Payload Too Large: request body exceeds 4194304 bytes')
  assert.match(await post(key, 4_194_304), /^400 .*Parse error/)
  assert.equal(
    await post({ ...key, Origin: 'null' }, 3e6),
    "403 velith's agent server does not answer web pages.",
  )
  assert.match(await post({}, 3e6), /^401 Unknown access key/)
})

test('a call that waits for the user answers in time, and its action outlives the client', async () => {
  await shareHost(window, hostId, { commands: 'ask' })
  const first = await connect()
  const pending = await first.use('run_command', { server: 'web', command: 'echo late' })
  const [, request_id] = pending.match(/^status: waiting_for_approval\nrequest_id: (.+)\n/)
  await first.client.close()

  const { id, createdAt, expiresAt } = await oldestQuestion()
  assert.equal(expiresAt - createdAt, 600_000)
  assert.equal(await window.call('agents_answer_approval', { id, answer: 'once' }), null)
  const { use } = await connect()
  assert.equal(await use('await_request', { request_id }), 'exit_code: 0\nstdout:\nlate\nstderr: (empty)\n')
  assert.equal((await window.call('agents_list_activity')).at(-1).outcome, 'approved')
})

test('all that agents hold ends with the account', async () => {
  await shareHost(window, hostId, { commands: 'allowlist', rules: ['sleep *'] })
  const { use } = await connect()
  const goodbyes = () => server.log().split('Closed by velith').length - 1
  await until(() => goodbyes() === 2) // of the two shares that were replaced
  assert.match(await use('list_directory', { server: 'web' }), /"name": "x"/)
  const calls = ['sleep 1000', 'id'].map(command =>
    assert.rejects(use('run_command', { server: 'web', command })),
  )
  await oldestQuestion()

  assert.equal(await window.call('km_logout'), null)
  await Promise.all(calls)
  // A connection that was kept open can end only as it is used again.
  await until(
    () => fetch(access.url).catch(failure => failure.cause.code),
    answer => answer === 'ECONNREFUSED',
  )
  await until(() => goodbyes() === 3)
  assert.match(await window.call('agents_get_state'), /^velith is locked or signed out/)
})
