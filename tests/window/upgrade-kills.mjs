import assert from 'node:assert/strict'

import { openWindow, until } from './driver.mjs'
import { changeSetting } from './person.mjs'
import {
  beginUpgrade,
  enterCode,
  fillUpgrade,
  isOpen,
  mailedCode,
  makeLocalVault,
} from './server-account.mjs'
import { startRelay, startStandIn } from './stand-in.mjs'

const anna = { email: 'anna@example.com', password: 'Quagga!4711' }

/**
 * Turns a local vault into an account of a server, and kills the program each time that the server has done what was
 * asked at one of these routes. With "with code" the try gets as far as the mailed code and enters it.
 */
export async function surviveKills(t, routes) {
  const standIn = await startStandIn()
  const relay = await startRelay(standIn)
  let window = await openWindow()
  t.after(() => window.close())
  const userId = await makeLocalVault(window, anna.password, 'zebra-host')
  await changeSetting(window, 'selfHostedUrl', relay.url)
  await changeSetting(window, 'serverMode', 'standalone')

  const start = async () => {
    await beginUpgrade(window)
    await fillUpgrade(window, anna)
  }
  for (const [route, withCode] of routes) {
    let status
    relay.afterServer = request =>
      request.path.endsWith(route) && (status = request.status) && new Promise(() => {})
    if (withCode) await enterCode(window, await mailedCode(standIn, anna.email, 'email-verification', start))
    else await start()
    assert.equal(await until(() => status), 200, route)
    await window.kill()
    window = await openWindow()
    await isOpen(window)
    await window.sees('zebra-host')
    assert.equal((await window.call('local_vault_list')).length, 1, route)
  }

  // By now the device has given up its own copy of the key, and has no offline copy yet.
  let isRecorded = false
  relay.afterServer = ({ path }) =>
    path.endsWith('offline-permit') && (isRecorded = true) && new Promise(() => {})
  await start()
  await until(() => isRecorded)
  await window.kill()
  relay.afterServer = () => {}
  window = await openWindow()
  await window.canBeUsed()
  await window.type('Password', anna.password)
  await window.click('button', 'Unlock')
  await isOpen(window)
  await window.sees('zebra-host')
  assert.deepEqual(await window.call('local_vault_list'), [])
  assert.equal(await window.call('km_get_user_id'), userId)
}
