import { until } from '../../../tests/window/driver.mjs'
import { chooseServer, signUp } from '../../../tests/window/server-account.mjs'
import { startRelay, startStandIn } from '../../../tests/window/stand-in.mjs'
import { inWindow, large, small, take } from '../camera.mjs'

const standIn = await startStandIn()
const line = await startRelay(standIn)

const trust = (window, hostname, hostKeyType, age) =>
  window.run(
    async input => {
      const expectedUserId = await velith.call('km_get_user_id')
      const { encryptedCek, cekNonce, encryptedPayload, payloadNonce, payloadAad, id, hostnameHash } =
        await velith.call('fingerprint_encrypt', { input: { ...input, expectedUserId } })
      await velith.call('cache_execute_sql', {
        sql: `INSERT INTO cache_encrypted_fingerprint (cacheOwnerUserId, userId, source, createdAt, updatedAt, id, hostnameHash,
          encryptedCek, cekNonce, encryptedPayload, payloadNonce, payloadAad) VALUES (?1, ?1, 'device', 1, 1, ?, ?, ?, ?, ?, ?, ?)`,
        params: [
          expectedUserId,
          id,
          hostnameHash,
          encryptedCek,
          cekNonce,
          encryptedPayload,
          payloadNonce,
          payloadAad,
        ],
        method: 'run',
      })
    },
    {
      ...{ hostname, port: 22, hostKeyType, algorithm: 'sha256' },
      fingerprint: `SHA256:${btoa(hostname + hostKeyType + hostname + hostname).slice(0, 43)}`,
      ...{ firstSeen: Date.now() - 90 * age, lastSeen: Date.now() - age },
    },
  )

await inWindow(async window => {
  await chooseServer(window, line.url)
  await signUp(window, standIn, { email: 'anna@example.com', password: 'correct horse', name: 'Anna' })
  await window.click('link', 'Fingerprints')
  await window.sees('No fingerprints yet')
  await take(window, 'no-fingerprints')
  await trust(window, 'gate.example.com', 'ssh-ed25519', 3_600_000)
  await trust(window, '10.0.0.17', 'ecdsa-sha2-nistp256', 200_000_000)
  await window.reload()
  await window.sees('gate.example.com')
  await take(window, 'fingerprints', { sizes: [large, small] })

  await window.click('link', 'Hosts')
  const refusals = [
    { status: 409, body: '{"code":"CONFLICT"}' },
    { status: 422, body: '{"code":"REFUSED","error":"This account has no room for more entries."}' },
  ]
  line.fault = ({ method }) => (method === 'PUT' ? (refusals.shift() ?? 'cut') : undefined)
  for (const name of ['web-1', 'db-1', 'mail']) {
    await window.click('button', 'New host')
    for (const field of Object.entries({
      Name: name,
      Address: `${name}.example.com`,
      User: 'ops',
      Password: 'secret',
    }))
      await window.type(...field)
    await window.click('button', 'Add host')
  }
  await until(async () => (await window.call('accounts_list'))[0].refusedChanges === 1)
  await window.click('button', 'Sync needs attention')
  await window.sees('The server could not be reached')
  await take(window, 'kept-copies', { sizes: [large, small] })
})
