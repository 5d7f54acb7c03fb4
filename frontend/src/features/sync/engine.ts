// Keeps the open account's records like those on its server. Only the main window runs it.
import { listenWindowEvent } from '@/bridge'
import { toast } from '@/ui/notices'

import { readMetadata } from '../account/metadata'
import { withRecordsAlone } from '../records/lock'
import { ensureDeviceAttested } from '../server/device-attestation'
import { openSettingsAt } from '../settings/dialog-store'
import { changeSetting, useSettingsStore } from '../settings/settings-store'
import { websocketManager } from './live'
import { apply, pull } from './pull'
import { Rounds } from './rounds'
import { noteRows } from './rows'
import { SyncRun } from './run'
import { syncedKeys } from './settings-sync'
import { recount, unknownStatus, useSyncStatus, type SyncStatus } from './status'

let engine: { run: SyncRun; rounds: Rounds } | undefined

const lastSyncOf = async (userId: string) => Number(await readMetadata(`last_full_sync:${userId}`)) || null

/** A device that never had a snapshot has nothing to show: it fetches one before the records are loaded. */
export async function initializeSync(userId: string): Promise<void> {
  if (await lastSyncOf(userId)) return
  const run = new SyncRun(userId)
  const snapshot = await pull(run)
  await withRecordsAlone(async () => {
    await noteRows(run)
    await apply(run, snapshot!)
  })
}

/** Once the records are loaded from the cache: starts the rounds and the live connection. */
export async function startSync(run: SyncRun): Promise<void> {
  stopSync()
  const { userId } = run
  const rounds = new Rounds(run, websocketManager.hurry)
  engine = { run, rounds }
  const wish = () => void rounds.wish()
  const listening = listenWindowEvent('sync://queue-recount-request', () => void syncNow())
  run.atEnd(() => listening.then(release => release()))

  const [lastSyncedAt] = await Promise.all([lastSyncOf(userId), recount(run), listening])
  if (!run.isCurrent) return
  useSyncStatus.setState({ lastSyncedAt })
  addEventListener('online', wish)
  run.atEnd(
    () => removeEventListener('online', wish),
    ...['ready', 'changed'].map(type => websocketManager.onEvent(type, ({ cursor }) => rounds.hear(cursor))),
    useSettingsStore.subscribe((now, before) => {
      if (now.settingsSync && [...syncedKeys, 'settingsSync' as const].some(key => now[key] !== before[key]))
        wish()
    }),
    useSyncStatus.subscribe((now, before) => now.kept > before.kept && tellOfKeptCopy()),
    useSyncStatus.subscribe(offerSettingsSync),
  )
  void ensureDeviceAttested(userId)
  websocketManager.connect(userId, wish)
  wish()
}

export function stopSync() {
  if (!engine) return
  engine.run.stop()
  engine = undefined
  websocketManager.disconnect()
  useSyncStatus.setState(unknownStatus)
  for (const id of Object.values(notices)) toast.dismiss(id)
}

/** Syncs at once. Ends when no round is left to run. */
export async function syncNow(): Promise<void> {
  if (engine) await Promise.all([recount(engine.run), engine.rounds.wish()])
}

/** The run of the account that is being synced, for its screens. */
export function currentRun(): SyncRun {
  if (!engine) throw new Error('This account is not being synced')
  return engine.run
}

const notices = { keptCopy: 'kept-copy', settings: 'settings-sync' }

function tellOfKeptCopy() {
  toast.warning('A change was kept aside', {
    id: notices.keptCopy,
    duration: 15_000,
    action: { label: 'Show', onClick: () => void openSettingsAt('sync') },
  })
}

/** Only where the entries sync: beside a notice that they don't, "Turn on" would look like the answer to that. */
function offerSettingsSync({ mode }: SyncStatus) {
  if (mode !== 'synced' || useSettingsStore.getState().settingsSync !== null) return
  void changeSetting('settingsSync', false)
  toast('Use the same settings on all your devices?', {
    id: notices.settings,
    duration: 15_000,
    action: { label: 'Turn on', onClick: () => void changeSetting('settingsSync', true) },
  })
}
