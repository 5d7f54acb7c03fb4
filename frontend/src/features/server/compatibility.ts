// Whether this version and the server speak the same protocol. A server that can't be asked blocks nothing.
import { create } from 'zustand'

import { callCommand } from '@/bridge'

import { getDataUrl } from './address'
import { request } from './request'

export const apiContractVersion = 101
const oldestServerContract = 67

export type Verdict = 'server-too-old' | 'client-too-old'

type Outcome = { status: 'ok' } | { status: 'incompatible'; verdict: Verdict; serverContractVersion?: number }

export async function checkServerCompatibility(): Promise<Outcome> {
  const answer = await request('/api/version', { userId: null }).catch(() => {})
  if (!answer || (!answer.ok && answer.status !== 404)) return { status: 'ok' }
  const { apiContractVersion: theirs, minSupportedClientContractVersion: needed } = answer.body ?? {}
  if (!answer.ok || typeof theirs !== 'number' || typeof needed !== 'number')
    return { status: 'incompatible', verdict: 'server-too-old' }
  if (theirs < Math.max(apiContractVersion, oldestServerContract))
    return { status: 'incompatible', verdict: 'server-too-old', serverContractVersion: theirs }
  if (apiContractVersion < needed)
    return { status: 'incompatible', verdict: 'client-too-old', serverContractVersion: theirs }
  return { status: 'ok' }
}

interface Compatibility {
  status: 'unknown' | 'checking' | Outcome['status']
  verdict?: Verdict
  serverContractVersion?: number
  check: () => Promise<void>
  /** Gives the function that stops it. */
  startPolling: (interval?: number) => () => void
}

export const useServerCompatibilityStore = create<Compatibility>((set, get) => ({
  status: 'unknown',
  async check() {
    if (get().status === 'unknown') set({ status: 'checking' })
    const asked = getDataUrl()
    const outcome = await checkServerCompatibility()
    // A slow answer says nothing about a server that was chosen meanwhile.
    if (asked === getDataUrl()) set({ verdict: undefined, serverContractVersion: undefined, ...outcome })
  },
  startPolling(interval = 5000) {
    const timer = setInterval(get().check, interval)
    return () => clearInterval(timer)
  },
}))

export const liftGate = () => useServerCompatibilityStore.setState({ status: 'unknown', verdict: undefined })

/** Forgets what was found out about the last server, and checks the one that is chosen now. */
export function checkAnew(): Promise<void> {
  liftGate()
  return useServerCompatibilityStore.getState().check()
}

export async function startupUsesServer(): Promise<boolean> {
  const vaults = await callCommand('local_vault_list').catch(() => [])
  if (vaults.length === 0) return true
  const state = await callCommand('cache_get_local_startup_state').catch(() => undefined)
  const active = state?.tampered ? null : state?.activeUserId
  if (active) return !vaults.some(({ userId }) => userId === active)
  const accounts = await callCommand('accounts_list').catch(() => [])
  return accounts.some(({ serverMode }) => serverMode !== 'local')
}
