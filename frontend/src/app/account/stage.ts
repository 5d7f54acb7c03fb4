// How far the opening of the vault has come, for those who open and close it.
import { create } from 'zustand'

import type { Account } from '@/features/account/store'

export type Stage =
  | { name: 'checking' }
  | { name: 'password'; account: Account }
  | { name: 'open' }
  | { name: 'failed'; error: string }
  /** The person has to go to another screen first, such as the sign-in or the recovery of the vault. */
  | { name: 'redirect'; to: string; state?: object }

export const useGuard = create<{ stage: Stage }>(() => ({ stage: { name: 'checking' } }))

/** Goes up whenever the vault begins to open or close: what an earlier attempt finds out then no longer counts. */
let run = 0

export function begin() {
  const own = ++run
  const isCurrent = () => own === run
  return { isCurrent, end: (stage: Stage) => isCurrent() && useGuard.setState({ stage }) }
}
