import assert from 'node:assert/strict'
import { randomBytes } from 'node:crypto'
import { closeSync, openSync, readdirSync, readFileSync, rmSync, writeFileSync, writeSync } from 'node:fs'
import { after, before, test } from 'node:test'

import { data, isRunning, keyringDocument, queryCache, useKnownSeed, windowIds, xdotool } from './device.mjs'
import { openWindow, until } from './driver.mjs'

const cacheFiles = () => readdirSync(data).filter(name => name.startsWith('cache.db'))

let window
async function start(...args) {
  window = await openWindow(...args)
  // The page looks into the cache as it starts, which would make a wiped one anew.
  await window.canBeUsed()
}
before(() => start())
after(() => window.close())

const execute = (sql, method = 'run') => window.call('cache_execute_sql', { sql, method, params: [] })
/** What a query of one column gives. */
const values = async sql => (await execute(sql, 'all')).rows.flatMap(row => Object.values(row))
const refused = 'Cache is in an invalid state.'
const failed = 'Cache operation failed.'

const queued = (owner, entity) => ({
  sql: `INSERT INTO "sync_queue" ("cacheOwnerUserId", "operation", "entityType", "entityId", "createdAt")
    VALUES (?1, 'create', 'host', ?2, 1)`,
  params: [owner, entity],
  method: 'run',
})

test('a new device draws its seed and seals its cache', async () => {
  assert.equal(await window.call('cache_init_device'), '"ready"')
  assert.equal(await window.call('cache_is_initialized'), true)
  assert.match(keyringDocument(), /^\{"device_seed":"[A-Za-z0-9+/]{43}=","version":3\}$/)
  assert.ok(!readFileSync(`${data}/cache.db`, 'latin1').startsWith('SQLite format 3'))
})

test('the page reads and writes the synced tables, and nothing else', async () => {
  // A text for arguments gives the answer as text: the driver's own JSON would lose the large number.
  const sql = "SELECT ?1 AS a, typeof(?2) AS b, ?3 AS c, x'00FF' AS d, 1e999 AS e"
  const params = '[true,18446744073709551615,{"b":1,"a":2}]'
  assert.equal(
    await window.call('cache_execute_sql', `{"sql":"${sql}","method":"all","params":${params}}`),
    '{"rows":[{"a":1,"b":"real","c":"{\\"a\\":2,\\"b\\":1}","d":"AP8=","e":null}],' +
      '"columns":["a","b","c","d","e"],"rowsAffected":0,"lastInsertRowid":null}',
  )
  const upsert = key =>
    `INSERT INTO cache_metadata (key, value) VALUES ('${key}', '1') ON CONFLICT (key) DO UPDATE SET value = '2'`
  assert.equal((await window.call('cache_execute_sql', queued('u1', 'h1'))).rowsAffected, 1)
  for (const key of ['a', 'a', 'kt-x', 'KT_x']) assert.equal((await execute(upsert(key))).rowsAffected, 1)
  for (const sql of [
    'SELECT * FROM local_accounts',
    'PRAGMA user_version',
    'WITH x AS (SELECT 1) SELECT * FROM x',
  ])
    assert.equal(await execute(sql, 'all'), refused)
  for (const sql of [
    upsert('kt_seen:x'),
    "UPDATE cache_metadata SET key = 'share_x' WHERE key = 'a'",
    "UPDATE sync_queue SET cacheOwnerUserId = 'u2'",
  ])
    assert.equal(await execute(sql), failed)
  assert.deepEqual(await values('select count(*) from sync_queue'), [1])
  assert.deepEqual(await values('SELECT cacheOwnerUserId FROM sync_queue'), ['u1'])
  assert.deepEqual(
    await values("SELECT key || value FROM cache_metadata WHERE key NOT LIKE 'entry%' ORDER BY key"),
    ['KT_x1', 'a2', 'kt-x1'],
  )
})

test('a batch is stored whole or not at all', async () => {
  const guarded = { sql: "INSERT INTO cache_metadata VALUES ('kt_x', '')", method: 'run' }
  const batch = statements => window.call('cache_execute_sql_batch', { statements })
  assert.equal(await batch([queued('u1', 'h2'), guarded]), failed)
  assert.deepEqual(await values('SELECT entityId FROM sync_queue'), ['h1'])
  assert.equal((await batch([queued('u1', 'h2'), queued('u1', 'h3')])).length, 2)
  assert.deepEqual(await values('SELECT entityId FROM sync_queue'), ['h1', 'h2', 'h3'])
})

const snapshotOf = userId => {
  const lists = ['vaultKeys', 'identities', 'hosts', 'folders', 'fingerprints', 'teamKeys']
  return { snapshot: { userId, syncTimestamp: 1, ...Object.fromEntries(lists.map(list => [list, []])) } }
}

test('a snapshot of the vault needs somebody signed in', async () => {
  assert.equal(
    await window.call('cache_apply_full_sync_snapshot', snapshotOf('u2')),
    'Account mismatch: the request is for user u2 but no account is signed in',
  )
})

test('the seed in the keyring decides the key of the cache', async () => {
  await window.close()
  rmSync(data, { recursive: true })
  useKnownSeed()
  await start()
  assert.equal(await window.call('cache_init_device'), '"ready"')
  await window.close()
  const count = type =>
    `SELECT count(*) FROM sqlite_master WHERE type = '${type}' AND name NOT LIKE 'sqlite_%'`
  assert.deepEqual(queryCache('PRAGMA user_version', count('table'), count('index'), 'PRAGMA journal_mode'), [
    '3',
    '22',
    '47',
    'wal',
  ])
})

const addHost = source =>
  `INSERT INTO cache_encrypted_host (id, cacheOwnerUserId, source, encryptedCek, cekNonce, encryptedPayload,
    payloadNonce, payloadAad, createdAt, updatedAt) VALUES ('h1', 'u1', '${source}', '', '', '', '', '', 1, 1)`

test('an outdated cache is rebuilt with what only this device has', async () => {
  queryCache(
    addHost('device'),
    `INSERT INTO sync_queue (cacheOwnerUserId, operation, entityType, entityId, createdAt)
      VALUES ('u1', 'create', 'host', 'h1', 1)`,
    'PRAGMA user_version = 2',
  )
  await start('--account=u1')
  assert.equal(await window.call('cache_init_device'), '"ready"')
  assert.deepEqual(cacheFiles(), ['cache.db', 'cache.db-shm', 'cache.db-wal'])
  const rows = ['SELECT id FROM cache_encrypted_host', 'SELECT entityId FROM sync_queue']
  assert.deepEqual(queryCache('PRAGMA user_version', ...rows), ['3', 'h1', 'h1'])
})

test("a snapshot takes the place of the account's synced entries alone", async () => {
  await execute(addHost('cloud'))
  const answer = await window.call('cache_apply_full_sync_snapshot', snapshotOf('u1'))
  const { scope, syncStateRowsWritten, ...others } = answer
  assert.deepEqual([scope, syncStateRowsWritten], ['global', 1])
  for (const [name, value] of Object.entries(others))
    if (name.endsWith('Written')) assert.equal(value, 0, name)
  assert.deepEqual(await values('SELECT source FROM cache_encrypted_host'), ['device'])
})

test('the synced settings open for their account', async () => {
  const record = {
    userId: 'u1',
    encryptedCek: 'V6McqCgqbsb8p+UrHPkwGgnIQyokHwcHuFGeFiEbR8m3K1TdTamwggiqgQeV3/q7',
    cekNonce: 'AQEBAQEBAQEBAQEB',
    encryptedPayload: 'BsFDfQAbsn9YKvOWdKWv3pZPcXKzp4LF23Cx7kRvsHU=',
    payloadNonce: 'AgICAgICAgICAgIC',
    payloadAad: 'user_id:u1|entry_id:settings-u1|type:settings|version:1',
  }
  const decrypt = record => window.call('settings_decrypt', { record, expectedUserId: 'u1' })
  assert.equal(await decrypt(record), '{"theme":"dark"}')
  const payloadAad = record.payloadAad.replace('version:1', 'version:2')
  assert.equal(await decrypt({ ...record, payloadAad }), 'Vault encryption operation failed.')
})

test('a file that is no cache of this device is kept, and an empty cache opens', async () => {
  await window.close()
  const foreign = randomBytes(5000)
  writeFileSync(`${data}/cache.db`, foreign)
  await start()
  assert.equal(await window.call('cache_init_device'), '"recovered_from_reset"')
  assert.equal(await window.call('cache_init_device'), '"recovered_from_reset"')
  const [copy, ...beside] = cacheFiles().filter(name => name.includes('set-aside'))
  assert.match(copy, /^cache\.db\.set-aside-\d+$/)
  assert.ok(!beside.includes(`${copy}.pending`))
  assert.deepEqual(readFileSync(`${data}/${copy}`), foreign)
})

test('the cache goes with the last account that needs it', async () => {
  await window.call('cache_execute_sql_batch', { statements: [queued('u1', 'h1'), queued('u2', 'h2')] })
  assert.equal(await window.call('cache_wipe_local_data', { userId: 'u1' }), false)
  assert.deepEqual(await values('SELECT cacheOwnerUserId FROM sync_queue'), ['u2'])
  assert.equal(await window.call('cache_wipe_local_data', { userId: 'u2' }), true)
  assert.deepEqual(cacheFiles(), [])
  assert.equal(await window.call('cache_is_initialized'), false)
})

test('after a normal end the database file alone holds the vault', async () => {
  await window.openVault()
  await window.storeRecord('cache_encrypted_host', {
    name: 'kept',
    host: 'h',
    port: 22,
    username: 'u',
    authType: 'none',
  })
  const pid = xdotool('getwindowpid', windowIds()[0])
  await window.run(() => void velith.call('plugin:process|exit')).catch(() => {}) // the driver loses its window
  await until(() => !isRunning(pid))
  await window.close()
  for (const suffix of ['-wal', '-shm']) rmSync(`${data}/cache.db${suffix}`, { force: true })
  await start()
  await window.sees('kept')
})

test('of a damaged cache all is kept that can still be read', async () => {
  await window.close()
  const page = Number(queryCache("SELECT rootpage FROM sqlite_master WHERE name = 'cache_metadata'")[0])
  const file = openSync(`${data}/cache.db`, 'r+')
  writeSync(file, randomBytes(100), 0, 100, (page - 1) * 4096 + 100)
  closeSync(file)
  await start()
  await window.sees('velith could not read all of its data on this device')
  await window.sees('kept')
})
