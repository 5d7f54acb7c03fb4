import { execFileSync } from 'node:child_process'
import { writeFileSync } from 'node:fs'

import { timeInTurns } from '../compare.mjs'
import { openWindow } from '../page.mjs'
import { storeHost } from '../../tests/window/person.mjs'
import { keysArgument, plugInKey } from '../../tests/window/security-key.mjs'
import { startServer } from '../../tests/window/server.mjs'

const server = await startServer()
const key = await plugInKey('blue')
const window = await openWindow(keysArgument)
await window.openVault()

const path = `${process.env.HOME}/config`
const block = n =>
  `Host web${n}\n  HostName 10.0.${n >> 8}.${n & 255}\n  User ops\n  Port 2222\n  ForwardAgent yes\n`
writeFileSync(path, Array.from({ length: 1000 }, (_, n) => block(n)).join(''))

const scan = () =>
  window.run(async path => {
    const start = performance.now()
    const { hosts } = await velith.call('ssh_config_scan', { path })
    if (hosts.length !== 1000) throw Error(`${hosts.length} hosts`)
    return performance.now() - start
  }, path)

function askSsh() {
  const start = performance.now()
  for (let n = 0; n < 1000; n += 200) execFileSync('ssh', ['-T', '-G', '-F', path, `web${n}`])
  return performance.now() - start
}

await timeInTurns('scanning 1,000 hosts : five runs of ssh -G', 1, scan, askSsh)

const made = await window.call('fido2_generate_key', {
  options: { devicePath: key.path, keyType: 'sk-ed25519', pin: '1234' },
})
server.authorize(made.publicKey)
const fido2KeyId = await window.storeRecord('cache_encrypted_keys', {
  type: 'ssh-key',
  label: 'blue',
  ...made,
})
const withSecurityKey = await storeHost(window, server, 'touched', { authType: 'fido2Key', fido2KeyId })
const withKeyFile = await storeHost(window, server, 'plain')
await window.reload()
await window.sees('touched')

const logIn = hostEntryId => () =>
  window.run(async hostEntryId => {
    const sessionId = crypto.randomUUID()
    const prompt = Promise.withResolvers()
    await velith.listen(`ssh-data-${sessionId}`, () => prompt.resolve(performance.now()))
    const start = performance.now()
    await velith.call('ssh_connect_with_vault_entry', { input: { hostEntryId, sessionId } })
    const time = (await prompt.promise) - start
    await velith.call('ssh_disconnect', { sessionId })
    return time
  }, hostEntryId)

await timeInTurns('a prompt by security key : by key file', 1.2, logIn(withSecurityKey), logIn(withKeyFile))

await window.close()
server.stop()
key.stop()
