import { afterEach, beforeEach, expect, test, vi } from 'vitest'

import type { BackupStatus } from '@/bridge/commands.gen'
import { fakeShell } from '@/bridge/fake-shell'
import { toast } from '@/ui/notices'

import { useAccount, type Account } from '../account/store'
import { useHosts } from '../hosts/store'
import type { Host, Unreadable } from '../hosts/types'
import { turnOff } from './automatic'
import { dismissReminder, markReminderRead, useReminder } from './reminder'
import { keepBackups } from './schedule'
import { day, readStatus } from './status'

const second = 1000
const hour = 3600 * second
const start = Date.UTC(2026, 11, 26, 1)

let status: BackupStatus
let answers: Record<string, () => unknown>
let calls: { command: string }[]
let stop: () => void

const open = (userId: string) => useAccount.setState({ account: { userId } as Account })
const count = (command: string) => calls.filter(call => call.command === command).length
const runs = () => count('vault_backup_auto_run')
const reminder = () => useReminder.getState().reminder

async function pass(time: number) {
  // In steps: a check loads its script, which takes real time.
  for (; time > 0; time -= hour) {
    await vi.advanceTimersByTimeAsync(Math.min(time, hour))
    await vi.dynamicImportSettled()
    await vi.advanceTimersByTimeAsync(0)
  }
}

beforeEach(() => {
  vi.useFakeTimers({ now: start })
  vi.spyOn(toast, 'error').mockReturnValue('')
  vi.spyOn(toast, 'warning').mockReturnValue('')
  vi.spyOn(console, 'error').mockReturnValue()
  localStorage.clear()
  status = { lastBackupAt: null, autoFolder: '/backups', defaultFolder: null, unreadable: [] }
  answers = {
    vault_backup_status: () => status,
    vault_backup_auto_disable: () => status,
    vault_backup_auto_run: () => ({ written: true, unreadable: status.unreadable }),
    cache_execute_sql_batch: () => [],
    cache_execute_sql: () => ({ rows: [{ source: 'device', toBackUp: 2 }] }),
  }
  calls = fakeShell(command => answers[command]!()).calls
  open('u1')
  stop = keepBackups()
})

afterEach(() => {
  stop()
  vi.useRealTimers()
  vi.restoreAllMocks()
})

test('a check comes after 30 seconds and then each hour, and costs one call while nothing is due', async () => {
  status.lastBackupAt = start
  await pass(30 * second - 1)
  expect(calls).toEqual([])
  await pass(1)
  expect(calls.map(({ command }) => command)).toEqual(['vault_backup_status'])
  await pass(60 * second)
  calls.length = 0
  await pass(3 * hour)
  expect(calls.map(({ command }) => command)).toEqual(Array(3).fill('vault_backup_status'))
})

test.each([
  ['23 hours ago', -23 * hour, '/backups', 0],
  ['24 hours ago', -24 * hour, '/backups', 1],
  ['tomorrow, by a wrong clock', day, '/backups', 1],
  ['long ago, but turned off', -99 * day, null, 0],
])('with a last backup of %s', async (_, offset, autoFolder, expected) => {
  status = { ...status, autoFolder, lastBackupAt: start + 30 * second + offset }
  await pass(30 * second)
  expect(runs()).toBe(expected)
})

test('a table that cannot be read makes no backup, and failures are told once a day', async () => {
  answers.cache_execute_sql_batch = () => Promise.reject('Cache operation failed.')
  await pass(3 * hour)
  expect(runs()).toBe(0)
  expect(toast.error).toHaveBeenCalledExactlyOnceWith(
    'Could not make the automatic backup',
    expect.objectContaining({ description: 'Cache operation failed.' }),
  )
  await pass(day)
  expect(toast.error).toHaveBeenCalledTimes(2)
})

test('what an automatic backup lacks is told once, and again when it lacks more', async () => {
  useHosts.setState({
    hosts: new Map([['h1', { id: 'h1', name: 'web1' } as Host]]),
    unreadable: [{ id: 'h2' } as Unreadable],
  })
  const notices = () => vi.mocked(toast.warning).mock.calls.map(([, options]) => options?.description)
  for (const unreadable of [[], ['h1'], ['h1'], ['h1', 'h2'], ['h2'], []]) {
    answers.vault_backup_auto_run = () => {
      status = { ...status, unreadable }
      return { written: true, unreadable }
    }
    await pass(hour)
  }
  expect(notices()).toEqual([
    "1 entry couldn't be read and isn't in this backup: “web1”.",
    "2 entries couldn't be read and aren't in this backup: “web1”. Look for “Can't be read” in Hosts.",
  ])
  expect(toast.error).not.toHaveBeenCalled()
})

test('a notice that names entries goes when the vault closes', async () => {
  vi.mocked(toast.warning).mockRestore()
  useHosts.setState({ hosts: new Map([['h1', { id: 'h1', name: 'web1' } as Host]]) })
  answers.vault_backup_auto_run = () => ({ written: true, unreadable: ['h1'] })
  await pass(hour)
  const texts = () => toast.getToasts().map(notice => 'description' in notice && notice.description)
  expect(texts()).toEqual(["1 entry couldn't be read and isn't in this backup: “web1”."])
  useAccount.setState({ account: null })
  expect(texts()).toEqual([])
})

test('a run that hangs gets no second one beside it and is told of, until the settings change', async () => {
  answers.vault_backup_auto_run = () => new Promise(() => {})
  await pass(3 * hour)
  expect(runs()).toBe(1)
  expect(toast.error).toHaveBeenCalledOnce()
  await turnOff('u1')
  await pass(30 * second)
  expect(runs()).toBe(2)
})

test('what comes back after another account was opened is dropped', async () => {
  const late = Promise.withResolvers()
  answers.vault_backup_status = () => late.promise
  await pass(45 * second)
  open('u2')
  late.resolve(status)
  await pass(second)
  expect([runs(), reminder()]).toEqual([0, null])
  expect(toast.error).not.toHaveBeenCalled()
})

test.each([
  ['no backup', { unread: true }, null, {}],
  ['a backup of 29 days ago', null, -29 * day, {}],
  ['a backup of 31 days ago', { unread: true }, -31 * day, {}],
  ['a backup in the future', { unread: true }, 400 * day, {}],
  ['a reminder dismissed 13 days ago', null, null, { backupReminder: -13 * day }],
  ['a reminder dismissed 14 days ago', { unread: true }, null, { backupReminder: -14 * day }],
  ['a reminder seen 13 days ago', { unread: false }, null, { backupReminderRead: -13 * day }],
  ['a reminder seen 14 days ago', { unread: true }, null, { backupReminderRead: -14 * day }],
])('the reminder after %s', async (_, expected, offset, marks) => {
  status = { ...status, autoFolder: null, lastBackupAt: offset && start + offset }
  for (const [key, offset] of Object.entries(marks))
    localStorage.setItem(`velith.${key}.u1`, `${start + offset}`)
  await pass(45 * second - 1)
  expect(reminder()).toBe(null)
  await pass(1)
  expect(reminder()).toEqual(
    expected && { userId: 'u1', onlyHere: 2, lastBackupAt: status.lastBackupAt, ...expected },
  )
})

test('the reminder remembers that it was seen or dismissed, and goes with a newer backup or its account', async () => {
  status.autoFolder = null
  const restart = async () => {
    useAccount.setState({ account: null })
    expect(reminder()).toBe(null)
    open('u1')
    await pass(45 * second)
  }
  await pass(45 * second)
  markReminderRead(reminder()!)
  await restart()
  expect(reminder()?.unread).toBe(false)
  dismissReminder(reminder()!)
  await restart()
  expect(reminder()).toBe(null)

  localStorage.clear()
  await restart()
  await readStatus('u1')
  expect(reminder()).not.toBe(null)
  status = { ...status, lastBackupAt: Date.now() }
  await readStatus('u1')
  expect(reminder()).toBe(null)
})
