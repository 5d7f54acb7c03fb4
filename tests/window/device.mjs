// What the program keeps on the device, looked at and changed from outside.
import assert from 'node:assert/strict'
import { spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { readdirSync, readFileSync, rmSync } from 'node:fs'
import { connect } from 'node:net'

export const data = `${process.env.HOME}/.local/share/com.morbask.velith`

export function run(command, args, input) {
  const { status, stdout, stderr } = spawnSync(command, args, { input, encoding: 'utf8' })
  assert.equal(status, 0, stderr)
  return stdout.trim()
}

/** What a command prints, also one that fails. */
export const output = (command, ...args) =>
  spawnSync(command, args.map(String), { encoding: 'utf8' }).stdout.trim()

export const xdotool = (...args) => run('xdotool', args.map(String))

/** The windows that show, by their ids. */
export const windowIds = () =>
  output('xdotool', 'search', '--onlyvisible', '--name', '(^| – )velith$').split('\n').filter(Boolean)

/** All that the program has logged here. */
export const logs = () =>
  readdirSync(`${data}/logs`)
    .map(name => readFileSync(`${data}/logs/${name}`, 'utf8'))
    .join('')

export const isRunning = pid => /^[^Z]/.test(spawnSync('ps', ['-o', 'state=', '-p', pid]).stdout)

const item = ['service', 'com.velith.vault', 'account', 'vault']
export const keyringDocument = () => Buffer.from(run('secret-tool', ['lookup', ...item]), 'base64').toString()
export const storeKeyringDocument = document =>
  run('secret-tool', ['store', '--label=x', ...item], Buffer.from(document).toString('base64'))

/** Gives a new device a seed of 32 zero bytes: `queryCache` knows the key of its cache. */
export const useKnownSeed = () => storeKeyringDocument(`{"device_seed":"${'A'.repeat(43)}=","version":3}`)
const cacheKey = '12dc1c9152054e535952fbb7c88e1c8671f50b21caa9d8c1258a4debf7250571'
export const queryCache = (...sql) =>
  run(process.env.QUERY, [`${data}/cache.db`, cacheKey, ...sql]).split('\n')

export const askBus = (name, path, method, ...args) =>
  run('dbus-send', ['--session', '--print-reply=literal', `--dest=${name}`, path, method, ...args])

export const lockKeyring = () =>
  askBus(
    'org.freedesktop.secrets',
    '/org/freedesktop/secrets',
    'org.freedesktop.Secret.Service.Lock',
    'array:objpath:/org/freedesktop/secrets/collection/login',
  )

/** The bus starts the next one, which has no collection yet. */
export function removeKeyring() {
  const find = 'org.freedesktop.DBus.GetConnectionUnixProcessID'
  const answer = askBus(
    'org.freedesktop.DBus',
    '/org/freedesktop/DBus',
    find,
    'string:org.freedesktop.secrets',
  )
  process.kill(Number(answer.split(' ').at(-1)))
  rmSync(`${process.env.HOME}/.local/share/keyrings`, { recursive: true })
}

/** As the desktop's login does it: a greeting, then length, operation and the password with its length. */
export async function unlockKeyring() {
  const control = connect(`${process.env.XDG_RUNTIME_DIR}/keyring/control`)
  control.write(Buffer.from([0, ...[14, 1, 2].flatMap(number => [0, 0, 0, number]), ...Buffer.from('pw')]))
  await once(control, 'data')
  control.destroy()
}
