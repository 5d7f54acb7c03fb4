import { expect, test } from 'vitest'

import type { ScannedHost, ScannedKey, SshConfigScan } from '@/bridge/commands.gen'

import { addressText } from '../hosts/address'
import { planImport, type Known, type PlannedHost } from './plan'

/** Its address is its alias with ".lan", and a ProxyJump names others by their aliases. */
const entry = (alias: string, lines: string[] = [], more: Partial<ScannedHost> = {}) =>
  ({
    ...{
      alias,
      hostname: `${alias}.lan`,
      user: 'ops',
      port: 22,
      keyPath: null,
      unusedIdentityFiles: [],
      warnings: [],
    },
    options: lines.map(line => {
      const [keyword = '', ...words] = line.split(' ')
      return { key: keyword.toLowerCase(), keyword, value: words.join(' ') }
    }),
    jumps: lines.flatMap(line => /^ProxyJump (?!none)(.*)/i.exec(line)?.[1]?.split(',') ?? []),
    ...more,
  }) as ScannedHost

const keys = [
  { path: 'a', fingerprint: 'A' },
  { path: 'copy-of-a', fingerprint: 'A' },
  { path: 'stored', fingerprint: 'S' },
  { path: 'pem', fingerprint: null },
  { path: 'sk', fingerprint: 'K', keyType: 'sk-ed25519' },
] as ScannedKey[]

const known: Known = {
  hosts: [
    { id: 'id-old', host: 'OLD.lan', port: 22, username: 'ops' },
    { id: 'id-old-too', host: 'old.lan', port: 22, username: 'ops' },
    { id: 'id-relay', host: 'relay1.lan', port: 22, username: 'ops' },
    { id: 'id-device', host: 'localhost', port: 2222, username: 'ops', jumpHostIds: ['id-relay'] },
    { id: 'id-shop', host: 'shop', port: 22, username: 'ops', jumpHostIds: ['id-relay'] },
  ].map(host => ({
    ...host,
    name: host.id.slice(3),
    portForwards: [{ localPort: 1, targetHost: 'db', targetPort: 5 }],
  })),
  keys: [{ entryId: 'id-stored', fingerprint: 'S' }, { entryId: 'id-identity' }],
}

const told = ({ name, key, jumps, forwards, ...login }: PlannedHost) =>
  [
    `${name}=${addressText(login)}`,
    ...(key ? [`key ${Object.values(key)}`] : []),
    ...jumps.map(jump => `via ${typeof jump === 'string' ? jump : jump.name}`),
    ...forwards.map(forward => Object.values(forward).join('>')),
  ].join(' ')

interface Chosen {
  ticks?: Record<string, boolean>
  wantedKeys?: Record<string, boolean>
  teamId?: string
}

const cases: [string, ScannedHost[], string[], Chosen?][] = [
  [
    'a jump host is ticked along',
    [entry('web', ['ProxyJump gate,gate2']), entry('gate'), entry('gate2'), entry('db')],
    ['web=ops@web.lan via gate via gate2', 'gate=ops@gate.lan', 'gate2=ops@gate2.lan'],
    { ticks: { gate: false, gate2: false, db: false } },
  ],
  [
    'a host that is here already serves as it is',
    [entry('old', ['ProxyJump far']), entry('web', ['ProxyJump old']), entry('db', ['ProxyJump old.lan'])],
    ['web=ops@web.lan via id-old', 'db=ops@db.lan via id-old'],
  ],
  [
    'of two for the same machine and user, the one of that name serves',
    [entry('old-too', [], { hostname: 'old.lan' }), entry('web', ['ProxyJump old-too'])],
    ['web=ops@web.lan via id-old-too'],
  ],
  [
    'unless it is ticked',
    [entry('old'), entry('web', ['ProxyJump old'])],
    ['old=ops@old.lan', 'web=ops@web.lan via old'],
    { ticks: { old: true } },
  ],
  [
    'a "Host" line with two names makes one host, and other lines make their own',
    [
      entry('web', [], { hostname: 'web.lan', line: 3 }),
      entry('web.intern', [], { hostname: 'web.lan', line: 3 }),
      entry('shop', [], { hostname: 'web.lan', line: 8 }),
    ],
    ['web=ops@web.lan', 'shop=ops@web.lan'],
  ],
  [
    'behind another jump host, a local address or name is another machine',
    [
      entry('device1', ['ProxyJump relay1.lan'], { hostname: 'localhost', port: 2222 }),
      entry('device2', ['ProxyJump relay2.lan'], { hostname: 'localhost', port: 2222 }),
      entry('shop1', ['ProxyJump relay1.lan'], { hostname: 'shop' }),
      entry('shop2', ['ProxyJump relay2.lan'], { hostname: 'shop' }),
      entry('behind1', ['ProxyJump device1']),
      entry('behind2', ['ProxyJump device2']),
    ],
    [
      'device2=ops@localhost:2222 via relay2.lan',
      'shop2=ops@shop via relay2.lan',
      'behind1=ops@behind1.lan via id-device',
      'behind2=ops@behind2.lan via device2',
      'relay2.lan=ops@relay2.lan',
    ],
  ],
  [
    'a second entry for a machine that is here already, only for its forwards',
    [
      entry('old', ['LocalForward 3 edited:5']),
      entry('old-db', ['LocalForward 1 db:5'], { hostname: 'old.lan' }),
      entry('old-web', ['LocalForward 1 db:5', 'LocalForward 2 web:5'], { hostname: 'old.lan' }),
      entry('web', ['ProxyJump old-web']),
    ],
    ['old-web=ops@old.lan 1>db>5 2>web>5', 'web=ops@web.lan via old-web'],
  ],
  ['a circle stays one', [entry('a', ['ProxyJump a'])], ['a=ops@a.lan via a']],
  [
    'what needs a command starts unticked, also behind a jump',
    [
      entry('a', ['ProxyCommand nc']),
      entry('b', ['ProxyJump a']),
      entry('c', ['ProxyCommand none']),
      entry('d', ['ProxyJump none']),
    ],
    ['c=ops@c.lan', 'd=ops@d.lan'],
  ],
  [
    'keys',
    ['a', 'copy-of-a', 'stored', 'pem', 'sk'].map(keyPath => entry(keyPath, [], { keyPath })),
    [
      'a=ops@a.lan key a',
      'copy-of-a=ops@copy-of-a.lan key a',
      'stored=ops@stored.lan key id-stored',
      'pem=ops@pem.lan',
      'sk=ops@sk.lan',
    ],
    { wantedKeys: { pem: false } },
  ],
  [
    'into a team only the keys that the person wants there',
    ['a', 'pem', 'stored'].map(keyPath => entry(keyPath, [], { keyPath })),
    ['a=ops@a.lan', 'pem=ops@pem.lan key pem', 'stored=ops@stored.lan key id-stored'],
    { wantedKeys: { pem: true }, teamId: 'team' },
  ],
  [
    'only forwards that listen on this computer alone',
    [
      entry(
        'a',
        [
          '1 db:5',
          'localhost:2 [::1]:5',
          '[::1]:3 db:5',
          '*:4 db:5',
          ':5 db:5',
          '10.0.0.1:6 db:5',
          '7 /run/db',
          '/run/x db:5',
          '1 other:5',
          '0 db:5',
        ].map(value => `LocalForward ${value}`),
      ),
      entry('b', ['GatewayPorts yes', 'LocalForward 1 db:5', 'LocalForward 127.0.0.1:2 db:5']),
    ],
    ['a=ops@a.lan 1>db>5 2>::1>5 3>db>5', 'b=ops@b.lan 2>db>5'],
  ],
]

function plan(hosts: ScannedHost[], { ticks = {}, wantedKeys = {}, teamId }: Chosen = {}) {
  const named = new Set(hosts.flatMap(({ jumps }) => jumps))
  for (const { alias } of hosts) named.delete(alias)
  const jumpHosts = [...named].map(alias => entry(alias, [], { hostname: alias }))
  return planImport(
    { hosts, jumpHosts, keys } as SshConfigScan,
    known,
    { ticks: new Map(Object.entries(ticks)), keys: new Map(Object.entries(wantedKeys)) },
    teamId ?? null,
  )
}

test.each(cases)('%s', (_, hosts, expected, choices = {}) => {
  expect(plan(hosts, choices).hosts.map(told)).toEqual(expected)
})

test('tells what stays behind and which key files come, of the hosts that are imported', () => {
  const { behind, keys } = plan(
    [
      entry('a', ['ForwardAgent yes', 'ProxyJump b', 'LocalForward *:1 x:1'], {
        keyPath: 'a',
        unusedIdentityFiles: ['pem'],
      }),
      entry('b', ['ForwardAgent yes'], { keyPath: 'stored' }),
      entry('old', ['Compression yes'], { keyPath: 'pem' }),
    ],
    { wantedKeys: { a: false } },
  )
  expect(Object.fromEntries(behind)).toEqual({
    'ForwardAgent yes': ['a', 'b'],
    'LocalForward *:1 x:1': ['a'],
    'IdentityFile pem': ['a'],
  })
  expect(keys.map(({ path }) => path)).toEqual(['a'])
})

test('how a host is reached is not worked out anew for each that jumps through it', () => {
  let reads = 0
  const count = 40
  const hosts = Array.from({ length: count }, (_, i) => {
    const jumps = Array.from({ length: 9 }, (_, k) => `h${(i * 7 + k * 3) % count}`)
    const { options, ...host } = entry(`h${i}`, [`ProxyJump ${jumps}`], { hostname: `10.0.0.${i}` })
    return Object.defineProperty(host, 'options', { get: () => (reads++, options) }) as ScannedHost
  })
  plan(hosts)
  expect(reads / count).toBeLessThan(300)
})
