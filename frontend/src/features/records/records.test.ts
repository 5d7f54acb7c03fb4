import { expect, test, vi } from 'vitest'

import { AccountChangedError } from '@/bridge'
import { fakeShell } from '@/bridge/fake-shell'

import schema from '../../../../src/cache/schema.sql?raw'
import { useAccount, type Account } from '../account/store'
import { recordJson } from './kinds'
import { add, overridesTable, removing, removingOverrides, resealing, statement } from './records'
import type { RecordTable, SealedRow, Statement } from './records'

function columnsOf(table: string): string[] {
  const [, definition = ''] = schema.match(new RegExp(`CREATE TABLE \`${table}\` \\(([^;]*);`)) ?? []
  return definition.match(/(?<=^ *`)\w+/gm) ?? []
}

// The compiler sees to it that no table and no member of a row is missing here.
const everywhere: { [Member in keyof SealedRow]-?: boolean } = {
  id: true,
  userId: true,
  teamId: true,
  personalWorkspaceId: false,
  favorite: false,
  createdAt: true,
  updatedAt: true,
  source: true,
  cekVersion: true,
  syncedAt: true,
  encryptedCek: true,
  cekNonce: true,
  encryptedPayload: true,
  payloadNonce: true,
  payloadAad: true,
  folderId: false,
  folder: false,
  parentId: false,
  sortOrder: false,
  lastUsedAt: false,
}
const placed = ['personalWorkspaceId', 'favorite'] as const
const ownMembers: Record<RecordTable, (keyof SealedRow)[]> = {
  cache_encrypted_host: [...placed, 'folderId', 'sortOrder', 'lastUsedAt'],
  cache_encrypted_folder: [...placed, 'parentId', 'sortOrder'],
  cache_encrypted_keys: [...placed, 'folder', 'lastUsedAt'],
  cache_encrypted_identity: [...placed, 'folder', 'lastUsedAt'],
  cache_encrypted_fingerprint: [],
}
const tables = Object.keys(ownMembers) as RecordTable[]

test.each(tables)('the rows of %s have the columns of the schema', table => {
  const common = Object.entries(everywhere).flatMap(([name, isCommon]) => (isCommon ? name : []))
  expect(columnsOf(table)).toEqual(expect.arrayContaining([...common, ...ownMembers[table]]))
})

// SQLite takes a quoted name that it doesn't know for a text: such a statement would do nothing, in silence.
test('statements name no other columns than the schema', () => {
  useAccount.setState({ account: { userId: 'u1' } as Account })
  const sealed = { encryptedCek: '', cekNonce: '', encryptedPayload: '', payloadNonce: '', payloadAad: '' }
  const check = (table: string, { sql }: Statement) => {
    const named = [...sql.matchAll(/"(\w+)"/g)].map(([, name]) => name)
    const tables = [table, ...(sql.includes('FROM sync_queue') ? ['sync_queue'] : [])]
    expect(tables.flatMap(columnsOf), sql).toEqual(expect.arrayContaining(named))
  }
  for (const table of tables) {
    check(table, statement(recordJson(table)))
    check(table, resealing(table, 'a', sealed))
    check(table, removing(table, 'a'))
  }
  check(overridesTable, removingOverrides('hostId', 'a'))
  check(overridesTable, removingOverrides('identityId', 'a'))
})

test('an entry that waited for the lock is not added to the account that was opened meanwhile', async () => {
  const { calls } = fakeShell()
  let grant!: () => void
  vi.stubGlobal('navigator', {
    locks: {
      request: (_name: string, _mode: object, work: () => void) =>
        new Promise<void>(resolve => (grant = () => resolve(work()))),
    },
  })
  useAccount.setState({ account: { userId: 'u1' } as Account })
  const adding = add('cache_encrypted_host', 'a', {}, { teamId: null })
  useAccount.setState({ account: { userId: 'u2' } as Account })
  grant()
  await expect(adding).rejects.toThrow(AccountChangedError)
  expect(calls).toEqual([])
})
