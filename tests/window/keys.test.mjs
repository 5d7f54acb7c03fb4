import assert from 'node:assert/strict'
import { mkdtempSync, writeFileSync } from 'node:fs'
import { after, before, test } from 'node:test'

import { logs, run } from './device.mjs'
import { openWindow } from './driver.mjs'
import { encryptionData, exportKey, sealedIdentity } from './known-account.mjs'

let window
before(async () => void (window = await openWindow()))
after(() => window.close())

const call = (command, args) => window.call(command, args)

const passphrase = 'phrase-of-lab'
const password = '12345678'
let owner
let pair
let record
const bulkLoad = () => call('vm_load_key_entries', { encryptedEntries: [record] })
const entryData = () => call('vm_get_entry_data', { entryId: 'k1', includeSensitive: true })

test('a new key opens after a restart, parsed for the first connection', async () => {
  // Without a password the page would open it by itself at the next start.
  owner = (await call('km_local_vault_create', { input: { password } })).userId
  pair = await call('ssh_generate_keypair', { keyType: 'ED25519', passphrase })
  const payload = { ...pair, type: 'ssh-key', label: 'my key.v2', passphrase, createdAt: 1 }
  const sealed = await call('km_create_vault_entry', {
    payloadJson: JSON.stringify(payload),
    entryId: 'k1',
    expectedUserId: owner,
    personalWorkspaceId: owner,
  })
  record = { id: 'k1', ...sealed, personalWorkspaceId: owner }
  await window.close()
  window = await openWindow()
  assert.equal((await bulkLoad())[0].error, 'Not logged in')
  assert.equal(await call('km_local_vault_unlock', { input: { userId: owner, password } }), null)
  assert.deepEqual((await bulkLoad())[0].metadata, {
    entryId: 'k1',
    entryType: 'ssh-key',
    label: 'my key.v2',
    fingerprint: pair.fingerprint,
    keyType: 'ED25519',
    createdAt: 1,
  })
  assert.ok(logs().includes('[VaultManager] store_parsed_key: Caching pre-parsed key for k1'))
  assert.ok(!logs().includes(passphrase))
})

test('its files are of use to other programs', async () => {
  const { data: archive, filename } = await call('vm_export_key_bundle', { entryId: 'k1' })
  assert.equal(filename, 'my_key_v2.zip')
  const folder = mkdtempSync(`${process.env.HOME}/`)
  writeFileSync(`${folder}/${filename}`, archive, 'base64')
  run('unzip', ['-q', `${folder}/${filename}`, '-d', folder])
  assert.equal(run('ssh-keygen', ['-y', '-P', passphrase, '-f', `${folder}/my_key_v2`]), pair.publicKey)
})

test('a renamed key is the same key', async () => {
  const updated = await call('vm_update_entry', {
    input: { ...record, entryId: 'k1', updatesJson: '{"label":"renamed"}', expectedUserId: owner },
  })
  assert.match(await entryData(), /not loaded/)
  record = { ...record, ...updated }
  await bulkLoad()
  const { metadata, privateKey } = await entryData()
  assert.deepEqual([metadata.label, privateKey], ['renamed', pair.privateKey])
  assert.equal(await call('km_logout'), null)
  assert.match(await entryData(), /not loaded/)
})

test('what another device has sealed opens here', async () => {
  const identity = { id: 'k1', ...sealedIdentity, personalWorkspaceId: 'u1' }
  const metadata = { entryId: 'k1', entryType: 'identity', label: 'L', username: 'root', createdAt: 1 }
  const inspect = payload =>
    call('inspect_parked_payload', {
      entityType: 'identity',
      entityId: 'k1',
      payload: JSON.stringify(payload),
    })
  assert.equal(await inspect(identity), 'Please log in first.')
  await call('km_login_with_export_key', { userId: 'u1', exportKey, encryptionData })
  assert.deepEqual(await call('vm_load_identity_entry', { encryptedEntry: identity }), metadata)
  assert.deepEqual(await inspect(identity), {
    kind: 'vaultEntry',
    data: { metadata, withheld: [{ label: 'Password', reason: 'Kept, but not shown here' }] },
  })
  assert.equal(await inspect({}), 'This kept copy contains no encrypted entry to show.')
  assert.equal(await inspect([]), 'This kept copy is damaged and cannot be read.')
})
