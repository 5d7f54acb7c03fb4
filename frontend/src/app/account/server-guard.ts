// How the guard opens an account of a server. If the server doesn't answer in time, the account's offline copy on this
// device says whether the vault may open.
import { callCommand, errorText } from '@/bridge'

import { reach } from '@/features/account/loading-store'
import { forgetOfflineCopy, renewLockedOfflineCopy } from '@/features/account/offline-copy'
import { useSigningIn, userOf, type ServerAccount } from '@/features/account/store'
import { openUser, wasLocked } from '@/features/account/vaults'
import { currentServer } from '@/features/server/address'
import { isApiReachable, ServerError, UnreachableError, type RequestOptions } from '@/features/server/request'
import {
  checkSetup,
  checkTermsStatus,
  getSession,
  needsRecovery,
  type Session,
} from '@/features/server/session'
import type { SessionEnd } from '@/features/server/store'

export type Outcome =
  | { name: 'unlocked'; isReachable: boolean }
  | { name: 'password' }
  | { name: 'session ended'; end: SessionEnd }
  | { name: 'redirect'; to: string; state?: { email: string; error: string } }

const toSignIn = { name: 'redirect', to: '/auth/sign-in' } as const
const toRecovery: Outcome = { name: 'redirect', to: '/recovery/decrypt-vault' }

/** Puts the questions of one run of the guard to the server. Once one has timed out, no more are sent. */
class Questions {
  isReachable = true

  /** Undefined when no more questions are sent. */
  async ask<T>(question: (options: RequestOptions) => Promise<T>): Promise<T | undefined> {
    if (!this.isReachable) return undefined
    return question({ timeout: 5000 }).catch(failure => {
      if (failure instanceof UnreachableError && failure.timedOut) this.isReachable = false
      throw failure
    })
  }
}

/** Gives nothing once `isCurrent` says that nobody waits for it any more. */
export async function guardServerAccount(
  account: ServerAccount,
  isCurrent: () => boolean,
): Promise<Outcome | undefined> {
  const { userId } = account
  if (account.server.url !== currentServer()?.url) return toSignIn
  const isUnlocked = (await openUser()) === userId
  const server = new Questions()

  let failure: unknown
  const session = await server
    .ask(options => getSession(userId, options))
    .catch(reason => {
      failure = reason
      if (failure instanceof ServerError)
        console.warn(
          '[Protected Layout] getSession() answered with an error; starting from the offline session',
          { status: failure.status },
        )
      else console.warn('[Protected Layout] getSession() failed:', errorText(failure))
      return undefined
    })
  if (!isCurrent()) return
  // What is open waits for a good moment to close (`dropEndedSession`).
  if (session === 'lost' && isUnlocked) return { name: 'unlocked', isReachable: false }
  if (typeof session === 'string') return { name: 'session ended', end: session }
  useSigningIn.setState({ user: session?.user ?? userOf(account) })
  if (!session && !isUnlocked && !(await restoreOfflineSession(userId, failure instanceof ServerError)))
    return { ...toSignIn, state: { email: account.server.email, error: errorText(failure) } }
  const terms =
    session && account.server.mode === 'cloud'
      ? server.ask(options => checkTermsStatus(userId, options)).catch(() => {})
      : undefined

  reach('startServerCheck')
  server.isReachable &&= await isApiReachable()
  reach('startVaultCheck')
  if (await checkNeedsRecovery(userId, server)) return toRecovery
  if ((await terms)?.required) return { name: 'redirect', to: '/auth/terms' }
  if (!isCurrent()) return
  if (isUnlocked) return { name: 'unlocked', isReachable: server.isReachable }
  return openVault(userId, session, server)
}

async function openVault(userId: string, session: Session | undefined, server: Questions): Promise<Outcome> {
  reach('startVaultDecrypt')
  const opens = await tryAutoLogin(userId, session, server)
  reach('startSetupCheck')
  const [mustRecover, status] = await Promise.all([
    opens && checkNeedsRecovery(userId, server),
    server
      .ask(options => checkSetup(userId, options))
      .catch(failure => (failure?.status === 401 ? askForEnd(userId, server) : undefined)),
  ])
  if (mustRecover) return toRecovery
  if (typeof status === 'string') return { name: 'session ended', end: status }
  if (status?.needsSetup) {
    // The server has lost this vault's key, but the device still has it, so the vault opens as if offline. Setting up a
    // new key would make everything here unreadable.
    if (opens) return { name: 'unlocked', isReachable: false }
    return { name: 'redirect', to: '/encryption-setup?firstTime=true' }
  }
  if (!opens)
    return (await callCommand('keychain_has_token', { userId }))
      ? { name: 'password' }
      : { name: 'session ended', end: 'lost' }
  if (status?.needsRecoveryKeyConfirmation) return { name: 'redirect', to: '/recovery/generate?firstTime=' }
  return { name: 'unlocked', isReachable: server.isReachable }
}

/** The session may have ended since the guard asked for it. */
async function askForEnd(userId: string, server: Questions): Promise<SessionEnd | undefined> {
  const session = await server.ask(options => getSession(userId, options)).catch(() => {})
  return typeof session === 'string' ? session : undefined
}

/** Whether the device has what opens the account without its server. */
async function restoreOfflineSession(userId: string, keepsExpired: boolean): Promise<boolean> {
  reach('startOfflineRestore')
  try {
    const { localAccounts } = await callCommand('cache_get_local_startup_state')
    const copy = localAccounts.find(account => account.userId === userId)
    if (!copy?.remembered || !copy.hasOfflineSession) return false
    if ((copy.offlineExpiresAt ?? 0) > Date.now()) return true
    if (!keepsExpired) await forgetOfflineCopy(userId)
  } catch (failure) {
    console.warn('[OfflineSession] Could not read the offline copy:', failure)
  }
  return false
}

async function checkNeedsRecovery(userId: string, server: Questions): Promise<boolean> {
  const attempts = 3
  for (let attempt = 1; ; ++attempt) {
    try {
      return (await server.ask(options => needsRecovery(userId, options))) ?? false
    } catch (failure) {
      const count = `(try ${attempt} of ${attempts})`
      if (!(failure instanceof ServerError))
        console.warn(`[Recovery] needs-recovery failed ${count}:`, errorText(failure))
      else if (failure.status >= 500)
        console.warn(`[Recovery] needs-recovery answered ${failure.status} ${count}`)
      else {
        console.warn(`[Recovery] needs-recovery answered ${failure.status}; recovery status unknown`)
        return false
      }
    }
    if (attempt === attempts || !server.isReachable) return false
    await new Promise(resolve => setTimeout(resolve, 400))
  }
}

/** Tries to open the vault without the password. After any failure the person is asked for it. */
async function tryAutoLogin(
  userId: string,
  session: Session | undefined,
  server: Questions,
): Promise<boolean> {
  if (wasLocked(userId)) return false
  const restore = () => callCommand('cache_try_restore_local_session_for_user', { userId })
  try {
    const { success, reason } = await restore()
    if (reason !== 'offline_permit_expired' || !session) return success
    await server.ask(options => renewLockedOfflineCopy(session, options))
    return (await restore()).success
  } catch (failure) {
    console.error('[Protected Layout] Auto-unlock failed:', failure)
    return false
  }
}
