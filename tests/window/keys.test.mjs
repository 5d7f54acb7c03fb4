import assert from 'node:assert/strict'
import { mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { after, before, test } from 'node:test'

import { data, run } from './device.mjs'
import { openWindow } from './driver.mjs'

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
  const logs = readdirSync(`${data}/logs`).map(name => readFileSync(`${data}/logs/${name}`, 'utf8'))
  assert.ok(logs.join().includes('[VaultManager] store_parsed_key: Caching pre-parsed key for k1'))
  assert.ok(!logs.join().includes(passphrase))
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
  const account = {
    userId: 'u1',
    exportKey: 'AAECAwQFBgcICQoLDA0ODxAREhMUFRYXGBkaGxwdHh8',
    encryptionData: {
      encryptedDek: 'JuY6bN3sVGmyCQ5AIqGVac1djYO0sQISUBooY1e2ZZzNS6AZMuxW43Hg4wGIkdhY',
      dekNonce: 'AAAAAAAAAAAAAAAA',
      argon2Salt: '',
      argon2Params: { memoryKb: 0, iterations: 0, parallelism: 0 },
      dekVersion: 1,
      encryptedSigningKey: '5g4AMZg0Fg4DSD3f+/JkDel5aF7EHezpG1atQHUJvrYp8qDF9psXgQ+HlqDKagwA',
      signingKeyNonce: 'AQEBAQEBAQEBAQEB',
    },
  }
  const identity = {
    id: 'k1',
    encryptedCek: 'Js7A8Vj01s7DiP0fOzKkzSm5qJ4E3Swp25ZtgLXJfnYnNKvPxYMk7al9FHGFk8fz',
    cekNonce: 'AQEBAQEBAQEBAQEB',
    encryptedPayload:
      'MdZs3wm5NJfdzd8t+5YIUB9N0+cNcKrLJ4+t7ACX5+IvZeLDUpgBYDGR0milewW0d+IjGP+hcQJZFdShHtz3JoWoniU4I7/yYtrDavqH+Hl3FIBbmDQbpTV2NjFilMM=',
    payloadNonce: 'AgICAgICAgICAgIC',
    payloadAad: 'user_id:u1|entry_id:k1|type:identity|version:1',
    personalWorkspaceId: 'u1',
  }
  const metadata = { entryId: 'k1', entryType: 'identity', label: 'L', username: 'root', createdAt: 1 }
  const inspect = payload =>
    call('inspect_parked_payload', {
      entityType: 'identity',
      entityId: 'k1',
      payload: JSON.stringify(payload),
    })
  assert.equal(await inspect(identity), 'Please log in first.')
  await call('km_login_with_export_key', account)
  assert.deepEqual(await call('vm_load_identity_entry', { encryptedEntry: identity }), metadata)
  assert.deepEqual(await inspect(identity), {
    kind: 'vaultEntry',
    data: { metadata, withheld: [{ label: 'Password', reason: 'Kept, but not shown here' }] },
  })
  assert.equal(await inspect({}), 'This kept copy contains no encrypted entry to show.')
  assert.equal(await inspect([]), 'This kept copy is damaged and cannot be read.')
})
