import { lazy, Suspense, useEffect, useState } from 'react'

import { focusPageNext } from '@/ui/focus'

import { useRootWish } from '../sftp/root-wish'
import { hostOf } from '../sftp/store'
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

  const { name, username } = hostOf(wish.sessionId)
  return (
    <Suspense>
      <ElevationDialog
        asker={wish.asker}
        hostName={name}
        username={username ?? undefined}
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
