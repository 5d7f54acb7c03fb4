import { Button } from '@/ui/button'

import { useSessionStore } from '../session/store'
import { useKeys } from '../settings/shortcut-store'
import { lostTabs, reconnectAll, useReconnecting } from './lost-tabs'
import { useLogins } from './logins'

/** Stands beside "Reconnect" while other tabs have lost their connections as well. */
export function ReconnectAll() {
  const { isReconnecting } = useReconnecting()
  const keys = useKeys('reconnectAll')
  useLogins()
  const count = useSessionStore(() => lostTabs().length)
  if (count < 2) return null
  return (
    <Button title={keys} busy={isReconnecting} onClick={() => void reconnectAll()}>
      Reconnect all {count}
    </Button>
  )
}
