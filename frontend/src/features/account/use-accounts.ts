import { useEffect, useState } from 'react'

import { callCommand, errorText } from '@/bridge'

import { loadLocalSettings } from '../settings/settings-store'
import type { Account } from './store'
import { listAccounts, openDevice } from './vaults'

/** The accounts of this device once they are read, or why they can't be. They are read again for each `visit`. */
export function useAccounts(visit?: string) {
  const [state, setState] = useState<{ accounts?: Account[]; error?: string }>({})
  const read = () => {
    openDevice()
      .then(loadLocalSettings)
      .then(listAccounts)
      .then(accounts => Promise.all(accounts.map(withSession)))
      .then(
        accounts => setState({ accounts }),
        failure => setState({ error: errorText(failure) }),
      )
  }
  const load = () => {
    setState({})
    read()
  }
  useEffect(read, [visit])
  return { ...state, load }
}

const withSession = async (account: Account): Promise<Account> => ({
  ...account,
  isSignedOut: account.server && !(await callCommand('keychain_has_token', { userId: account.userId })),
})
