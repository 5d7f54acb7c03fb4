import assert from 'node:assert/strict'
import { execFileSync, spawn } from 'node:child_process'
import { mkdtempSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:net'
import { once } from 'node:events'
import { after, before, test } from 'node:test'

import { openWindow, until } from './driver.mjs'

const folder = mkdtempSync(`${process.env.HOME}/sshd-`)
const makeKey = name => {
  execFileSync('ssh-keygen', ['-q', '-t', 'ed25519', '-N', '', '-f', `${folder}/${name}`])
  return readFileSync(`${folder}/${name}`, 'utf8')
}

let window
let server
let port

async function startServer() {
  const probe = createServer().listen(0, '127.0.0.1')
  await once(probe, 'listening')
  port = probe.address().port
  probe.close()
  mkdirSync('/run/sshd', { recursive: true })
  const settings = {
    Port: port,
    ListenAddress: '127.0.0.1',
    HostKey: `${folder}/host`,
    AuthorizedKeysFile: `${folder}/user.pub`,
    StrictModes: 'no',
    UsePAM: 'no',
    PidFile: 'none',
    PrintMotd: 'no',
  }
  writeFileSync(
    `${folder}/config`,
    Object.entries(settings)
      .map(entry => entry.join(' '))
      .join('\n'),
  )
  server = spawn('/usr/sbin/sshd', ['-D', '-f', `${folder}/config`], { stdio: 'ignore' })
}

before(async () => {
  makeKey('host')
  const privateKey = makeKey('user')
  await startServer()
  window = await openWindow()
  await window.openVault()
  // The vault's own roads have tests of their own.
  const key = await window.call('ssh_import_key', { content: privateKey })
  const sshKeyId = await window.storeRecord('cache_encrypted_keys', {
    type: 'ssh-key',
    label: 'key',
    keyType: key.key_type,
    privateKey: key.private_key,
    publicKey: key.public_key,
    fingerprint: key.fingerprint,
  })
  const login = { username: 'root', authType: 'publicKey', sshKeyId }
  await window.storeRecord('cache_encrypted_host', { name: 'lab', host: '127.0.0.1', port, ...login })
  await window.run(() => location.reload())
  await window.sees('root@127.0.0.1')
  await window.canBeUsed()
})
after(async () => {
  await window.close()
  server.kill()
})

const keys = (...args) => execFileSync('xdotool', args)
const type = text => keys('type', '--delay', '2', `${text}\n`)
const screens = () =>
  window.run(() =>
    [...document.querySelectorAll('.xterm-rows')].map(rows => rows.innerText.replaceAll('\u00a0', ' ')),
  )
const shows = text => until(screens, found => found.some(screen => screen.includes(text)))

test('Enter on a host opens its terminal, and every key arrives in order', async () => {
  await window.run(() => document.querySelector('[role=listbox]').focus())
  keys('key', 'Return')
  await shows('#')
  type("PS1='> '")
  type(`cat > ${folder}/typed`)
  const lines = Array.from({ length: 40 }, (_, i) => `line ${i} abcdefghijklmnopqrstuvwxyz`)
  for (const line of lines) type(line)
  keys('key', 'ctrl+d')
  type('echo written-$((6*7))')
  await shows('written-42')
  assert.equal(readFileSync(`${folder}/typed`, 'utf8'), lines.map(line => `${line}\n`).join(''))
})

test('much output arrives whole, and the terminal stays usable', async () => {
  type(`seq 1 200000; echo end-$((2*3))`)
  await shows('end-6')
  const last = (await screens())[0].split('\n').map(line => line.trim())
  assert.equal(last[last.indexOf('end-6') - 1], '200000')
})

test('text goes to the clipboard and comes from it', async () => {
  await window.call('plugin:clipboard-manager|write_text', { text: 'echo pasted-$((3*3))' })
  keys('key', 'ctrl+shift+v')
  await shows('echo pasted-')
  keys('key', 'Return')
  await shows('pasted-9')
})

test('panes of one tab can hear the same typing', async () => {
  keys('key', 'ctrl+shift+d')
  await until(() => window.run(() => document.activeElement.ariaLabel === 'Find a host'))
  keys('key', 'Return')
  await until(screens, found => found.length === 2 && found.every(screen => /[#>]/.test(screen)))
  keys('key', 'ctrl+shift+b')
  await window.sees('What you type goes to all panes')
  type('echo both-$((5*5))')
  await until(screens, found => found.every(screen => screen.includes('both-25')))
  keys('key', 'ctrl+shift+b')
})

test('a page that is loaded again finds its terminals as they were', async () => {
  await window.run(() => location.reload())
  await window.pageIsReady()
  await window.canBeUsed()
  await until(screens, found => found.length === 2 && found.every(screen => screen.includes('both-25')))
})

test('a session that has ended says so and can begin anew', async () => {
  keys('key', 'ctrl+shift+w')
  await until(screens, found => found.length === 1)
  type('exit 3')
  await window.sees('Session ended with status 3')
  await window.click('button', 'Reconnect')
  await until(screens, found => found.length === 1 && /#/.test(found[0]))
})

test('a host without a login of its own asks for one, and again when it is refused', async () => {
  const login = { username: 'nobody', authType: 'none' }
  await window.storeRecord('cache_encrypted_host', { name: 'asks', host: '127.0.0.1', port, ...login })
  await window.run(() => location.reload())
  await window.pageIsReady()
  await window.canBeUsed()
  keys('key', 'ctrl+shift+t')
  await window.type('Find a host', 'asks')
  keys('key', 'Return')
  await window.sees('Sign in to asks')
  await window.type('Password', 'wrong')
  await window.click('button', 'Connect')
  // A password may only go to a server that somebody trusts.
  await window.sees('Trust this server?')
  const shown = await window.run(() => document.querySelector('[role=alertdialog] code').textContent)
  const known = execFileSync('ssh-keygen', ['-lf', `${folder}/host.pub`], { encoding: 'utf8' }).split(' ')[1]
  assert.equal(shown, known)
  await window.click('button', 'Trust and connect')
  await window.sees('The host refused this sign-in.')
  keys('key', 'ctrl+shift+w')
  await until(async () => (await screens()).length === 1)
})

test('a tab closes at once, also when its host is frozen', async () => {
  execFileSync('pkill', ['-STOP', '-P', String(server.pid)])
  keys('key', 'ctrl+shift+w')
  await until(async () => (await screens()).length === 0)
  execFileSync('pkill', ['-CONT', '-P', String(server.pid)])
})
