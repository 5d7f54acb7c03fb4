// What goes on in the background while an account is open.
import { errorText } from '@/bridge'
import { toast } from '@/ui/notices'

import { changeAccount, hasServer, type Account, type ServerAccount } from '@/features/account/store'
import { recordAccount } from '@/features/account/vaults'
import { checkSetup, getSession } from '@/features/server/session'
import { reportSessionEnded, watchAccount } from '@/features/server/store'

/** Loaded with the first account that has a server. */
let serverWork: typeof import('./server-work') | undefined

export const loadServerWork = async () => (serverWork = await import('./server-work'))
export const stopServerWork = () => serverWork?.stop()

/** Starts what goes on while the account is open. The returned function ends it. */
export function startAccountWork(account: Account): () => void {
  if (!hasServer(account)) return () => {}
  const refresh = () =>
    refreshFromServer(account).catch(failure =>
      console.warn('[OfflineSession] Could not renew the offline copy:', errorText(failure)),
    )
  void refresh()
  addEventListener('online', refresh)
  return () => {
    removeEventListener('online', refresh)
    // These notices stay until they are dismissed, and would seem to be about the next account.
    for (const notice of ['entries-stayed', 'recovery-proof-key', 'newer-recovery-key']) toast.dismiss(notice)
  }
}

async function refreshFromServer({ userId, displayName, server }: ServerAccount) {
  const check = watchAccount('renewing the offline copy')
  const [{ renewOfflineCopy }, { checkRecoveryProofKey }] = await Promise.all([
    import('@/features/account/offline-copy'),
    import('@/features/account/server-keys'),
  ])
  const session = await getSession(userId).finally(check)
  if (typeof session === 'string') return reportSessionEnded(session)
  const { email, name } = session.user
  if (email !== server.email || (name || '') !== displayName)
    await recordAccount(session.user).then(
      () => changeAccount(userId, { displayName: name || '', server: { ...server, email } }),
      failure => console.error('[AppBootstrap] Could not record account:', failure),
    )
  check()
  await renewOfflineCopy(session).finally(check)
  changeAccount(userId, { recoveryConfirmed: !(await checkSetup(userId)).needsRecoveryKeyConfirmation })
  await checkRecoveryProofKey(userId).catch(failure =>
    console.warn('[Protected Layout] Recovery proof key check:', failure),
  )
}
