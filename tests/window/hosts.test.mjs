import assert from 'node:assert/strict'
import { randomUUID } from 'node:crypto'
import { readdirSync, readFileSync } from 'node:fs'
import { after, before, test } from 'node:test'

import { data } from './device.mjs'
import { openWindow } from './driver.mjs'

let window
before(async () => void (window = await openWindow()))
after(() => window.close())

const call = (command, args) => window.call(command, args)
const query = (method, sql, params) => call('cache_execute_sql', { method, sql, params })

let owner
/** The page opens the vault by itself and reads its hosts, so a test that did it too would race with it. */
const restart = async name => {
  await window.close()
  window = await openWindow()
  await window.sees(name)
}

const sealed = ['encryptedCek', 'cekNonce', 'encryptedPayload', 'payloadNonce', 'payloadAad']
const sealedOf = record => sealed.map(column => record[column])

async function store(table, payload) {
  const id = randomUUID()
  const record = await call('km_create_vault_entry', {
    payloadJson: JSON.stringify(payload),
    entryId: id,
    expectedUserId: owner,
    personalWorkspaceId: owner,
  })
  const inserted = await query(
    'run',
    `INSERT INTO ${table} (id, cacheOwnerUserId, source, userId, personalWorkspaceId, favorite, sortOrder, ${sealed},
       cekVersion, dekVersion, schemaVersion, createdAt, updatedAt)
     VALUES (?1, ?2, 'device', ?2, ?2, 0, 0, ?3, ?4, ?5, ?6, ?7, 1, 1, 1, 1, 1)`,
    [id, owner, ...sealedOf(record)],
  )
  assert.equal(inserted.rowsAffected, 1)
  return id
}

async function stored(table) {
  const { rows } = await query('all', `SELECT * FROM ${table} WHERE cacheOwnerUserId = ?1`, [owner])
  return rows.map(row => ({
    id: row.id,
    ...Object.fromEntries(sealed.map(column => [column, row[column]])),
    teamId: null,
    personalWorkspaceId: owner,
  }))
}

const replace = record =>
  query(
    'run',
    `UPDATE cache_encrypted_host SET (${sealed}) = (?3, ?4, ?5, ?6, ?7), updatedAt = 2
     WHERE cacheOwnerUserId = ?2 AND id = ?1 AND source = 'device'`,
    [record.id, owner, ...sealedOf(record)],
  )

const host = {
  name: 'web-of-lab',
  host: '127.0.0.1',
  port: 22,
  username: 'root',
  authType: 'password',
  password: 'pass-of-lab',
  serverFingerprint: 'SHA256:x',
  createdAt: 1,
  schemaVersion: 1,
}
let id
const loaded = async () => {
  const [record] = await stored('cache_encrypted_host')
  await call('host_load', { encryptedHost: record })
  return call('host_get_data', { hostId: id, includePassword: true })
}

test('a host and its folder are there after a restart', async () => {
  assert.equal(await call('cache_init_device'), '"ready"')
  owner = (await call('km_local_vault_create', { input: {} })).userId
  await call('cache_set_active_user_verified', { userId: owner })
  id = await store('cache_encrypted_host', host)
  const folder = await store('cache_encrypted_folder', { name: 'Lab', createdAt: 7, schemaVersion: 1 })
  await restart(host.name)
  assert.deepEqual(
    (await call('host_list_cached')).map(cached => cached.id),
    [id],
  )
  const { metadata, password: opened } = await loaded()
  assert.deepEqual([metadata.id, metadata.name, opened], [id, host.name, host.password])
  assert.deepEqual(
    await call('folder_decrypt_batch', { encryptedEntries: await stored('cache_encrypted_folder') }),
    [{ id: folder, name: 'Lab', createdAt: 7 }],
  )
})

test('an edited host keeps its password and its key', async () => {
  const [before] = await stored('cache_encrypted_host')
  const edited = await call('host_update_and_encrypt', {
    hostId: id,
    updatesJson: '{"name":"new-of-lab"}',
    teamId: null,
    personalWorkspaceId: owner,
    keepWrap: { encryptedCek: before.encryptedCek, cekNonce: before.cekNonce },
  })
  assert.equal(edited.encryptedCek, before.encryptedCek)
  assert.equal((await replace(edited)).rowsAffected, 1)
  await restart('new-of-lab')
  const { metadata, password: opened } = await loaded()
  assert.deepEqual([metadata.name, opened], ['new-of-lab', host.password])
})

test('a forgotten host key is gone from the stored host as well', async () => {
  const forget = () => call('host_forget_host_key', { hostname: ' 127.0.0.1', port: 22 })
  assert.deepEqual(await forget(), [id])
  assert.deepEqual(await forget(), [])
  await replace(await call('host_get_encrypted', { hostId: id, personalWorkspaceId: owner }))
  await loaded()
  assert.deepEqual(await forget(), [])
})

test('nothing of it can be read while the vault is locked', async () => {
  await call('km_logout')
  assert.deepEqual(await call('host_list_cached'), [])
  const [record] = await stored('cache_encrypted_host')
  assert.equal(await call('host_load', { encryptedHost: record }), 'Please log in first.')
  for (const name of readdirSync(data).filter(name => name.startsWith('cache.db')))
    assert.ok(!readFileSync(`${data}/${name}`, 'latin1').includes('of-lab'), name)
})
