import assert from 'node:assert/strict'
import { createPrivateKey, sign } from 'node:crypto'
import { once } from 'node:events'
import { createServer } from 'node:http'
import { after, before, test } from 'node:test'

import { storeKeyringDocument } from './device.mjs'
import { openWindow } from './driver.mjs'
import { encryptionData, exportKey, noDerivation, sealedIdentity } from './known-account.mjs'

const userId = 'u1'

// The account's server: it has one thing to say, and one key to sign with.
let wrap
const server = createServer((request, response) => {
  const isAllowed = request.url === '/api/encryption/data' && request.headers.authorization === 'Bearer t'
  response.statusCode = isAllowed ? 200 : 401
  response.end(isAllowed ? JSON.stringify(wrap) : '')
}).listen(0, '127.0.0.1')
const serverKey = createPrivateKey({
  format: 'jwk',
  key: {
    kty: 'OKP',
    crv: 'Ed25519',
    d: 'nWGxne_9WmC6hEr0kuwsxERJxWl7MmkZcDusAxyuf2A',
    x: '11qYAYKxCrfVS_7TyWQHOg7hcvPapiMlrwIaaPcHURo',
  },
})
const permitKey = '11qYAYKxCrfVS/7TyWQHOg7hcvPapiMlrwIaaPcHURo='

let window
let address
before(async () => {
  await once(server, 'listening')
  address = `http://127.0.0.1:${server.address().port}`
  const slot = { [userId]: { token: 't', permit_key: permitKey } }
  const device_seed = Buffer.alloc(32).toString('base64')
  storeKeyringDocument(JSON.stringify({ device_seed, servers: { [address]: slot }, version: 3 }))
  window = await openWindow()
})
after(async () => {
  await window.close()
  server.close()
})

const call = (command, args) => window.call(command, args)
const logIn = key => call('km_login_with_export_key', { userId, exportKey: key, encryptionData })

test('the export key opens the account, and a wrong one changes nothing', async () => {
  assert.equal(await logIn(exportKey), null)
  assert.equal(await logIn('AAEC'), 'exportKey too short (got 3 bytes, expected >= 32)')
  assert.deepEqual([await call('km_get_user_id'), await call('km_get_dek_version')], [userId, 1])
})

test('the account signs what it wrote', async () => {
  const signature = await call('km_sign_entry', {
    entryId: 'k1',
    userId,
    cekVersion: '1',
    ...sealedIdentity,
  })
  assert.equal(
    signature,
    'kZP1BvyeNkDtb9TTxym4PEJe2SZ2TVnnlWYudx6m8NkTvycd8IGGpngP0TfznFnUOpGH7PGlvWSidJtaIJBXAQ==',
  )
  assert.deepEqual(await call('km_bound_recovery_proof_public_key', { userId }), {
    publicKey: '0K7qKg6Is66/vKhwm/e8pDYBmdUEOqFiKZa4dFsLJHA=',
    signature: 'pl362CSYyKRqrA7xBjRDz76Wj//Eiu44VFJuw354Rjr7Rq4QCjqdQvA2+pqisbI2czd60ixK7dyPW8MPRLIcCQ==',
  })
})

// As the server does it: integers with their lowest byte first, texts behind their length.
function signed(permit) {
  const number = (value, size) => {
    const bytes = Buffer.alloc(size)
    size === 4 ? bytes.writeInt32LE(value) : bytes.writeBigInt64LE(BigInt(value))
    return bytes
  }
  const text = value => Buffer.concat([number(Buffer.byteLength(value), 8), Buffer.from(value)])
  const message = Buffer.concat([
    number(permit.version, 4),
    text(permit.userId),
    text(permit.deviceId),
    number(permit.expiresAt, 8),
    number(permit.dekVersion, 4),
    text(permit.sessionId),
    number(permit.issuedAt, 8),
  ])
  return {
    ...permit,
    signingPublicKey: permitKey,
    signature: sign(null, message, serverKey).toString('base64'),
  }
}

test('it comes back after a restart while its server is gone', async () => {
  const account = { userId, authUrl: address, serverMode: 'standalone', selfHostedUrl: address }
  await call('accounts_record', { ...account, profile: { email: 'u@example.com' } })
  const session = await call('sek_store_session', { userId })
  await call('cache_store_remembered_session', { userId, ...session, createdAt: 1 })
  const times = { expiresAt: Date.now() + 600_000, lastRefreshedAt: 2, createdAt: 1 }
  const permit = signed({
    version: 1,
    algorithm: 'ed25519',
    userId,
    deviceId: await call('cache_get_device_id'),
    expiresAt: times.expiresAt,
    dekVersion: 1,
    sessionId: 's1',
    issuedAt: 2,
  })
  const snapshot = {
    version: 1,
    userId,
    email: 'u@example.com',
    ...times,
    betterAuthSession: { user: { name: 'U' }, session: { token: 'secret', expiresAt: 1 } },
    encryptionData,
    status: { needsRecovery: false, needsSetup: false, setupDekVersion: 1 },
    offlinePermit: permit,
  }
  const stored = { userId, email: snapshot.email, snapshotJson: JSON.stringify(snapshot), ...times }
  assert.equal(await call('cache_store_offline_session', stored), null)

  await window.close()
  window = await openWindow()
  const restored = await call('cache_try_restore_local_session')
  snapshot.betterAuthSession.session.token = ''
  assert.deepEqual(JSON.parse(restored.snapshotJson), snapshot)
  assert.deepEqual(
    { ...restored, snapshotJson: '' },
    { success: true, userId, snapshotJson: '', reason: null },
  )
  assert.equal(await call('km_get_user_id'), userId)
})

test('a new account gets its keys and, once, a recovery key', async () => {
  const flowId = 'f1'
  await call('pending_export_key_store', { flowId, exportKey })
  const setup = await call('km_setup_encryption_with_pending_export_key', { flowId, userId, dekVersion: 1 })
  const { encryptedDek, dekNonce, ...unused } = setup
  assert.deepEqual([encryptedDek.length, dekNonce.length], [48, 12])
  assert.deepEqual(unused, { ...noDerivation, argon2Salt: Array(16).fill(0) })

  const base64 = bytes => Buffer.from(bytes).toString('base64')
  wrap = { encryptedDek: base64(encryptedDek), dekNonce: base64(dekNonce) }
  const ofServer = { ...wrap, ...noDerivation, dekVersion: 1 }
  assert.equal(
    await call('km_login_with_pending_export_key', { flowId, userId, encryptionData: ofServer }),
    null,
  )
  const recovery = await call('km_generate_recovery_key', { setupFlowId: flowId })
  assert.equal(recovery.recovery_key_mnemonic?.split(' ').length, 24, recovery)
  assert.deepEqual([recovery.recovery_blob.length, recovery.recovery_nonce.length], [48, 12])
  assert.equal(
    await call('km_generate_recovery_key', { setupFlowId: flowId }),
    'Confirm your password to create your recovery key',
  )
})
