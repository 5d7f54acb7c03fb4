import { create } from 'zustand'

import type { SignedList } from '@/bridge/commands.gen'

export type SharedType = 'host' | 'ssh-key' | 'identity'

/** An entry of the account's own that it shares, with the signed list of the recipients. */
export interface Sent {
  entryId: string
  entityType: SharedType
  shareList: SignedList
  rotationDue: boolean
  shares: { id: string; email: string; status: 'invited' | 'accepted' | 'active' }[]
}

export interface Sharing {
  entryId: string
  entityType: SharedType
}

interface Offer {
  id: string
  owner: string
  entityType: SharedType
}

export const useShares = create(() => ({
  sent: [] as readonly Sent[],
  invitations: [] as readonly Offer[],
  /** How many others there are. They come once some of these are answered. */
  moreInvitations: 0,
  /** The offers that this account has accepted, but for which the owner's device has sealed no key yet. */
  coming: [] as readonly Offer[],
  /** Why sharing has failed, by the id of a share, or of an entry that needs a new key. */
  failures: new Map() as ReadonlyMap<string, string>,
  /** The shares that were ended here since the account was opened. */
  ended: [] as readonly { entryId: string; email: string }[],
  /** The entry whose dialog is open, and the share that the person is asked about removing. */
  sharing: undefined as Sharing | undefined,
  removing: undefined as { id: string; name: string; owner: string } | undefined,
}))
