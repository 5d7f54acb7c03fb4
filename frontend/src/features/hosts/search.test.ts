import { expect, test } from 'vitest'

import { addressText, parseAddress } from './address'
import { folderPath } from './folder-tree'
import { folderChoices, inOrder, searchHosts } from './search'
import type { Folder, Host } from './types'

const host = (name: string, more: Partial<Host> = {}): Host => ({
  id: name,
  name,
  host: '10.0.0.1',
  port: 22,
  username: 'root',
  loginDigest: '',
  authType: 'password',
  createdAt: 0,
  portForwards: [],
  otherForwards: [],
  folderId: null,
  favorite: false,
  sortOrder: 0,
  lastUsedAt: null,
  ...more,
})

const folders = new Map<string, Folder>(
  [
    ['prod', null],
    ['db', 'prod'],
    ['loop', 'loop'],
    ['lost', 'gone'],
  ].map(([id, parentId]) => [
    id!,
    { id: id!, name: id!, parentId: parentId!, favorite: false, sortOrder: 0 },
  ]),
)

test.each([
  ['root@web1:2222', { username: 'root', host: 'web1', port: 2222 }],
  ['[::1]:2222', { host: '::1', port: 2222 }],
  ['::1', { host: '::1' }],
  ['ssh://me%40home@web1/', { username: 'me@home', host: 'web1' }],
  ['sftp://web@example.org:2222/htdocs', { username: 'web', host: 'example.org', port: 2222 }],
  [' web1 ', { host: 'web1' }],
  ['web1:99999', { host: 'web1', port: 99999 }],
  ['https://web1:8443/login', { host: 'web1' }],
  ['ssh', { host: 'ssh' }],
  ['ssh -p 2222', { host: 'ssh -p 2222' }],
  ['ssh root@203.0.113.7', { username: 'root', host: '203.0.113.7' }],
  ['ssh -i "my key.pem" -p 2222 ubuntu@web1', { username: 'ubuntu', host: 'web1', port: 2222 }],
  ['ssh -tvp2222 web1 -l me uptime -p 1', { username: 'me', host: 'web1', port: 2222 }],
  ['ssh -o User=x -4 -l me ssh://you@web1:23', { username: 'me', host: 'web1', port: 23 }],
])('an address is taken apart: %s', (text, address) => {
  expect(parseAddress(text)).toEqual(address)
})

test('an address names its port only when it is another one than usual', () => {
  expect(addressText(host('a'))).toBe('root@10.0.0.1')
  expect(addressText(host('a', { host: '::1', port: 2222, username: '' }))).toBe('[::1]:2222')
})

test('names are in natural order', () => {
  expect(inOrder([host('web10'), host('Web2'), host('a', { sortOrder: 1 })]).map(host => host.name)).toEqual([
    'Web2',
    'web10',
    'a',
  ])
})

test('a folder that is lost or lies in itself still has a path', () => {
  const path = (id: string) => folderPath(folders, id).map(folder => folder.id)
  expect(path('db')).toEqual(['prod', 'db'])
  expect(path('loop')).toEqual(['loop'])
  expect(path('lost')).toEqual(['lost'])
})

test('folders deep in each other, as a teammate can make them by the thousand, cost little each', () => {
  let looks = 0
  class Counted extends Map<string, Folder> {
    override get(id: string) {
      ++looks
      return super.get(id)
    }
  }
  const depth = 1000
  const nested = new Counted()
  for (let i = 1; i <= depth; ++i)
    nested.set(`${i}`, {
      id: `${i}`,
      name: 'f'.repeat(1000),
      parentId: `${i - 1}`,
      favorite: false,
      sortOrder: 0,
    })
  const choices = folderChoices(nested)
  expect(choices).toHaveLength(depth)
  expect(Math.max(...choices.map(({ label }) => label.length))).toBeLessThan(1100)
  expect(looks).toBeLessThan(depth * 102)
})

test('every word must occur somewhere, and names count most', () => {
  const hosts = [
    host('store', { tags: ['web'] }),
    host('my web'),
    host('web1', { folderId: 'db' }),
    host('mail', { host: 'web.example.com' }),
  ]
  const found = (text: string) => searchHosts(inOrder(hosts), folders, text).map(host => host.name)
  expect(found('web')).toEqual(['web1', 'my web', 'mail', 'store'])
  expect(found('WEB prod')).toEqual(['web1'])
  expect(found('nothing')).toEqual([])
})

const used = { lastUsedAt: 1 }
const ours = { teamId: 't' }
test.each([
  [
    'an address that was typed to its end',
    '10.0.0.5',
    { db: { host: '10.0.0.50', ...used }, web: { host: '10.0.0.5' } },
    'web db',
  ],
  [
    'an address that was typed with its user',
    'root@10.0.0.5',
    { db: { host: '10.0.0.50', ...used }, web: { host: '10.0.0.5' } },
    'web db',
  ],
  [
    'an address that was typed with the usual port',
    '10.0.0.5:22',
    { web: { host: '10.0.0.5' }, db: {} },
    'web',
  ],
  [
    'a host that somebody shares, as after each start of velith',
    'web',
    { web: { teamId: 'shared:u', share: { id: 's', owner: 'u' } }, web1: used },
    'web web1',
  ],
  ["a host of one's own with just that name", 'web', { web1: used, web: {} }, 'web web1'],
  [
    "a used host before a team's new one with just that name",
    'web',
    { web: ours, web1: used, 'my-web': used },
    'web1 my-web web',
  ],
  [
    "a used host before a team's new one that is named like its address",
    '10.0.0.5',
    { '10.0.0.5': ours, web: { host: '10.0.0.5', ...used } },
    'web 10.0.0.5',
  ],
  [
    'the best of a team of which none was opened',
    'web',
    { 'my-web': ours, web: ours, web1: ours },
    'web web1 my-web',
  ],
  ["a team's host that was opened", 'web', { web: { ...ours, ...used }, web1: used }, 'web web1'],
  [
    "a team's new host before one that only has such a tag",
    'web',
    { web: ours, db: { tags: ['web'], ...used } },
    'web db',
  ],
])('Enter opens %s', (_, text, hosts, order) => {
  const found = searchHosts(
    Object.entries(hosts).map(([name, more]) => host(name, more)),
    folders,
    text,
  )
  expect(found.map(({ name }) => name).join(' ')).toBe(order)
})
