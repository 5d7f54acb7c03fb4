import { classes } from '@/ui/classes'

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

/** The reason why a tab isn't connected that came back with its vault, though nothing has failed. */
export const vaultWasLocked = 'The vault was locked meanwhile.'

export const statusOf = ({ status, metadata }: Tab): Tab['status'] =>
  metadata.errorMessage === vaultWasLocked && status === 'error' ? 'disconnected' : status

export const hasConnection = ({ type }: Tab) => type === 'ssh' || type === 'sftp'

export const StatusMark = ({ status }: Pick<Tab, 'status'>) => (
  <span aria-hidden className={classes('size-2 shrink-0', looks[status])} />
)
