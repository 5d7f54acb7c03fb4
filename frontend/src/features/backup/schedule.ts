// The timers behind the daily backup and the reminder. What makes a backup is loaded only when one is due.
import { errorText, isMainWindow } from '@/bridge'
import { toast } from '@/ui/notices'
import { readMark, writeMark } from '@/ui/stored-marks'

import { openUserId, useAccount } from '../account/store'
import { openSettingsAt } from '../settings/dialog-store'
import { clearFailure, keepFailure } from './last-failure'
import { missingNotices, missingText } from './missing'
import { clearReminder, considerReminder } from './reminder'
import { ageOf, day, readStatus, useBackupStatus } from './status'

const firstCheck = 30_000
const betweenChecks = 60 * 60 * 1000
const beforeReminder = 45_000

/** Runs the timers for whichever account is open. Gives the function that ends them. */
export function keepBackups(): () => void {
  if (!isMainWindow()) return () => {}
  let leave = enter(openUserId())
  const unsubscribe = useAccount.subscribe(({ account }, before) => {
    if (account?.userId === before.account?.userId) return
    leave()
    leave = enter(account?.userId)
  })
  return () => {
    unsubscribe()
    leave()
  }
}

function enter(userId: string | undefined): () => void {
  if (!userId) return () => {}
  startChecks(userId)
  const reminding = setTimeout(() => considerReminder(userId), beforeReminder)
  return () => {
    checks?.abort()
    clearTimeout(reminding)
    clearReminder()
    clearFailure()
    for (const notice of Object.values(missingNotices)) toast.dismiss(notice)
    useBackupStatus.setState({}, true)
  }
}

let checks: AbortController | undefined

/**
 * Starts to check regularly whether a backup is due. Checks that run already begin anew, so that one that still waits
 * for the earlier backup folder doesn't hold up the next ones.
 */
export function startChecks(userId: string) {
  checks?.abort()
  clearFailure()
  const { signal } = (checks = new AbortController())
  let isRunning = false

  const check = async () => {
    timer = setTimeout(check, betweenChecks)
    // A drive that has gone doesn't fail, it just never answers.
    if (isRunning) return tellFailure(userId, 'The backup folder has not answered for an hour or more.')
    isRunning = true
    try {
      const { autoFolder, lastBackupAt, unreadable: knownToLack } = await readStatus(userId)
      if (autoFolder === null || ageOf(lastBackupAt) < day) return
      const { runAutoBackup } = await import('./automatic')
      if (signal.aborted) return
      const { unreadable } = await runAutoBackup(userId)
      // The settings go on saying so. A notice each day would only be clicked away.
      if (unreadable.some(id => !knownToLack.includes(id))) tellMissing(unreadable)
    } catch (failure) {
      if (!signal.aborted) tellFailure(userId, failure)
    } finally {
      isRunning = false
    }
  }
  let timer = setTimeout(check, firstCheck)
  signal.onabort = () => clearTimeout(timer)
}

const toSettings = { label: 'Settings', onClick: () => void openSettingsAt('backup') }

const tellMissing = (unreadable: string[]) =>
  toast.warning('The automatic backup is incomplete', {
    id: missingNotices.automatic,
    description: missingText(unreadable),
    action: toSettings,
    duration: Infinity,
  })

function tellFailure(userId: string, failure: unknown) {
  console.error('[AutoBackup] the automatic backup failed', failure)
  const title = 'Could not make the automatic backup'
  keepFailure(title, failure)
  const key = `autoBackupFailed.${userId}.${new Date().toISOString().slice(0, 10)}`
  if (readMark(key)) return
  writeMark(key, 1)
  toast.error(title, {
    description: errorText(failure),
    action: toSettings,
    duration: 12_000,
  })
}
