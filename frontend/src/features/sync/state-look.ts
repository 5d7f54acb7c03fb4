import { CloudAlert, CloudCheck, CloudOff, HardDrive, RefreshCw } from 'lucide-react'

import { isAboutCache } from '@/bridge/failure-texts'

import { counted } from '@/ui/words'

import type { SyncStatus } from './status'

/** What the sync's sign shows: the first of these states that holds. */
export function stateOf({ kept, unreadable, failure, isSyncing, mode, pending }: SyncStatus) {
  const waiting = pending > 0 ? `${counted(pending, 'change waits', 'changes wait')} for the server.` : ''
  if (kept > 0)
    return {
      name: 'Sync needs attention',
      icon: CloudAlert,
      detail: `${counted(kept, 'copy was', 'copies were')} kept aside.`,
    }
  // The cache could not be used, as on a full disk. The server has no part in it.
  if (isAboutCache(failure))
    return { name: 'Sync needs attention', icon: CloudAlert, detail: "This device can't store what changes." }
  if (failure)
    return { name: 'Offline', icon: CloudOff, detail: waiting || 'velith keeps trying to reach the server.' }
  if (unreadable > 0)
    return {
      name: 'Sync needs attention',
      icon: CloudAlert,
      detail: `${counted(unreadable, 'entry', 'entries')} on the server can't be read.`,
    }
  if (isSyncing || pending > 0) return { name: 'Syncing', icon: RefreshCw, detail: waiting }
  if (mode === 'device')
    return { name: 'Only on this device', icon: HardDrive, detail: 'New entries stay here.' }
  return { name: 'Synced', icon: CloudCheck, detail: '' }
}
