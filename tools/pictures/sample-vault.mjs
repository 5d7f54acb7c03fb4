// A vault as it looks after a year of use: 40 hosts in five folders, with keys and identities.

const minute = 60_000
const day = 24 * 60 * minute

const numbered = (count, host) => Array.from({ length: count }, (_, i) => host(i + 1))

/** Name, address, system, tags and the time since the last use, by folder. */
const hostsByFolder = {
  '': [
    ['gate', 'admin@gate.example.com', 'openbsd', ['bastion'], 2 * minute],
    ['mail', 'root@mail.example.com', 'debian', ['postfix', 'eu'], 3 * 60 * minute],
    ['backup', 'borg@192.0.2.40:2222', 'freebsd', ['zfs'], day],
    ['build', 'ci@build.example.com', 'nixos', ['ci', 'arm64'], 4 * day],
    ['monitoring', 'root@2001:db8::17', 'alpine', ['metrics', 'alerts', 'eu'], 20 * day],
    ['router', 'root@192.168.1.1', 'openwrt', [], 200 * day],
    ['new-server', 'root@198.51.100.7', null, [], null],
    [
      'the old accounting machine that nobody dares to switch off',
      'administrator@accounting.internal.branch-office.example.com:22022',
      'centos',
      ['legacy', 'do-not-touch', 'finance', 'on-premises'],
      500 * day,
    ],
  ],
  Production: numbered(12, n => [
    `web${n}`,
    `root@10.0.0.${n + 4}`,
    'ubuntu',
    ['nginx', 'eu'],
    n * n * 9 * minute,
  ]),
  'Production/Databases': numbered(4, n => [
    `db${n}`,
    `postgres@10.0.1.${n}`,
    'debian',
    ['postgres'],
    n * day,
  ]),
  Staging: numbered(6, n => [`worker${n}`, `deploy@10.1.0.${n}:2222`, 'rocky', ['queue'], n * 3 * day]),
  Lab: numbered(5, n => [`pi${n}`, `pi@192.168.1.${n + 20}`, 'raspbian', [], null]),
  Customers: numbered(5, n => [`shop${n}`, `support@shop${n}.example.org`, 'fedora', ['us'], n * 30 * day]),
}

/** Fills the open vault and shows it. Gives the ids of all records by their names. */
export async function fillVault(window) {
  const ids = {}
  const addKey = async (label, keyType, comment) => {
    const pair = await window.call('ssh_generate_keypair', { keyType, comment })
    ids[label] = await window.storeRecord('cache_encrypted_keys', { type: 'ssh-key', label, ...pair })
  }
  await addKey('Laptop', 'ed25519', 'anna@laptop')
  await addKey('Deploy', 'ed25519', 'deploy@build')
  await addKey('Old servers', 'rsa', 'anna@desk')
  for (const identity of [
    { label: 'Support', username: 'support', password: 'correct horse' },
    { label: 'Deployment', username: 'deploy', sshKeyId: ids.Deploy },
  ])
    ids[identity.label] = await window.storeRecord('cache_encrypted_identity', {
      type: 'identity',
      ...identity,
    })

  const signIns = {
    Lab: { authType: 'password', password: 'raspberry' },
    Staging: { authType: 'identity', identityId: ids.Deployment },
    Customers: { authType: 'identity', identityId: ids.Support },
  }
  for (const [path, hosts] of Object.entries(hostsByFolder)) {
    const [folder, parent] = path.split('/').reverse()
    if (folder)
      ids[folder] = await window.storeRecord(
        'cache_encrypted_folder',
        { name: folder },
        { parentId: ids[parent] ?? null, favorite: ['Production', 'Lab'].includes(folder) ? 1 : 0 },
      )
    for (const [name, address, os, tags, unusedFor] of hosts) {
      const [, username, host, port = 22] = /^(\w+)@(.+?)(?::(\d{4,}))?$/.exec(address)
      const payload = {
        ...{ name, host, port: Number(port), username, tags },
        ...(signIns[folder] ?? { authType: 'publicKey', sshKeyId: ids.Laptop }),
        ...(os && { os: { id: os } }),
        ...(folder === 'Databases' && { jumpHostIds: [ids.gate] }),
      }
      ids[name] = await window.storeRecord('cache_encrypted_host', payload, {
        folderId: ids[folder] ?? null,
        favorite: name === 'gate' ? 1 : 0,
        lastUsedAt: unusedFor && Date.now() - unusedFor,
      })
    }
  }
  await window.reload()
  await window.sees('Production')
  return ids
}
