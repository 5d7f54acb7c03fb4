// What a server can put in front of any page of the main window: its version, its terms, the end of a session.
import { lazy, Suspense, useEffect, useRef, type ReactNode } from 'react'
import { Navigate, useLocation } from 'react-router'

import { reportFailure } from '@/ui/notices'

import { currentServer } from '@/features/server/address'
import { startupUsesServer, useServerCompatibilityStore } from '@/features/server/compatibility'
import { isLocalLoaded, useServerStore } from '@/features/server/store'
import { loadLocalSettings } from '@/features/settings/settings-store'

import { dropEndedSession } from './closing'
import { signInPath } from './leaving'
import { useSignInLinks } from './sign-in-links'

const ServerIncompatible = lazy(async () => ({
  default: (await import('./server-incompatible')).ServerIncompatible,
}))

const needsNoServer = /^\/(switching$|auth\/local(\/|$))/

export function ServerGates({ children }: { children: ReactNode }) {
  const { pathname, key } = useLocation()
  const isLocal = useServerStore(isLocalLoaded)
  const termsRequired = useServerStore(({ termsRequired }) => termsRequired)
  const hasEnded = useServerStore(({ sessionEnd }) => sessionEnd !== undefined)
  const isIncompatible = useServerCompatibilityStore(({ status }) => status === 'incompatible')
  useCompatibilityChecks(isLocal)
  useSignInLinks()
  useEffect(() => {
    if (!hasEnded) return
    const { userId, sessionEnd } = useServerStore.getState()
    dropEndedSession(userId!, sessionEnd!).then(
      () => location.replace(signInPath),
      reportFailure('Could not close the account'),
    )
  }, [hasEnded])

  if (isLocal || needsNoServer.test(pathname)) return children
  // A wrong address must not shut the only page on which it can be changed.
  if (isIncompatible && pathname !== '/auth/backend')
    return (
      <Suspense>
        <ServerIncompatible />
      </Suspense>
    )
  // A new location has a new `key`, so this redirects again if something else has navigated away meanwhile.
  if (termsRequired && !pathname.startsWith('/auth/')) return <Navigate key={key} to="/auth/terms" replace />
  return children
}

/** Checks the server's version at the start and after a local account was closed, but never while one is open. */
function useCompatibilityChecks(isLocal: boolean) {
  const { pathname, key } = useLocation()
  const isDue = useRef(true)
  useEffect(() => {
    if (isLocal) isDue.current = true
    if (isLocal || !isDue.current || needsNoServer.test(pathname)) return
    let isCurrent = true
    void loadLocalSettings().then(async () => {
      if (!currentServer() || !(pathname.startsWith('/auth/') || (await startupUsesServer())) || !isCurrent)
        return
      isDue.current = false
      await useServerCompatibilityStore.getState().check()
    })
    return () => void (isCurrent = false)
  }, [isLocal, key])
}
