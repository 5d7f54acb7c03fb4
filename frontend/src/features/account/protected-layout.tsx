import { CircleAlert } from 'lucide-react'
import { useEffect, useState, type ReactNode } from 'react'
import { useNavigate } from 'react-router'

import { useStartupSplashStore } from '@/app/startup-splash'
import { Button } from '@/ui/button'
import { EmptyState } from '@/ui/empty-state'

import { openLocalAccount, runGuard, stopGuard, useGuard } from './guard'
import { reach } from './loading-store'
import { PasswordCard } from './password-card'
import { UnlockScreen } from './unlock-screen'
import { useUnlockTiming } from './unlock-timing'

/** Lets nobody see its pages before a vault is open, and asks for the password where one is needed. */
export function ProtectedLayout({ children }: { children: ReactNode }) {
  const navigate = useNavigate()
  const stage = useGuard(({ stage }) => stage.name)
  const isOpen = stage === 'open'
  const isMarkMoving = useStartupSplashStore(({ active }) => active)
  const { isQuiet, arrival } = useUnlockTiming(!isOpen, isMarkMoving)

  useEffect(() => {
    void runGuard()
    return stopGuard
  }, [])
  useEffect(() => {
    if (stage === 'no account') void navigate('/auth/sign-in', { replace: true })
  }, [stage])

  return (
    <div className="grid h-screen grid-cols-[minmax(0,1fr)] *:col-start-1 *:row-start-1">
      {arrival && (
        // Once the vault is open the keys belong to the shell, though it can't be seen yet.
        <div
          className="unlock-layer z-1"
          data-leaving={arrival === 'to' || undefined}
          inert={arrival === 'to'}
        >
          <Unlocking isQuiet={isQuiet} />
        </div>
      )}
      {isOpen && (
        <div data-shell-arrival={arrival} className="isolate">
          {children}
        </div>
      )}
    </div>
  )
}

function Unlocking({ isQuiet }: { isQuiet: boolean }) {
  const navigate = useNavigate()
  const now = useGuard(({ stage }) => stage)
  const [isBusy, setBusy] = useState(false)
  // What was shown last stays until the layer has gone.
  const [{ stage, turn }, setShown] = useState({ stage: now, turn: 0 })
  if (now !== stage && now.name !== 'open') setShown({ stage: now, turn: turn + 1 })

  if (stage.name === 'failed')
    return (
      <UnlockScreen
        quiet={isQuiet}
        screen={
          <EmptyState
            icon={CircleAlert}
            title="Could not load your data"
            text={stage.error}
            action={
              <Button autoFocus onClick={() => void runGuard()}>
                Try again
              </Button>
            }
          />
        }
      />
    )
  if (stage.name !== 'password') return <UnlockScreen quiet={isQuiet} />
  const { account } = stage
  return (
    <UnlockScreen
      quiet={isQuiet}
      phase={!account.hasPassword ? undefined : isBusy || now.name === 'open' ? 'working' : 'waiting'}
      screen={
        <PasswordCard
          key={turn}
          account={account}
          onBusy={isBusy => {
            if (isBusy) reach('startVaultDecrypt')
            setBusy(isBusy)
          }}
          onUnlocked={() => openLocalAccount(account)}
          onOtherAccounts={() => void navigate('/auth/sign-in', { replace: true })}
        />
      }
    />
  )
}
