import { expect, test, vi } from 'vitest'

import { AccountChangedError } from '@/bridge'
import { fakeShell } from '@/bridge/fake-shell'

import { useAccount, type Account } from '../account/store'
import type { Statement } from '../records/records'
import { isWorking } from '../records/work'
import { chosenFrom, storeImport, type OpenedBackup } from './importing'

const opened = {
  userId: 'u1',
  workspaceId: 'w2',
  folders: [{ id: 'new', name: 'New', parentId: null, favorite: true, sortOrder: null }],
  entries: [
    { id: 'a', kind: 'host', folderId: 'new' },
    { id: 'b', kind: 'host', folderId: 'elsewhere' },
    { id: 'c', kind: 'ssh-key', folder: 'present' },
    { id: 'd', kind: 'identity', folder: 'gone' },
  ],
  fingerprints: ['known', 'first', 'FIRST'].map(hostname => ({ hostname })),
} as unknown as OpenedBackup

/** Gives the batches that were written. */
function backEnd(before: (command: string) => void = () => {}) {
  useAccount.setState({ account: { userId: 'u1' } as Account })
  vi.stubGlobal('navigator', {
    locks: { request: async (_name: string, _mode: object, work: () => void) => work() },
  })
  const batches: Statement[][] = []
  fakeShell((command, args) => {
    before(command)
    if (command === 'cache_execute_sql_batch') {
      batches.push(args.statements.filter(({ sql }: Statement) => !sql.includes('sync_queue')))
      return args.statements.map(() => ({ rowsAffected: 0 }))
    }
    if (command === 'km_create_vault_entry') return { payloadAad: args.personalWorkspaceId }
    if (command === 'fingerprint_encrypt')
      return { id: args.input.hostname, hostnameHash: args.input.hostname.toLowerCase() }
    if (command !== 'cache_execute_sql') return []
    if (batches.length > 0) return { rows: [] }
    const folders = [{ id: 'present', personalWorkspaceId: 'w2' }, { id: 'elsewhere' }]
    return { rows: args.sql.includes('_folder') ? folders : [{ hostnameHash: 'known' }] }
  })
  return batches
}

/** Each column with the first parameter in its value. */
function rowOf({ sql, params }: Statement) {
  const [names = '', values = ''] = sql.split(' VALUES ')
  const marks = values.replace(/\(SELECT[^)]*\)/, '').match(/(?<=\?)\d+/g)!
  return Object.fromEntries(names.match(/(?<=")\w+/g)!.map((name, i) => [name, params[Number(marks[i]) - 1]]))
}

test('an import is one batch, in folders of its workspace, with one fingerprint for a server', async () => {
  const batches = backEnd()
  await storeImport(opened, 'device')
  expect(batches.map(batch => batch.map(rowOf))).toMatchObject([
    [
      { id: 'new', payloadAad: 'w2', personalWorkspaceId: 'w2', source: 'device', favorite: 1, sortOrder: 0 },
      { id: 'a', folderId: 'new', personalWorkspaceId: 'w2', sortOrder: 0 },
      { id: 'b', folderId: null },
      { id: 'c', folder: 'present' },
      { id: 'd', folder: null },
      { id: 'first' },
    ],
  ])
})

test.each([
  [false, 'outer, inner, root, empty'],
  [true, 'outer, inner, team, root, empty'],
])(
  'only the folders come in that are missing or in which something chosen lies (with copies: %s)',
  (wantsCopies, folders) => {
    const whole = {
      folders: [['outer'], ['inner', 'outer'], ['team'], ['moved'], ['root'], ['empty', 'root']].map(
        ([id, parentId]) => ({ id, parentId, isMissing: id === 'empty' }),
      ),
      entries: [
        { folderId: 'inner', isStillThere: false },
        { folder: 'present', isStillThere: false },
        { folderId: 'team', isStillThere: true },
      ],
    } as unknown as OpenedBackup
    expect(
      chosenFrom(whole, wantsCopies)
        .folders.map(({ id }) => id)
        .join(', '),
    ).toBe(folders)
  },
)

test('copies are made of what the vault has in another state, and only without any such of everything', () => {
  const copied = (...states: object[]) =>
    chosenFrom({ folders: [], entries: states } as unknown as OpenedBackup, true).entries.length
  const [missing, same, changed] = [{}, { isStillThere: true }, { isStillThere: true, hasChanged: true }]
  expect([copied(missing, same, same), copied(missing, same, same, changed)]).toEqual([3, 2])
})

test('a restart for an update waits until the import is stored', async () => {
  const seen = new Set<boolean>()
  backEnd(() => seen.add(isWorking()))
  await storeImport(opened, 'device')
  expect([...seen, isWorking()]).toEqual([true, false])
})

test.each(['cache_execute_sql', 'km_create_vault_entry', 'fingerprint_encrypt'])(
  'nothing is stored when the account changes during %s',
  async during => {
    const batches = backEnd(command => {
      if (command === during) useAccount.setState({ account: { userId: 'u2' } as Account })
    })
    await expect(storeImport(opened, 'device')).rejects.toThrow(AccountChangedError)
    expect(batches).toEqual([])
  },
)
