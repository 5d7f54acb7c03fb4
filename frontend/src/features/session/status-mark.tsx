import { useShallow } from 'zustand/react/shallow'

import { vaultWasLocked } from '@/bridge/failure-texts'

import { classes } from '@/ui/classes'

import { paneTabIds } from './pane-tree'
import { useSessionStore } from './store'
import type { Tab } from './types'

export const statusWords = {
  connecting: 'connecting',
  connected: 'connected',
  disconnected: 'ended',
  error: 'failed',
}

/** Each status has a shape of its own, for people who can't tell the colours apart. */
const looks = {
  connecting:
    'rounded-full border border-warning-mark! bg-linear-to-r from-warning-mark from-50% to-transparent to-50%',
  connected: 'rounded-full bg-success-mark',
  disconnected: 'rounded-full border border-current!',
  error: 'scale-90 rotate-45 bg-destructive-mark',
}

/** Tabs that come back when the vault is unlocked have failed only if they name another reason. */
export const statusOf = ({ status, metadata: { errorMessage } }: Tab): Tab['status'] =>
  status === 'error' && (errorMessage === null || errorMessage === vaultWasLocked) ? 'disconnected' : status

export const hasConnection = ({ type }: Tab) => type === 'ssh' || type === 'sftp'

/** What needs somebody most comes first. */
const byNeed = ['error', 'disconnected', 'connecting', 'connected'] as const

/**
 * What the strip tells of a tab with its panes: the status that needs somebody most, whichever pane has the keyboard,
 * and in words how many panes aren't connected. Undefined when no pane has a connection.
 */
export function useTabStatus(tab: Tab): { status: Tab['status']; words: string } | undefined {
  const statuses = useSessionStore(
    useShallow(store =>
      paneTabIds(tab)
        .flatMap(id => store.getTab(id) ?? [])
        .filter(hasConnection)
        .map(statusOf),
    ),
  )
  const [status, ...others] = byNeed.filter(status => statuses.includes(status))
  if (!status) return undefined
  if (others.length === 0) return { status, words: statusWords[status] }
  const counts = [status, ...others]
    .filter(status => status !== 'connected')
    .map(status => `${statuses.filter(other => other === status).length} ${statusWords[status]}`)
  return { status, words: counts.join(', ') }
}

export const StatusMark = ({ status }: Pick<Tab, 'status'>) => (
  <span aria-hidden className={classes('size-2 shrink-0', looks[status])} />
)
