import { lazy, Suspense, useEffect, useState } from 'react'

import { focusPageNext } from '@/ui/focus'

import { useHosts } from '../hosts/store'
import { useSessionStore } from '../session/store'
import { fileSessionOf } from '../session/tab-actions'
import { useRootWish } from '../sftp/root-wish'
import { elevateSession } from './privilege'

const ElevationDialog = lazy(() => import('./elevation-dialog'))

/** Makes a session root where a file needs it, whichever window has the session's file tab. */
export function RootQuestion() {
  const { wish } = useRootWish()
  const [asking, ask] = useState<typeof wish>()
  useEffect(() => {
    if (!wish) return
    void elevateSession(wish.sessionId).then(status =>
      status === 'passwordRequired' ? ask(wish) : wish.end(status === 'elevated'),
    )
  }, [wish])
  if (!wish || wish !== asking) return null

  const tab = useSessionStore
    .getState()
    .getTabs()
    .find(tab => fileSessionOf(tab) === wish.sessionId)
  const { hosts } = useHosts.getState()
  return (
    <Suspense>
      <ElevationDialog
        asker={wish.asker}
        hostName={hosts.get(tab?.hostId ?? '')?.name ?? tab?.metadata.hostname ?? ''}
        username={tab?.metadata.username ?? undefined}
        elevate={async password => {
          const status = await elevateSession(wish.sessionId, password)
          if (status === 'elevated') {
            focusPageNext() // the button that had the keyboard goes once the save has arrived
            wish.end(true)
          }
          return status
        }}
        onClose={() => wish.end(false)}
      />
    </Suspense>
  )
}
