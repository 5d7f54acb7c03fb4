// What ./dev does to a newcomer's computer.
import assert from 'node:assert/strict'
import { spawn, spawnSync } from 'node:child_process'
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { resolve } from 'node:path'
import { test } from 'node:test'

import { run } from '../window/device.mjs'
import { until } from '../window/driver.mjs'

const root = resolve(import.meta.dirname, '../..')
const newFolder = () => mkdtempSync(`${process.env.HOME}/case-`)

/** Runs ./dev where no package is installed, and none can be. */
function devOnBareComputer(command, more = {}) {
  const bin = newFolder()
  for (const [name, body] of Object.entries({ 'dpkg-query': 'exit 1', id: 'echo 1000', sudo: 'exit 1' }))
    writeFileSync(`${bin}/${name}`, `#!/bin/sh\n${body}\n`, { mode: 0o755 })
  const env = { ...process.env, PATH: `${bin}:${process.env.PATH}`, ...more }
  return spawnSync(`${root}/dev`, [command], { env, encoding: 'utf8' })
}

test('starting velith asks for no tool of the tests', () => {
  const [forRun, forTest] = ['run', 'test'].map(command => devOnBareComputer(command).stdout.split(/\s/))
  assert.ok(forRun.includes('clang-19'))
  for (const tool of ['openssh-server', 'xvfb', 'dropbear-bin', 'libgtest-dev'])
    assert.deepEqual([forRun.includes(tool), forTest.includes(tool)], [false, true], tool)
})

test('without a display it says so before it installs or builds', () => {
  const { status, stdout, stderr } = devOnBareComputer('run', { DISPLAY: '' })
  assert.deepEqual([status, stdout], [1, ''])
  assert.match(stderr, /no display.*\.\/dev pictures/)
})

test('the release is hardened, SQLCipher too, and configures without the tools of the tests', () => {
  const build = newFolder()
  const without = ['-DVELITH_TESTS=OFF', '-DCMAKE_DISABLE_FIND_PACKAGE_GTest=ON']
  run('cmake', ['-S', root, '--preset', 'release', '-B', build, ...without])
  for (const { file, command } of JSON.parse(readFileSync(`${build}/compile_commands.json`)))
    assert.match(command, / -fstack-protector-strong -D_FORTIFY_SOURCE=2 /, file)
  const link = /^build velith: .*\n(  .*\n)+/m.exec(readFileSync(`${build}/build.ninja`, 'utf8'))[0]
  assert.match(link, /-z\W+(Xlinker )?relro.*-z\W+(Xlinker )?now/)
})

test('an installation starts no service and leaves only those enabled that were, also when it fails', () => {
  for (const ownPolicy of [undefined, '#!/bin/sh\nexit 0\n']) {
    const system = newFolder()
    const wants = `${system}/etc/systemd/system/multi-user.target.wants`
    const policy = `${system}/usr/sbin/policy-rc.d`
    for (const folder of [wants, `${system}/usr/sbin`]) mkdirSync(folder, { recursive: true })
    symlinkSync('/lib/systemd/system/old.service', `${wants}/old.service`)
    if (ownPolicy) writeFileSync(policy, ownPolicy, { mode: 0o755 })

    const install = `ln -s /lib/systemd/system/new.service '${wants}'; '${policy}' new start`
    const env = { ...process.env, DPKG_ROOT: system }
    assert.equal(spawnSync(`${root}/tools/without-services`, ['sh', '-c', install], { env }).status, 101)
    assert.deepEqual(readdirSync(wants), ['old.service'])
    assert.equal(existsSync(policy) ? readFileSync(policy, 'utf8') : undefined, ownPolicy)
  }
})

test('a private desktop speaks English, and ends as its command did, whatever a service has mounted there', () => {
  const mount =
    'mkdir "$XDG_RUNTIME_DIR/doc" && bindfs /usr "$XDG_RUNTIME_DIR/doc" && ls "$XDG_RUNTIME_DIR/doc/bin/env"'
  const env = { ...process.env, LANGUAGE: 'de', LC_MESSAGES: 'de_DE.UTF-8' }
  const command = ['sh', '-c', `${mount} && env && exit 3`]
  const { status, stdout } = spawnSync(`${root}/tools/session`, command, { env, encoding: 'utf8' })
  assert.equal(status, 3)
  assert.match(stdout, /\/doc\/bin\/env\n/)
  assert.doesNotMatch(stdout, /de_DE|LANGUAGE/)
})

test('without a session bus a keyring is made, after its own question', async t => {
  const { DBUS_SESSION_BUS_ADDRESS, ...others } = process.env
  const env = { ...others, HOME: newFolder(), XDG_RUNTIME_DIR: newFolder() }
  const use =
    'printf kept | secret-tool store --label=x a b && secret-tool search --all service com.velith.first-start && secret-tool lookup a b'
  const command = spawn(`${root}/tools/with-keyring`, ['sh', '-c', use], {
    env,
    stdio: ['ignore', 'pipe', 'ignore'],
  })
  t.after(() => command.stdout.destroy())
  command.unref()
  let output = ''
  command.stdout.on('data', text => (output += text))

  await until(() => spawnSync('xdotool', ['getactivewindow']).status === 0)
  run('xdotool', ['type', 'a long password\ta long password'])
  run('xdotool', ['key', 'Return'])
  await until(
    () => output,
    text => /^velith keeps its device key.*\nkept$/.test(text),
  )
})
