// Records that a teammate, a backup or another program wrote.
import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'

import { openWindow } from './driver.mjs'
import { dialogIsGone } from './lists.mjs'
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

let window, hostId
before(async () => {
  window = await openWindow()
  await window.openVault()
  await window.storeRecord('cache_encrypted_folder', { name: `Folder ${pile}` })
  hostId = await window.storeRecord('cache_encrypted_host', {
    name: `Host ${pile}`,
    host: `h${pile}`,
    port: 22,
    username: pile,
    authType: 'none',
    tags: [pile],
    notes: pile,
  })
  await window.reload()
})
after(() => window.close())

test('a letter under a pile of marks shows with few of them, and stays whole in its record', async () => {
  await window.sees('Host a')
  assert.deepEqual(await pilesIn(window), [])
  await focusIsIn(window, '[role=listbox]')
  press('End', 'F2')
  await window.type('Port', '23')
  assert.deepEqual(await pilesIn(window), [])
  await window.click('button', 'Save')
  await dialogIsGone(window)
  const { metadata, notes } = await window.call('host_get_data', { hostId, includePassword: false })
  assert.equal(metadata.port, 23)
  assert.deepEqual([metadata.name, metadata.username, notes], [`Host ${pile}`, pile, pile])

  press('Return')
  await window.appears('[role=tab]')
  assert.deepEqual(await pilesIn(window), [])
})
