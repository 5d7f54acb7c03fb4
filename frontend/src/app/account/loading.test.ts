import { expect, test, vi } from 'vitest'

import { fakeShell } from '@/bridge/fake-shell'

import { useAccount, type Account } from '@/features/account/store'
import { loadFingerprints, useFingerprints } from '@/features/fingerprints/store'
import { loadHosts, useHosts } from '@/features/hosts/store'
import { loadVault, useVault } from '@/features/records/vault-store'

test.each([
  ['hosts', loadHosts, useHosts],
  ['keys and identities', loadVault, useVault],
  ['fingerprints', loadFingerprints, useFingerprints],
])('a slow load of the last account leaves the %s of the next alone', async (_, load, store) => {
  vi.stubGlobal('navigator', {
    locks: { request: async (_name: string, _mode: object, work: () => void) => work() },
  })
  const open = (userId: string) => useAccount.setState({ account: { userId } as Account })
  const reading = Promise.withResolvers<void>()
  const read = Promise.withResolvers<void>()
  fakeShell(async (command, args) => {
    if (command !== 'cache_execute_sql') return []
    if (args.params[0] === 'last') {
      reading.resolve()
      await read.promise
    }
    return { rows: [] }
  })
  open('last')
  const slow = load()
  await reading.promise
  open('next')
  await load()
  read.resolve()
  await slow
  expect(store.getState()).toMatchObject({ status: 'ready', error: '' })
})
