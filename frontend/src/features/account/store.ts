import { create } from 'zustand'

import type { Server } from '../server/address'
import { forgetDeviceAttestation } from '../server/device-attestation'
import { setOwner, useServerStore, type User } from '../server/store'

/** An account of this device, as its menu and the start page show it. */
export interface Account {
  userId: string
  displayName: string
  hasPassword: boolean
  recoveryConfirmed: boolean
  /** It has a password, and a remembered session opens it all the same. */
  autoUnlocks: boolean
  /** Absent for a vault that lives on this device alone. */
  server?: Server & { email: string }
  /** This device holds no session for the account's server. Only `useAccounts` sets this. */
  isSignedOut?: boolean
}

export type ServerAccount = Account & Required<Pick<Account, 'server'>>

export const hasServer = (account: Account): account is ServerAccount => account.server !== undefined

export const userOf = ({ userId, server, displayName }: ServerAccount): User => ({
  id: userId,
  email: server.email,
  name: displayName,
})

/** The account that is open in this program. */
export const useAccount = create<{ account: Account | null }>(() => ({ account: null }))

/** From now on requests are for this account, or refused when it has no server. */
export function primeActiveUser(account: Account | null) {
  if (account && account.userId !== useServerStore.getState().userId) forgetDeviceAttestation(account.userId)
  setOwner(account?.userId ?? null, account?.server ? 'server' : 'local')
}

useAccount.subscribe(({ account }) => primeActiveUser(account))

/** What the screens of the sign-in to a server account hand on to each other. Nothing in it is secret. */
export const useSigningIn = create(() => ({
  user: undefined as User | undefined,
  /** The id of the sign-in whose export key the back end keeps for the next steps. */
  flowId: undefined as string | undefined,
  /** Somebody has asked for the sign-in page, so it shows also on a device without accounts. */
  wantsSignIn: false,
}))

/** Changes the open account, if it still is this one. */
export const changeAccount = (userId: string, part: Partial<Account>) =>
  useAccount.setState(({ account }) =>
    account?.userId === userId ? { account: { ...account, ...part } } : {},
  )

export const unnamed = 'Local account'

export const accountName = (account: Account) =>
  account.displayName ||
  (account.server ? account.server.email || `Account ${account.userId.slice(0, 8)}` : unnamed)

export const openUserId = () => useAccount.getState().account?.userId

/** The open account's id. Fails when no vault is open. */
export function currentUserId(): string {
  const { account } = useAccount.getState()
  if (!account) throw new Error('No vault is open')
  return account.userId
}
