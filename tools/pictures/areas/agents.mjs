import { once } from 'node:events'
import { createServer } from 'node:net'

import { connectAgent, letAgentsIn, shareHost } from '../../../tests/window/agent-client.mjs'
import { until } from '../../../tests/window/driver.mjs'
import { dialogIsGone } from '../../../tests/window/lists.mjs'
import { hasPrompt, openSettings, pick, press, storeHost } from '../../../tests/window/person.mjs'
import { startServer } from '../../../tests/window/server.mjs'
import { inWindow, large, small, take } from '../camera.mjs'

const server = await startServer()
const other = createServer().listen(0, '127.0.0.1')
await once(other, 'listening')

await inWindow(async window => {
  const both = scene => take(window, scene, { themes: ['dark'], sizes: [large, small] })
  const all = scene => take(window, scene, { sizes: [large, small] })
  const openSection = () => openSettings(window, 'AI agents')
  const close = async () => {
    await window.run(() => document.querySelector('.dialog [aria-label=Close]').click())
    await dialogIsGone(window)
  }
  const openSharing = async () => {
    press('Down', 'Home', 'Menu')
    await window.click('menuitem', 'AI agent')
    await window.sees('What agents may do')
  }

  await window.openVault()
  const folderId = await window.storeRecord('cache_encrypted_folder', { name: 'Production' })
  const login = { authType: 'password', password: 'secret', sshKeyId: undefined }
  const hostId = await storeHost(window, server, 'web1', { os: { id: 'linux' }, ...login })
  await window.reload()
  await openSection()
  await window.sees('Agents have done nothing yet')
  await both('off')
  await window.call('agents_set_port', { port: other.address().port })
  await window.click('switch', 'Let AI agents connect')
  await until(() => window.run(() => document.activeElement.ariaInvalid))
  await both('port-taken')
  const { client, use } = await connectAgent(await letAgentsIn(window, 'Shop agent'))
  await window.click('button', 'New agent')
  await window.type('Name', 'Night watch')
  await window.click('button', 'Create key')
  await window.sees("You won't see this key again.")
  await both('key')
  await window.click('button', 'Done')
  await close()

  await openSharing()
  await window.click('radio', 'Ask, except for these')
  for (const rule of ['uptime', 'systemctl status *']) await window.click('button', rule)
  await window.click('radio', 'Read')
  await all('share-folder')
  await window.click('button', 'Save')
  await dialogIsGone(window)
  const elsewhere = { host: 'db.example.org', port: 22, username: 'anna', authType: 'none' }
  await window.storeRecord('cache_encrypted_host', { name: 'db1', ...elsewhere }, { folderId })
  await window.reload()
  await window.sees('Production')
  press('Down', 'Home', 'Return')
  await window.sees('db.example.org')
  await openSharing()
  await window.sees('from elsewhere')
  await both('share-server')
  await close()

  await pick(window, 'web1')
  await window.click('button', 'Trust and connect') // agents get files as root only where the host key is confirmed
  await hasPrompt(window, 'web1')
  await shareHost(window, hostId)
  await use('run_command', { server: hostId, command: 'true' })
  const command = { server: hostId, command: 'test -d /var/www' }
  await Promise.all(
    Array.from({ length: 5 }, async () => {
      for (let count = 0; count < 100; ++count) await use('run_command', command)
    }),
  )
  await shareHost(window, hostId, { commands: 'allowlist', filesAsRoot: true })
  const { terminal_id } = JSON.parse(await use('open_terminal', { server: hostId }))
  press('alt+2')
  await window.sees('is using this terminal')
  await all('terminal')

  const script = Array.from({ length: 59 }, (_, number) => `gzip /var/log/shop/access.log.${number}`)
  const content = 'server {\n  listen 443 ssl;\n  root /var/www/shop;\n}\n'
  for (const [scene, takeIt, tool, args, count = 1] of [
    ['command', all, 'run_command', { command: 'git status' }, 3],
    ['long', all, 'run_command', { command: ['cd /srv/sh\u200bop\u202e', ...script].join('\n') }],
    ['reads-files', both, 'run_command', { command: 'cat /etc/hosts' }],
    ['keys', both, 'terminal_send', { terminal_id, text: 'cd /va\t\n', key: 'ctrl_c' }],
    ['write', both, 'write_file', { path: '/etc/nginx/shop.conf', content, as_root: true }],
    ['write-start', both, 'write_file', { path: 'shop.conf', content: content.repeat(50) }],
    ['write-bytes', both, 'write_file', { path: 'logo.png', content_base64: 'iVBORw0KGgo=', append: true }],
    ['sudo', both, 'read_file', { path: '/etc/shadow', as_root: true }],
  ]) {
    const calls = Array.from({ length: count }, () => use(tool, { server: hostId, ...args }))
    await window.sees(count > 1 ? `1 of ${count}` : ' left')
    await takeIt(`question-${scene}`)
    for (const { id } of (await window.call('agents_get_state')).approvals)
      await window.call('agents_answer_approval', { id, answer: 'deny' })
    await Promise.all(calls)
    await dialogIsGone(window)
  }

  await openSection()
  await window.sees('Denied')
  await all('on')
  await window.run(() => {
    const list = document.querySelector('section[aria-label=Activity]')
    list.querySelectorAll('li > button')[2].click()
    list.scrollIntoView()
  })
  await all('activity')
  await client.close()
}).finally(() => {
  server.stop()
  other.close()
})
