// Tells whoever has entries on this device alone, and no recent backup, what they stand to lose.
import { create } from 'zustand'

import { readMark, writeMark } from '@/ui/stored-marks'

import { countEntries, keepsAllOnDevice } from './counts'
import { ageOf, day, isOpen, readStatus, useBackupStatus } from './status'

export interface Reminder {
  userId: string
  onlyHere: number
  lastBackupAt: number | null
  unread: boolean
}

export const useReminder = create<{ reminder: Reminder | null }>(() => ({ reminder: null }))

export const useHasUnreadReminder = () => useReminder(({ reminder }) => reminder?.unread === true)

export const clearReminder = () => useReminder.setState({ reminder: null })

const quietTime = 14 * day

/** Counts the entries anew, and shows the reminder if it is due. It never fails. */
export const considerReminder = (userId: string): Promise<void> =>
  consider(userId).catch(failure => console.warn('[Backup] No reminder:', failure))

async function consider(userId: string) {
  if (ageOf(readMark(`backupReminder.${userId}`)) < quietTime) return
  const counts = await countEntries(userId)
  const onlyHere = (await keepsAllOnDevice(userId)) ? counts.all : counts.device
  if (onlyHere === 0) return clearReminder()
  const { lastBackupAt } = await readStatus(userId)
  if (ageOf(lastBackupAt) <= 30 * day || !isOpen(userId)) return
  const unread = ageOf(readMark(`backupReminderRead.${userId}`)) >= quietTime
  useReminder.setState({ reminder: { userId, onlyHere, lastBackupAt, unread } })
}

export function markReminderRead(reminder: Reminder) {
  writeMark(`backupReminderRead.${reminder.userId}`, Date.now())
  useReminder.setState({ reminder: { ...reminder, unread: false } })
}

export function dismissReminder({ userId }: Reminder) {
  writeMark(`backupReminder.${userId}`, Date.now())
  clearReminder()
}

// The reminder ends when there is a newer backup than the one it was about.
useBackupStatus.subscribe(({ status }) => {
  const { reminder } = useReminder.getState()
  if (!reminder || status?.lastBackupAt === reminder.lastBackupAt) return
  if (ageOf(status?.lastBackupAt) < ageOf(reminder.lastBackupAt)) clearReminder()
})
