import { mkdirSync, writeFileSync } from 'node:fs'

import { run } from '../../../tests/window/device.mjs'
import { inWindow, large, small, take } from '../camera.mjs'

const ssh = `${process.env.HOME}/.ssh`
const numbered = (count, block) => Array.from({ length: count }, (_, i) => block(i + 1)).join('')

const config = `User ops
Host gate
  HostName gate.example.com
  Port 2222
Host old
  HostName 10.0.0.9
Host legacy
  ProxyCommand corkscrew proxy 8080 %h %p
Host backup
  HostName 2001:db8::17
  IdentityFile ~/.ssh/gone
  Port twenty
${numbered(24, n => `Host web${n}\n  HostName %h.example.com\n  ProxyJump gate\n  IdentityFile ~/.ssh/web\n`)}
${numbered(12, n => `Host db${n}.lab\n  HostName 10.1.0.${n}\n  User postgres\n  LocalForward ${5500 + n} localhost:5432\n`)}
Host *.lab !x.lab
  ForwardAgent yes
Match exec "on-vpn"
  ProxyJump none
Host *
  ServerAliveInterval 30
  Compression yes
`

await inWindow(async window => {
  await window.openVault()
  await take(window, 'no-hosts', { sizes: [large, small] })
  await window.click('button', 'Import from an SSH configuration…')
  await window.sees('No configuration found')
  await take(window, 'nothing-found')
  await window.click('button', 'Cancel')

  mkdirSync(ssh)
  writeFileSync(`${ssh}/config`, config)
  run('ssh-keygen', ['-q', '-t', 'ed25519', '-N', '', '-f', `${ssh}/id_ed25519`])
  run('ssh-keygen', ['-q', '-t', 'ed25519', '-N', 'phrase', '-f', `${ssh}/web`])
  const login = { port: 22, username: 'ops', authType: 'none' }
  await window.storeRecord('cache_encrypted_host', { name: 'old', host: '10.0.0.9', ...login })
  await window.storeRecord('cache_encrypted_host', { name: 'printer', host: 'drucker.büro', ...login })
  await window.reload()
  await window.click('button', 'Import and export')
  await take(window, 'menu')
  await window.click('menuitem', 'Import from an SSH configuration…')
  await window.sees('through gate')
  await take(window, 'import', { sizes: [large, small] })

  await window.type('Passphrase of web', 'wrong')
  await window.click('button', 'Import 38 hosts')
  await window.sees('Incorrect passphrase')
  await take(window, 'refused-passphrase', { sizes: [large, small] })
  await window.click('button', '3 blocks for patterns')
  await take(window, 'remarks')

  await window.type('Passphrase of web', 'phrase')
  await window.click('button', 'Import 38 hosts')
  await window.sees('38 hosts imported')
  await window.click('button', 'Import and export')
  await window.click('menuitem', 'Export as an SSH configuration…')
  await window.sees('Left out')
  await take(window, 'export')
})
