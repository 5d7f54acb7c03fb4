import { until } from '../../../tests/window/driver.mjs'
import { answer, choose } from '../../../tests/window/lists.mjs'
import { connect, pick, storeHost } from '../../../tests/window/person.mjs'
import { keysArgument, plugInKey } from '../../../tests/window/security-key.mjs'
import { startServer } from '../../../tests/window/server.mjs'
import { inWindow, large, small, take } from '../camera.mjs'

const server = await startServer()
const keys = []

async function makeKey(window, takenId) {
  await window.click('link', 'Vault')
  await window.click('button', 'New key')
  await window.click('radio', 'Security key')
  await window.sees('Plug in your security key')
  await take(window, 'plug-in')

  keys.push(await plugInKey('Blue key'), await plugInKey('Spare key'))
  await window.type('Name', 'Desk')
  await window.click('checkbox', 'Ask for the PIN at every sign-in')
  await take(window, 'form', { sizes: [large, small] })
  await window.type('PIN', '9999')
  await window.click('button', 'Generate key')
  await window.sees('Incorrect PIN')
  await take(window, 'wrong-pin')

  await keys[0].tell('wait for touches')
  await window.type('PIN', '1234')
  await until(() => window.run(() => !document.querySelector('[type=submit]').disabled))
  await window.click('button', 'Generate key')
  await window.sees('Touch your security key')
  await take(window, 'touch')

  // Makes storing fail: the database refuses an id that is taken.
  await window.run(id => void (crypto.randomUUID = () => id), takenId)
  await keys[0].tell('touch')
  await window.sees('but not stored')
  await take(window, 'not-stored')
  await window.run(() => delete crypto.randomUUID)
  await window.click('button', 'Store again')
  await window.sees('authorized_keys')
  await take(window, 'public-line')
  server.authorize(await window.run(() => document.querySelector('[role=dialog] code').textContent))
  await window.click('button', 'Done')
  await take(window, 'vault')
}

async function signIn(window) {
  await window.click('link', 'Hosts')
  await window.click('button', 'New host')
  await window.type('Name', 'gate')
  await window.type('Address', `anna@127.0.0.1:${server.port}`)
  await choose(window, 'Sign in with', 'Security key')
  await take(window, 'host-dialog')
  await window.click('button', 'Add host')
  await window.sees('gate')

  await connect(window, 'web')
  await keys[0].tell('wait for touches')
  await pick(window, 'gate', 'ctrl+shift+d')
  await window.sees('Enter the PIN')
  await take(window, 'pin-prompt')
  await answer(window, 'PIN', '1234')
  await window.sees('Please touch')
  await take(window, 'touch-prompt')
}

try {
  await inWindow(
    async window => {
      await window.openVault()
      const hostId = await storeHost(window, server, 'web')
      await window.reload()
      await window.sees('web')
      const { metadata } = await window.call('host_get_data', { hostId, includePassword: false })
      await makeKey(window, metadata.sshKeyId)
      await signIn(window)
    },
    { args: [keysArgument] },
  )
} finally {
  for (const peer of [server, ...keys]) peer.stop()
}
