import { callCommand } from '@/bridge'

import { accountSecret } from '../account/account-secret'
import { requireAccount } from '../records/records'
import { reworded } from './failures'
import { gather } from './gather'
import { clearFailure, reportAndKeep } from './last-failure'
import { tellSaved } from './missing'
import type { Passwords } from './password-fields'
import { startChecks } from './schedule'
import { noteStatus, refreshStatus } from './status'

export async function runAutoBackup(userId: string) {
  const input = { expectedUserId: userId, ...(await gather(userId, 'all')) }
  const result = await callCommand('vault_backup_auto_run', { input }).catch(reworded)
  requireAccount(userId, 'the automatic backup')
  clearFailure()
  refreshStatus(userId)
  return result
}

export async function turnOn(userId: string, folder: string, { password, accountPassword }: Passwords) {
  const input = { expectedUserId: userId, account: await accountSecret(accountPassword), password, folder }
  const status = await callCommand('vault_backup_auto_enable', { input }).catch(reworded)
  requireAccount(userId, 'turning on the automatic backup')
  noteStatus(userId, status)
  startChecks(userId)
}

export const makeFirstBackup = (userId: string, shownFolder: string) =>
  runAutoBackup(userId).then(({ fileName, unreadable }) => {
    const saved = fileName ? `First backup saved as “${fileName}”.` : `Backups go to ${shownFolder}.`
    tellSaved('Automatic backup is on', saved, unreadable)
  }, reportAndKeep('Automatic backup is on, the first one failed'))

export async function turnOff(userId: string) {
  const status = await callCommand('vault_backup_auto_disable', { expectedUserId: userId })
  requireAccount(userId, 'turning off the automatic backup')
  noteStatus(userId, status)
  startChecks(userId)
}
