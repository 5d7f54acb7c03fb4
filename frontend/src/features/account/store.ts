import { create } from 'zustand'

/** A vault of this device, as its menu and the start page show it. */
export interface Account {
  userId: string
  displayName: string
  hasPassword: boolean
  recoveryConfirmed: boolean
}

/** The one that is open in this program. */
export const useAccount = create<{ account: Account | null }>(() => ({ account: null }))

/** Only while it is still the open one. */
export const changeAccount = (userId: string, part: Partial<Account>) =>
  useAccount.setState(({ account }) =>
    account?.userId === userId ? { account: { ...account, ...part } } : {},
  )

export const unnamed = 'Local account'

export const accountName = (account: Account) => account.displayName || unnamed

/** For work that only an open vault can want. */
export function currentUserId(): string {
  const { account } = useAccount.getState()
  if (!account) throw new Error('No vault is open')
  return account.userId
}
