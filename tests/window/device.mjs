// What the program keeps on the device, looked at and changed from outside.
import assert from 'node:assert/strict'
import { spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { connect } from 'node:net'

export const data = `${process.env.HOME}/.local/share/com.morbask.velith`

export function run(command, args, input) {
  const { status, stdout, stderr } = spawnSync(command, args, { input, encoding: 'utf8' })
  assert.equal(status, 0, stderr)
  return stdout.trim()
}

export const isRunning = pid => /^[^Z]/.test(spawnSync('ps', ['-o', 'state=', '-p', pid]).stdout)

const item = ['service', 'com.velith.vault', 'account', 'vault']
export const keyringDocument = () => Buffer.from(run('secret-tool', ['lookup', ...item]), 'base64').toString()
export const storeKeyringDocument = document =>
  run('secret-tool', ['store', '--label=x', ...item], Buffer.from(document).toString('base64'))

export function lockKeyring() {
  const service = ['--session', '--print-reply', '--dest=org.freedesktop.secrets', '/org/freedesktop/secrets']
  const login = 'array:objpath:/org/freedesktop/secrets/collection/login'
  run('dbus-send', [...service, 'org.freedesktop.Secret.Service.Lock', login])
}

/** As the desktop's login does it: a greeting, then length, operation and the password with its length. */
export async function unlockKeyring() {
  const control = connect(`${process.env.XDG_RUNTIME_DIR}/keyring/control`)
  control.write(Buffer.from([0, ...[14, 1, 2].flatMap(number => [0, 0, 0, number]), ...Buffer.from('pw')]))
  await once(control, 'data')
  control.destroy()
}
