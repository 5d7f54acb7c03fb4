import { beforeEach, expect, test } from 'vitest'

import { fakeShell } from '@/bridge/fake-shell'

import { sharedBy, useTeamStore, type Policy, type Team } from '../account/team-store'
import type { Folder, Host } from '../hosts/types'
import type { Entry } from '../records/vault-store'
import { useTeamDetails } from '../teams/store'
import type { Known } from './known'
import { planFrom, type Plan, type Wish } from './plan'

const team = (id: string, more: Partial<Team> = {}, policy: Partial<Policy> = {}): Team => ({
  ...{ id, name: id.toUpperCase(), givenName: id.toUpperCase(), role: 'maintainer' },
  policy: {
    ...{ sessionLogs: true, hardwareKeysOnly: false, agents: null, egressToPersonalMinRole: 'maintainer' },
    ...policy,
  },
  ...more,
})

beforeEach(() =>
  useTeamStore.setState({
    teams: [
      team('ops'),
      team('dev'),
      team('view', { role: 'viewer' }, { egressToPersonalMinRole: 'viewer' }),
      team('strict', {}, { egressToPersonalMinRole: 'owner' }),
      team('keys', {}, { hardwareKeysOnly: true }),
      team('unknown', { policy: undefined } as Partial<Team>),
      team('forged', { refusal: 'Its chain is broken.' }),
      team('closed'),
      team('eng'),
      team('qa'),
    ],
  }),
)

const chainOf = (...userIds: string[]) => [{ members: userIds.map(userId => ({ userId })) }] as never
beforeEach(() =>
  useTeamDetails.setState({ chains: { eng: chainOf('me', 'ann'), qa: chainOf('me', 'ann', 'bob') } }),
)

/** Its id is its name, or its name and its vault where another one has that name. */
const host = (id: string, more: Partial<Host> = {}): Host => {
  const name = id.split('@')[0]!
  return {
    ...{ id, name, host: `${name}.example`, port: 22, username: 'root', authType: 'none' },
    ...{ folderId: null, favorite: false, sortOrder: 0, lastUsedAt: null },
    ...{
      portForwards: [],
      otherForwards: [],
      loginDigest: '',
      createdAt: 0,
      teamId: id.split('@')[1] ?? null,
    },
    ...more,
  }
}
const folder = (id: string, parentId: string | null = null): Folder => ({
  ...{ id, name: id.split('@')[0]!, parentId, favorite: false, sortOrder: 0 },
  teamId: id.split('@')[1] ?? null,
})
const entry = (entryType: Entry['entryType'], id: string, more: Partial<Entry> = {}): Entry => ({
  ...{ entryId: id, entryType, label: id.split('@')[0]!, createdAt: 0 },
  teamId: id.split('@')[1] ?? null,
  ...more,
})
const key = (id: string, more: Partial<Entry> = {}) =>
  entry('ssh-key', id, { fingerprint: id.split('@')[0]!, ...more })
/** A key whose certificate is valid until then. */
const certified = (id: string, certValidBefore: number) => key(id, { fingerprint: 'k', certValidBefore })
const identity = (id: string, sshKeyId?: string) =>
  entry('identity', id, { username: 'me', ...(sshKeyId && { sshKeyId }) })

const withKey = (sshKeyId: string) => ({ authType: 'publicKey', sshKeyId }) as const
const withIdentity = (identityId: string) => ({ authType: 'identity', identityId }) as const

type Records = (Host | Folder | Entry)[]

const knownOf = (records: Records, more: Partial<Known>): Known => {
  const hosts = records.filter(record => 'host' in record)
  const folders = records.filter(record => 'parentId' in record)
  const entries = records.filter(record => 'entryId' in record)
  return {
    hosts: new Map(hosts.map(host => [host.id, host])),
    folders: new Map(folders.map(folder => [folder.id, folder])),
    entries: new Map(entries.map(entry => [entry.entryId, entry])),
    unreadableIn: new Set(),
    logins: new Map(),
    recipients: new Map(),
    openTeams: new Set(['ops', 'dev', 'view', 'strict', 'keys', 'unknown', 'forged', 'eng', 'qa']),
    ...more,
  }
}

/** "+" is for what comes along. Of the ids that a record names there, the new ones stand as "new" and the old one. */
function told({ refusal, entries, spare, remarks }: Plan): string[] {
  const copies = new Map(entries.flatMap(({ id, newId }) => (id === newId ? [] : [[newId, `new ${id}`]])))
  const lines = entries.map(({ id, newId, comesAlong, adaptation }) =>
    [
      `${comesAlong ? '+' : ''}${id}`,
      ...(id === newId ? ['moves'] : []),
      ...[...(adaptation?.idMappings.values() ?? [])].map(id => `with ${copies.get(id) ?? id}`),
      ...(adaptation?.leavesSignIn ? ['without sign-in'] : []),
      ...(adaptation?.changes ? [`changes ${Object.keys(adaptation.changes).join()}`] : []),
    ].join(', '),
  )
  return [...(refusal ? [refusal] : []), ...lines, ...spare.map(({ id }) => `${id} goes`), ...remarks]
}

type Case = [string, Records, string[], Partial<Wish>, string[], Partial<Known>?]

const web = host('web', { ...withKey('k'), jumpHostIds: ['gate'] })
const gate = host('gate', withIdentity('me'))
const others = [gate, key('k'), identity('me', 'k2'), key('k2')]

const cases: Case[] = [
  [
    'a host brings what it needs',
    [web, ...others],
    ['web'],
    {},
    ['+k', '+k2', '+me, with new k2', '+gate, with new me', 'web, with new gate, with new k'],
  ],
  [
    'without the sign-in it brings its jump hosts alone',
    [web, ...others],
    ['web'],
    { withSignIn: false },
    ['+gate, without sign-in', 'web, with new gate, without sign-in'],
  ],
  [
    'what the team has already serves',
    [
      web,
      ...others,
      host('bastion@ops', { host: 'GATE.example', username: 'me' }),
      key('other@ops', { fingerprint: 'k' }),
    ],
    ['web'],
    {},
    ['web, with bastion@ops, with other@ops'],
  ],
  [
    'a jump host for another user is another one',
    [web, ...others, host('bastion@ops', { host: 'gate.example', username: 'you' })],
    ['web'],
    {},
    ['+k', '+k2', '+me, with new k2', '+gate, with new me', 'web, with new gate, with new k'],
  ],
  [
    'a copy that was made without the sign-in is found again, and gets it',
    [
      host('gate', { ...withIdentity('me'), username: '', jumpHostIds: ['bastion'] }),
      identity('me'),
      host('bastion'),
      host('gate@ops', { username: '', jumpHostIds: ['bastion@ops'] }),
      host('bastion@ops'),
    ],
    ['gate'],
    {},
    ['+me', 'gate, with new me', 'gate is in OPS already and gets its sign-in.'],
  ],
  [
    'but not when it is to stay here, or may not go',
    [
      host('gate', withIdentity('me')),
      identity('me'),
      host('gate@ops', { username: 'me' }),
      host('db', withKey('k@strict')),
      key('k@strict'),
      host('db@ops'),
    ],
    ['gate', 'db'],
    { withSignIn: false },
    ['db and gate are in OPS already and stay as before.'],
  ],
  [
    'nor one that may not go there',
    [host('db', withKey('k@strict')), key('k@strict'), host('db@ops')],
    ['db'],
    {},
    ['db is in OPS already and stays as before.'],
  ],
  [
    'an identity of the same name may have another password',
    [
      gate,
      ...others.slice(1),
      { ...identity('me@ops', 'k3@ops'), createdAt: 7 },
      key('k3@ops', { fingerprint: 'k2' }),
    ],
    ['gate'],
    {},
    ['+me, with k3@ops', 'gate, with new me'],
  ],
  [
    'two entries for one machine both go',
    [host('a', { host: 'x' }), host('b', { host: 'x' })],
    ['a', 'b'],
    {},
    ['a', 'b'],
  ],
  [
    'a chosen entry that is there already stays',
    [web, ...others, host('web@ops', withKey('k@ops'))],
    ['web'],
    { isMove: true },
    ['web is in OPS already and stays as before.'],
  ],
  [
    'unless it has another name there, since two entries for one machine may differ in anything',
    [host('web'), host('front@ops', { host: 'web.example' })],
    ['web'],
    {},
    ['web'],
  ],
  [
    'what comes along from two vaults comes once',
    [
      host('a', withKey('k')),
      host('b', withKey('same@dev')),
      key('k'),
      key('same@dev', { fingerprint: 'k' }),
    ],
    ['a', 'b'],
    {},
    ['+k', 'a, with new k', 'b, with new k'],
  ],
  [
    'but two entries for one machine stay two',
    [host('a', { jumpHostIds: ['b'] }), host('b', { host: 'x' }), host('c', { host: 'x' })],
    ['a', 'c'],
    {},
    ['+b', 'a, with new b', 'c'],
  ],
  [
    'what only moved hosts of a team sign in with moves along',
    [host('web@dev', withIdentity('me@dev')), identity('me@dev', 'k@dev'), key('k@dev')],
    ['web@dev'],
    { isMove: true, to: null },
    [
      '+k@dev, moves',
      '+me@dev, moves, with k@dev',
      'web@dev, moves, with me@dev',
      'Everybody else in DEV loses access to k, me and web.',
    ],
  ],
  [
    'or is deleted there, when the other vault has it',
    [host('web@dev', withKey('k@dev')), key('k@dev'), key('mine', { fingerprint: 'k' })],
    ['web@dev'],
    { isMove: true, to: null },
    ['web@dev, moves, with mine', 'k@dev goes', 'Everybody else in DEV loses access to k and web.'],
  ],
  [
    "but not when one's own hosts use it there",
    [
      host('web@dev', withKey('k@dev')),
      key('k@dev'),
      key('mine', { fingerprint: 'k' }),
      host('own', withKey('k@dev')),
    ],
    ['web@dev'],
    { isMove: true, to: null },
    [
      'web@dev, moves, with mine',
      'Everybody else in DEV loses access to web.',
      'k stays in DEV. Delete it there if nobody else may have it.',
    ],
  ],
  [
    'nor when its certificate is another one there: a renewed one must not be lost',
    [
      host('web@dev', withIdentity('me@dev')),
      identity('me@dev', 'k@dev'),
      certified('k@dev', 9),
      identity('me', 'mine'),
      certified('mine', 5),
    ],
    ['web@dev'],
    { isMove: true, to: null },
    [
      '+k@dev, moves',
      '+me@dev, moves, with k@dev',
      'web@dev, moves, with me@dev',
      'Everybody else in DEV loses access to k, me and web.',
    ],
  ],
  [
    'an equal certificate, and one where the key that goes has none, are no other key',
    [
      host('web@dev', withKey('k@dev')),
      certified('k@dev', 9),
      certified('mine', 9),
      host('db@dev', withKey('plain@dev')),
      key('plain@dev', { fingerprint: 'k' }),
    ],
    ['web@dev', 'db@dev'],
    { to: null },
    ['web@dev, with mine', 'db@dev, with mine'],
  ],
  [
    'what other hosts of the team need stays there, and the person is told',
    [host('web@dev', withKey('k@dev')), key('k@dev'), host('db@dev', withKey('k@dev'))],
    ['web@dev'],
    { isMove: true, to: null },
    [
      '+k@dev',
      'web@dev, moves, with new k@dev',
      'Everybody else in DEV loses access to web.',
      'k stays in DEV. Delete it there if nobody else may have it.',
    ],
  ],
  [
    'who may not take entries out of a team hears it before they go in',
    [host('web')],
    ['web'],
    { isMove: true, to: 'strict' },
    ['web, moves', "You can't take it out of STRICT again."],
  ],
  [
    'by its name when others come along',
    [host('web', { jumpHostIds: ['gate'] }), host('gate')],
    ['web'],
    { isMove: true, to: 'strict' },
    ['+gate', 'web, moves, with new gate', "You can't take web out of STRICT again."],
  ],
  [
    'only what was chosen moves',
    [web, ...others],
    ['web'],
    { isMove: true },
    ['+k', '+k2', '+me, with new k2', '+gate, with new me', 'web, moves, with new gate, with new k'],
  ],
  [
    'what others need is copied',
    [web, ...others, host('db', withKey('k'))],
    ['web', 'k', 'gate'],
    { isMove: true },
    [
      'k',
      '+k2',
      '+me, with new k2',
      'gate, moves, with new me',
      'web, moves, with gate, with new k',
      'k is copied, since other entries here still need it.',
    ],
  ],
  [
    'what only chosen entries need moves with them, also through an identity',
    [web, ...others],
    ['web', 'k', 'gate', 'me', 'k2'],
    { isMove: true },
    ['k, moves', 'k2, moves', 'me, moves, with k2', 'gate, moves, with me', 'web, moves, with gate, with k'],
  ],
  [
    'a remembered login needs its identity too',
    [host('db'), identity('me', 'k'), key('k')],
    ['me', 'k'],
    { isMove: true },
    ['k', 'me, with new k', 'k and me are copied, since other entries here still need them.'],
    { logins: new Map([['db', 'me']]) },
  ],
  [
    'folders are made anew, parents first, unless one of the name is there; what can not be read stays',
    [
      folder('inner', 'outer'),
      folder('outer'),
      folder('outer@ops'),
      folder('deep', 'inner'),
      folder('empty', 'outer'),
      host('a', { folderId: 'deep' }),
      host('b', { folderId: 'outer' }),
      host('c'),
    ],
    ['outer'],
    { isMove: true },
    [
      'inner',
      'empty',
      'deep',
      'a, moves',
      'b, moves',
      'empty goes',
      'deep goes',
      "What can't be read in inner stays there.",
    ],
    { unreadableIn: new Set(['inner', 'elsewhere']) },
  ],
  [
    'folders that lie in each other end nothing',
    [folder('a', 'b'), folder('b', 'a'), host('web', { folderId: 'a' })],
    ['a', 'web'],
    { isMove: true },
    ['a', 'b', 'web, moves', 'a goes', 'b goes'],
  ],
  [
    'jump hosts that lead to each other end nothing',
    [host('a', { jumpHostIds: ['b'] }), host('b', { jumpHostIds: ['a', 'gone'] })],
    ['a'],
    {},
    ['+b, with new a', 'a, with new b'],
  ],
  [
    'what others share, and what a third team keeps, does not come along',
    [
      host('web', { ...withKey('k@strict'), jumpHostIds: ['gate@strict'] }),
      key('k@strict'),
      host('gate@strict'),
      host('db', withIdentity('me')),
      identity('me', 'lent'),
      key('lent', { teamId: sharedBy('u2') }),
      host('mail', withKey('own@ops')),
      key('own@ops'),
      host('theirs', { teamId: sharedBy('u2') }),
    ],
    ['web', 'db', 'mail', 'theirs'],
    {},
    [
      '+me',
      'web, without sign-in',
      'db, with new me',
      'mail, with own@ops',
      "web can't be reached there, since a jump host can't come along.",
      "web will ask for a login there, since its key or identity can't come along.",
      "me goes without its key, which can't come along.",
      'theirs stays, since somebody else shares it with you.',
    ],
  ],
  [
    "what a team's records name of other vaults is not theirs to bring or to use",
    [
      host('web@dev', { ...withIdentity('mine'), jumpHostIds: ['gate'] }),
      host('db@dev', withKey('gone')),
      host('gate'),
      identity('mine'),
      identity('me@dev', 'k'),
      key('k'),
    ],
    ['web@dev', 'db@dev', 'me@dev'],
    { to: null },
    [
      'me@dev',
      'web@dev, without sign-in',
      'db@dev, without sign-in',
      "web can't be reached there, since a jump host can't come along.",
      "db and web will ask for a login there, since their key or identity can't come along.",
      "me goes without its key, which can't come along.",
    ],
  ],
  [
    "nor is a teammate's host in somebody's own folder",
    [folder('Web'), host('web', { folderId: 'Web' }), host('db@strict', { folderId: 'Web' })],
    ['Web'],
    {},
    ['Web', 'web'],
  ],
  [
    "nor do they keep one's own entries from moving",
    [host('web@dev', { ...withIdentity('mine'), jumpHostIds: ['gate'] }), host('gate'), identity('mine')],
    ['gate', 'mine'],
    { isMove: true },
    ['mine, moves', 'gate, moves'],
  ],
  [
    "one's own login for a team's host goes into one's own vault, not into another team",
    [host('web@dev', withKey('k@dev')), key('k@dev'), identity('mine')],
    ['web@dev'],
    { to: null },
    ['web@dev, with mine, without sign-in, changes authType,identityId'],
    { logins: new Map([['web@dev', 'mine']]) },
  ],
  [
    'and into another team goes the login of the team',
    [host('web@dev', withKey('k@dev')), key('k@dev'), identity('mine')],
    ['web@dev'],
    {},
    ['+k@dev', 'web@dev, with new k@dev'],
    { logins: new Map([['web@dev', 'mine']]) },
  ],
  [
    "a login that is remembered for a host of one's own is its sign-in",
    [host('web'), identity('mine')],
    ['web'],
    {},
    ['+mine', 'web, with new mine, without sign-in, changes authType,identityId'],
    { logins: new Map([['web', 'mine']]) },
  ],
  [
    'a move ends single shares and takes from the team',
    [host('web@dev'), host('db@dev')],
    ['web@dev', 'db@dev'],
    { isMove: true },
    [
      'web@dev, moves',
      'db@dev, moves',
      'ann@x.org loses access to db and web.',
      'bob@x.org loses access to db.',
      'Everybody else in DEV loses access to db and web.',
    ],
    {
      recipients: new Map([
        ['web@dev', [{ email: 'ann@x.org' }]],
        ['db@dev', [{ email: 'ann@x.org' }, { email: 'bob@x.org' }]],
      ]),
    },
  ],
  [
    'who is a member of the other team loses nothing',
    [host('web'), host('db@qa')],
    ['web', 'db@qa'],
    { isMove: true, to: 'eng' },
    [
      'web, moves',
      'db@qa, moves',
      'bob@x.org loses access to web.',
      "Everybody in QA who isn't in ENG loses access to db.",
    ],
    {
      recipients: new Map([
        [
          'web',
          [
            { email: 'ann@x.org', userId: 'ann' },
            { email: 'bob@x.org', userId: 'bob' },
          ],
        ],
      ]),
    },
  ],
  [
    'nor does anybody in a larger team',
    [host('db@eng')],
    ['db@eng'],
    { isMove: true, to: 'qa' },
    ['db@eng, moves'],
  ],
  [
    'a team that takes security keys only',
    [
      host('web', { authType: 'fido2Key', fido2KeyId: 'sk' }),
      key('sk', { keyType: 'sk-ed25519' }),
      host('db', { authType: 'password' }),
      host('mail', withIdentity('me')),
      identity('me', 'sk'),
    ],
    ['web', 'db', 'mail'],
    { to: 'keys' },
    [
      '+sk',
      '+me, with new sk',
      'web, with new sk',
      'db',
      'mail, with new me',
      "KEYS takes security keys only, and db can't be used there without one.",
      'sk can be used only by whoever holds that security key.',
    ],
  ],
  [
    'and a key and an identity by themselves, which are no use there',
    [key('k'), identity('me', 'k')],
    ['k', 'me'],
    { to: 'keys' },
    ['k', 'me, with new k', "KEYS takes security keys only, so k and me can't be used there."],
  ],
  ['a viewer adds nothing', [host('web')], ['web'], { to: 'view' }, ["Your role in VIEW can't add entries."]],
  ['a viewer may copy out where the team says so', [host('web@view')], ['web@view'], {}, ['web@view']],
  [
    'but not move',
    [host('web@view')],
    ['web@view'],
    { isMove: true },
    ["Your role in VIEW can't change its entries."],
  ],
  [
    'a team keeps its entries from lower roles',
    [host('web@strict')],
    ['web@strict'],
    { to: null },
    ["STRICT doesn't let your role take entries out."],
  ],
  [
    'an unknown policy allows nothing',
    [host('web@unknown')],
    ['web@unknown'],
    { to: null },
    ['What this team allows is not known yet.'],
  ],
  [
    'a team that is not verified takes nothing',
    [host('web')],
    ['web'],
    { to: 'forged' },
    ['This team could not be verified.'],
  ],
  [
    'a team that the person has left meanwhile takes nothing',
    [host('web')],
    ['web'],
    { to: 'left' },
    ['You are no longer in this team.'],
  ],
  [
    'a team that is not verified gives nothing',
    [host('web@forged')],
    ['web@forged'],
    { to: null },
    ['This team could not be verified.'],
  ],
  [
    'a team without its key takes nothing',
    [host('web')],
    ['web'],
    { to: 'closed' },
    ["The key of CLOSED isn't loaded on this device."],
  ],
  [
    'what others share is theirs',
    [host('web', { teamId: sharedBy('u2') })],
    ['web'],
    {},
    ['Somebody else shares it with you.'],
  ],
  [
    'a folder that has gone',
    [host('web'), folder('Web')],
    ['web'],
    { folderId: 'Web' },
    ['The folder is no longer there.'],
  ],
  ['entries that have gone', [], ['web'], {}, ['These entries are no longer there.']],
]

test.each(cases)('%s', async (_, records, ids, wish, expected, more = {}) => {
  const known = knownOf(records, more)
  fakeShell((_, { entryId }) => {
    const { createdAt, certValidBefore } = known.entries.get(entryId)!
    return { privateKey: `made at ${createdAt}`, certificate: certValidBefore && `until ${certValidBefore}` }
  })
  const plan = await planFrom(
    { ids, isMove: false, to: 'ops', folderId: null, withSignIn: true, ...wish },
    known,
  )
  expect(told(plan)).toEqual(expected)
})
