// Records that a teammate, a backup or another program wrote.
import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'

import { freePort, openWindow, until } from './driver.mjs'
import { dialogIsGone, fromRowMenu, rowsOf } from './lists.mjs'
import { focusIsIn, press } from './person.mjs'

/** The web view's work for a letter grows with the square of its marks: a window with this one stood still for minutes. */
const pile = `a${'\u0301'.repeat(20_000)}`

/** Where the page shows more marks on a letter than any script needs. */
const pilesIn = window =>
  window.run(() => {
    const isPile = text => /[\p{M}\p{DI}]{17}/u.test(text)
    const isShown = element =>
      [...element.childNodes].some(node => node.nodeType === Node.TEXT_NODE && isPile(node.data)) ||
      [...element.attributes].some(({ value }) => isPile(value)) ||
      isPile(String(element.value ?? ''))
    return [...document.querySelectorAll('body, body *')]
      .filter(isShown)
      .map(({ outerHTML }) => outerHTML.slice(0, 99))
  })

/** Stores the fingerprint as the page does, but with whatever is given. */
const storeFingerprint = (window, members) =>
  window.run(async members => {
    const expectedUserId = await velith.call('km_get_user_id')
    const key = { hostname: 'old.example', port: 22, fingerprint: 'SHA256:x', algorithm: 'SHA256' }
    const record = await velith.call('fingerprint_encrypt', { input: { expectedUserId, ...key, ...members } })
    const row = { cacheOwnerUserId: expectedUserId, source: 'device', createdAt: 1, updatedAt: 1, ...record }
    const names = Object.keys(row)
    await velith.call('cache_execute_sql', {
      sql: `INSERT INTO cache_encrypted_fingerprint ("${names.join('", "')}") VALUES (${names.map(() => '?')})`,
      params: Object.values(row),
      method: 'run',
    })
  }, members)

const popover = 'button[aria-label^="Port forwarding"]'
const forward = { id: 'f', localPort: 9, targetHost: 'db', targetPort: 5432 }

let window, hostId
before(async () => {
  window = await openWindow()
  await window.openVault()
  await storeFingerprint(window, { firstSeen: 9e15, lastSeen: -9e15 })
  const port = await freePort()
  await window.storeRecord(
    'cache_encrypted_host',
    {
      name: 'attic',
      host: '127.0.0.1',
      port,
      username: 'me',
      authType: 'password',
      password: 'x',
      portForwards: [{}, { ...forward, targetPort: 'http' }, forward],
    },
    { id: 'constructor' }, // which every JavaScript object has
  )
  await window.storeRecord('cache_encrypted_keys', {
    type: 'ssh-key',
    label: 'odd key',
    keyType: '__proto__',
    publicKey: 'x',
    privateKey: 'x',
    fingerprint: 'x',
  })
  await window.storeRecord('cache_encrypted_folder', { name: `Folder ${pile}` })
  hostId = await window.storeRecord('cache_encrypted_host', {
    name: `web ${pile}`,
    host: `h${pile}`,
    port: 22,
    username: pile,
    authType: 'none',
    tags: [pile],
    notes: pile,
    jumpHostIds: Array.from({ length: 50_000 }, (_, i) => `${i}`),
    portForwards: Array.from({ length: 5000 }, (_, i) => ({ ...forward, id: `${i}`, localPort: i + 1 })),
  })
  await window.reload()
})
after(() => window.close())

test('a letter under a pile of marks shows with few of them, and stays whole in its record', async () => {
  await window.sees('web a')
  assert.deepEqual(await pilesIn(window), [])
  await focusIsIn(window, '[role=listbox]')
  press('End')
  await until(async () => (await rowsOf(window)).at(-1).endsWith('*'))
  press('F2')
  await window.type('Port', '23')
  assert.deepEqual(await pilesIn(window), [])
  await window.click('button', 'Save')
  await dialogIsGone(window)
  const { metadata, notes } = await window.call('host_get_data', { hostId, includePassword: false })
  assert.equal(metadata.port, 23)
  assert.deepEqual([metadata.name, metadata.username, notes], [`web ${pile}`, pile, pile])

  press('Return')
  await window.appears('[role=tab]')
  assert.deepEqual(await pilesIn(window), [])
})

test('what a record holds in members of other types breaks no page, and stays', async () => {
  await window.click('link', 'Fingerprints')
  await window.sees('old.example')
  await window.click('link', 'Vault')
  await window.sees('odd key')
  await window.click('link', 'Hosts')
  await fromRowMenu(window, 'attic', 'Start port forwards')
  await window.appears(popover)
  await window.run(popover => document.querySelector(popover).click(), popover)
  await window.sees('9 → db:5432')
  press('Escape')
  await fromRowMenu(window, 'attic', 'Edit')
  await window.type('Local port', '10')
  await window.click('button', 'Save')
  await dialogIsGone(window)
  const attic = (await window.call('host_list_cached')).find(({ name }) => name === 'attic')
  assert.deepEqual(attic.portForwards, [
    { kind: 'local', ...forward, localPort: 10 },
    {},
    { ...forward, targetPort: 'http' },
  ])
})
