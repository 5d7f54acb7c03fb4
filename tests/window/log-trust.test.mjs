// The program against a log that shares no code with it: that of the stand-in, with its certificates.
import assert from 'node:assert/strict'
import { createCipheriv, createPrivateKey } from 'node:crypto'
import { test } from 'node:test'

import { keyListData, keyListMessage, publicKeyOf, signed } from '../server/signatures.mjs'
import { logs, queryCache, useKnownSeed } from './device.mjs'
import { openWindow, until } from './driver.mjs'
import { startStandIn, trustArgument } from './stand-in.mjs'

// Its start installs what its log needs.
await (await startStandIn()).stop()
const { state } = await import('../server/state.mjs')
const log = await import('../server/log/log.mjs')

// The first two keys of RFC 8032.
const alicesSeed = Buffer.from('9d61b19deffd5a60ba844af492ec2cc44449c5697b326919703bac031cae7f60', 'hex')
const bobsSeed = Buffer.from('4ccd089b28ff96da9db6c346ec114e0f5b8a319f35aba624da8cf6ed4fb8a6fb', 'hex')

function publishBob() {
  const pkcs8 = Buffer.concat([Buffer.from('302e020100300506032b657004220420', 'hex'), bobsSeed])
  const key = createPrivateKey({ key: pkcs8, format: 'der', type: 'pkcs8' })
  const keys = { signingPublicKey: publicKeyOf(key), x25519PublicKey: Buffer.alloc(32, 9).toString('base64') }
  const list = { data: keyListData('bob', keys, 1_700_000_000) }
  list.signature = signed(key, keyListMessage(list.data))
  log.publish('bob', list)
  return { userId: 'bob', signedKeyList: list, keyTransparency: log.lookUp('bob', false) }
}

/** Runs the work in a program in which Alice is signed in, and has pinned the log. */
async function asAlice(args, work) {
  const window = await openWindow('--account=alice', ...args)
  try {
    await window.pageIsReady()
    await window.call('cache_init_device')
    const nonce = Buffer.alloc(12)
    const cipher = createCipheriv('chacha20-poly1305', Buffer.alloc(32, 0x11), nonce)
    cipher.setAAD(Buffer.from('ed25519_signing_key'))
    const sealed = Buffer.concat([cipher.update(alicesSeed), cipher.final(), cipher.getAuthTag()])
    const key = { encryptedSigningKey: sealed.toString('base64'), signingKeyNonce: nonce.toString('base64') }
    assert.equal(await window.call('km_set_signing_key', key), null)
    const { vrfPublicKey, domain } = log.announcedLog()
    const pin = `REPLACE INTO cache_metadata VALUES ('kt_pin:alice', '${vrfPublicKey}:${domain}')`
    queryCache('PRAGMA busy_timeout = 60000', pin)
    await work(window)
  } finally {
    await window.close()
  }
}

test("a log's certificates count only under the roots that the program is given", async () => {
  useKnownSeed()
  state.accounts = {}
  log.startLog()
  const request = { userId: 'alice', people: [publishBob()] }

  await asAlice([], async window => {
    const [answer] = await window.call('km_safety_numbers', request)
    assert.equal(answer.state, 'refused')
    await until(() => logs().includes("the certificate's chain does not lead to a trusted root"))
  })

  await asAlice([trustArgument(log.trust())], async window => {
    const [answer] = await window.call('km_safety_numbers', request)
    assert.equal(answer.safetyNumber, '333409184758558485946722830274541498762500658115594563449487')
  })
})
