import { IconButton } from '@/ui/button'
import { classes } from '@/ui/classes'
import { timeAgo } from '@/ui/time'

import { openSettingsAt } from '../settings/dialog-store'
import { stateOf } from './state-look'
import { useSyncStatus } from './status'

/** In the title bar of an account with a server. */
export default function SyncIndicator() {
  const status = useSyncStatus()
  const { name, icon, detail } = stateOf(status)
  const { lastSyncedAt, pending } = status
  return (
    <div className="relative flex">
      <IconButton
        label={name}
        detail={<Detail text={detail} lastSyncedAt={lastSyncedAt} />}
        icon={icon}
        className={classes(
          name === 'Syncing' && 'motion-safe:*:animate-spin',
          status.kept > 0 && 'text-warning-mark',
        )}
        onClick={() => openSettingsAt('sync')}
      />
      {pending > 0 && (
        <span className="pointer-events-none absolute -top-0.5 -right-1 min-w-4 rounded-full bg-primary px-1 text-center text-xs leading-4 text-primary-foreground tabular-nums">
          {pending > 99 ? '99+' : pending}
        </span>
      )}
    </div>
  )
}

/** A component of its own, so that the time is that of the tooltip's opening. */
const Detail = ({ text, lastSyncedAt }: { text: string; lastSyncedAt: number | null }) =>
  [text, lastSyncedAt && `Last synced ${timeAgo(lastSyncedAt)}.`].filter(Boolean).join(' ')
