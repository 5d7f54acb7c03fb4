import { afterEach, beforeEach, expect, test, vi } from 'vitest'

import { fakeShell } from '@/bridge/fake-shell'

import { useAccount, type Account } from '../account/store'
import { useSettingsStore } from '../settings/settings-store'
import { pull } from './pull'
import { SyncRun } from './run'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const askForTeam = (run: SyncRun) =>
  run.patiently(timeout => run.ask<{ cursor: number }>('/api/teams', undefined, { timeout }))

test.each([
  ['vault', pull],
  ['team', askForTeam],
])('a %s that takes 100 seconds on a slow line arrives at the third try', async (_, ask) => {
  const lists = { hosts: [], folders: [], vaultKeys: [], identities: [], fingerprints: [] }
  const body = JSON.stringify({ cursor: 4, deletedIds: [], ...lists })
  fakeShell(() => new Promise(resolve => setTimeout(resolve, 100_000, { status: 200, body })))
  useSettingsStore.setState({ serverMode: 'standalone', selfHostedUrl: 'https://own.example' })
  const server = { mode: 'standalone', url: 'https://own.example', email: 'a@b.c' } as const
  useAccount.setState({ account: { userId: 'u1', server } as Account })

  const run = new SyncRun('u1')
  const attempt = async () => {
    const outcome = ask(run).then(
      answer => answer!.cursor,
      failure => failure.reason,
    )
    await vi.advanceTimersByTimeAsync(200_000)
    return outcome
  }
  expect([await attempt(), await attempt(), await attempt()]).toEqual([
    'no answer within 30 seconds',
    'no answer within 60 seconds',
    4,
  ])
})
