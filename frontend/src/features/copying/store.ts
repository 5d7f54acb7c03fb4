import { create } from 'zustand'

import { useAccount } from '../account/store'
import type { Vault } from './rights'

/** What the person wants to have in another vault. The dialog asks for whatever isn't said. */
export interface Asked {
  from: Vault
  to?: Vault
  ids?: readonly string[]
  isMove?: boolean
}

export const useCopying = create(() => ({ asked: undefined as Asked | undefined }))

export const askToCopy = (asked: Asked | undefined) => useCopying.setState({ asked })

// The dialog closes with the account, and doesn't open again in the next one.
useAccount.subscribe((now, before) => {
  if (now.account?.userId !== before.account?.userId) askToCopy(undefined)
})
