// The ways from one account to another, or to none.
import type { NavigateFunction } from 'react-router'

import { callCommand } from '@/bridge'

import { useAccount, useSigningIn, type Account } from '@/features/account/store'
import { asAccountChange, openUser } from '@/features/account/vaults'
import { chooseServer, getDataUrl } from '@/features/server/address'
import { checkAnew, liftGate } from '@/features/server/compatibility'

import { closeVault } from './closing'
import { addingAccount } from './guard'

export const signInPath = '/auth/sign-in'

/** Closes whichever account is open. It stays signed in. */
export async function suspendActiveAccount(): Promise<void> {
  if (useAccount.getState().account || (await openUser())) await closeVault()
}

/** Shows the switching page in place of the pages of the open vault. When these come back, the guard runs anew. */
export const showSwitching = (navigate: NavigateFunction, switchingToSignIn = false) =>
  navigate('/switching', { replace: true, flushSync: true, state: { switchingToSignIn } })

/** Shows the switching page while `work` runs, then goes to `to`, or to the sign-in page after a failure. */
function leave(navigate: NavigateFunction, to: string, work: () => Promise<object | void>) {
  return asAccountChange(async () => {
    await showSwitching(navigate, to === signInPath)
    let state
    try {
      await suspendActiveAccount()
      state = await work()
    } catch (failure) {
      to = signInPath
      throw failure
    } finally {
      await navigate(to, { replace: true, state })
    }
  })
}

/** Makes the account the active one. The guard then opens it, or asks for its password. */
export const switchAccount = (navigate: NavigateFunction, { userId, server }: Account) =>
  leave(navigate, '/', async () => {
    if (server) {
      const isAnother = server.url !== getDataUrl()
      await chooseServer(server)
      if (isAnother) void checkAnew()
    } else liftGate() // else the page about a server of the wrong version would cover the vault
    await callCommand('cache_set_active_user_pending', { userId })
  })

export const addAccount = (navigate: NavigateFunction, previousUserId: string) =>
  leave(navigate, signInPath, async () => {
    sessionStorage.setItem(addingAccount, previousUserId)
    return { addAccount: { previousUserId } }
  })

/** The account's rows and its unsent changes stay on the device, sealed, for its next sign-in. */
export const signOutAndCleanup = (navigate: NavigateFunction, userId: string) =>
  leave(navigate, signInPath, async () => {
    const [{ endSession }, { forgetOfflineCopy }] = await Promise.all([
      import('@/features/account/sign-in'),
      import('@/features/account/offline-copy'),
    ])
    useSigningIn.setState({ user: undefined, flowId: undefined })
    await callCommand('pending_export_key_clear_all')
    await forgetOfflineCopy(userId).finally(() => endSession(userId))
    await callCommand('cache_clear_active_user')
  })
