import { useEffect, useState } from 'react'

import { errorText } from '@/bridge'

import type { Account } from './store'
import { listAccounts, openDevice } from './vaults'

/** The accounts of this device once they are read, or why they can't be. */
export function useAccounts() {
  const [state, setState] = useState<{ accounts?: Account[]; error?: string }>({})
  const load = () => {
    setState({})
    openDevice()
      .then(listAccounts)
      .then(
        accounts => setState({ accounts }),
        failure => setState({ error: errorText(failure) }),
      )
  }
  useEffect(load, [])
  return { ...state, load }
}
