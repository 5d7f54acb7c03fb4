import { create } from 'zustand'

import { AccountChangedError } from '@/bridge'

export type AccountKind = 'local' | 'server'

/** A person as a server knows them. */
export interface User {
  id: string
  email: string
  name?: string | null
}

/** Why a session is over: a new password or a sign-out has revoked it, or the server knows of none and may have lost it. */
export type SessionEnd = 'revoked' | 'lost'

export const useServerStore = create(() => ({
  /** The account that is open, or that waits for its password. Requests are made for it. */
  userId: null as string | null,
  accountKind: 'local' as AccountKind,
  /** Counts the changes of `userId`. */
  epoch: 0,
  /** The server serves nothing before its terms are accepted. */
  termsRequired: false,
  /** Set once the session of the open account is over. */
  sessionEnd: undefined as SessionEnd | undefined,
}))

export function setOwner(userId: string | null, accountKind: AccountKind = 'local') {
  const { epoch, ...now } = useServerStore.getState()
  if (now.userId !== userId || now.accountKind !== accountKind)
    useServerStore.setState({ userId, accountKind, epoch: epoch + 1, sessionEnd: undefined })
}

export const isLocalLoaded = ({ userId, accountKind } = useServerStore.getState()) =>
  userId !== null && accountKind === 'local'

/** Gives a function to call after each `await`: it throws once the account has been closed or changed. */
export function watchAccount(operation: string): () => void {
  const { epoch } = useServerStore.getState()
  return () => {
    if (useServerStore.getState().epoch !== epoch) throw new AccountChangedError(operation)
  }
}

/**
 * To be called when `getSession` says that the session has ended. The window then closes the account and shows the
 * sign-in page. Once the session is revoked, it stays so: when the device has deleted its token, the server knows of no
 * session.
 */
export const reportSessionEnded = (end: SessionEnd) =>
  useServerStore.setState(({ sessionEnd }) => ({ sessionEnd: sessionEnd === 'revoked' ? sessionEnd : end }))
