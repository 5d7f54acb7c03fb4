import { useEffect, useState, type ReactNode } from 'react'
import { useLocation, useNavigate } from 'react-router'

import { useStartupSplashStore } from '../startup-splash'

import { startAccountWork } from './account-work'
import { openAccount, runGuard, stopGuard } from './guard'
import { useGuard } from './stage'
import { DeviceFailure } from '@/features/account/device-failure'
import { reach } from '@/features/account/loading-store'
import { useAccount } from '@/features/account/store'
import { PasswordCard } from '@/features/account/password-card'
import { UnlockScreen } from './unlock-screen'
import { useUnlockTiming } from '@/features/account/unlock-timing'
import { startUpdateWork } from '@/features/updates/start'

/** Lets nobody see its pages before a vault is open, and asks for the password where one is needed. */
export function ProtectedLayout({ children }: { children: ReactNode }) {
  const navigate = useNavigate()
  const stage = useGuard(({ stage }) => stage)
  const isOpen = stage.name === 'open'
  const isMarkMoving = useStartupSplashStore(({ active }) => active)
  const { isQuiet, arrival } = useUnlockTiming(!isOpen, isMarkMoving)

  useEffect(() => {
    void runGuard()
    return stopGuard
  }, [])
  // The guard runs when this layout appears. If it has sent the person to another screen and they come back before this
  // layout has faded out, the layout never went away, so the guard is run again here.
  const { key: visit } = useLocation()
  useEffect(() => {
    if (useGuard.getState().stage.name === 'redirect') void runGuard()
  }, [visit])
  useEffect(() => {
    if (stage.name === 'redirect') void navigate(stage.to, { replace: true, state: stage.state })
    const { account } = useAccount.getState()
    if (stage.name === 'open' && account) return startAccountWork(account)
  }, [stage])
  useEffect(() => {
    if (isOpen) return startUpdateWork({ followsNetwork: Boolean(useAccount.getState().account?.server) })
  }, [isOpen])

  return (
    <div className="grid h-screen grid-cols-[minmax(0,1fr)] *:col-start-1 *:row-start-1">
      {arrival && (
        // Once the vault is open, the keyboard belongs to the page behind this cover, though it can't be seen yet.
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
  // The screen that was shown last stays until this cover has faded.
  const [{ stage, turn }, setShown] = useState({ stage: now, turn: 0 })
  if (now !== stage && now.name !== 'open') setShown({ stage: now, turn: turn + 1 })

  if (stage.name === 'failed')
    return (
      <UnlockScreen
        quiet={isQuiet}
        screen={
          <DeviceFailure
            title="Could not load your data"
            error={stage.error}
            onRetry={() => void runGuard()}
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
          onUnlocked={openAccount}
          onOtherAccounts={() => void navigate('/auth/sign-in', { replace: true })}
        />
      }
    />
  )
}
