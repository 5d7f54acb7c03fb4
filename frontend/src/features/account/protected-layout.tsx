import { CircleAlert } from 'lucide-react'
import { useCallback, useEffect, useRef, useState, type ReactNode } from 'react'
import { useNavigate } from 'react-router'

import { errorText } from '@/bridge'
import { SignInFrame } from '@/app/sign-in-frame'
import { BrandMark } from '@/ui/brand-mark'
import { Button } from '@/ui/button'
import { EmptyState, Loading } from '@/ui/empty-state'

import { PasswordCard } from './password-card'
import { useAccount, type Account } from './store'
import { enter, findAccountToOpen, openByItself, openDevice } from './vaults'

type Stage =
  | { name: 'opening' }
  | { name: 'open' }
  | { name: 'password'; account: Account }
  | { name: 'failed'; error: string }

/** Lets nobody see its pages before a vault is open, and asks for the password where one is needed. */
export function ProtectedLayout({ children }: { children: ReactNode }) {
  const navigate = useNavigate()
  const isOpen = useAccount(({ account }) => account !== null)
  const [stage, setStage] = useState<Stage>(isOpen ? { name: 'open' } : { name: 'opening' })
  const isRunning = useRef(false)

  const open = useCallback(async () => {
    if (isRunning.current) return
    isRunning.current = true
    setStage({ name: 'opening' })
    try {
      await openDevice()
      const account = await findAccountToOpen()
      if (!account) await navigate('/auth/sign-in', { replace: true })
      else if (await openByItself(account)) {
        await enter(account)
        setStage({ name: 'open' })
      } else setStage({ name: 'password', account })
    } catch (failure) {
      setStage({ name: 'failed', error: errorText(failure) })
    } finally {
      isRunning.current = false
    }
  }, [navigate])

  useEffect(() => {
    if (!useAccount.getState().account) void open()
  }, [open])

  // Locked: the vault asks for its password again, and nothing may open it by itself under the person's hands.
  useEffect(
    () =>
      useAccount.subscribe(({ account }, { account: before }) => {
        if (before && !account) {
          setStage({ name: 'password', account: before })
        }
      }),
    [],
  )

  if (stage.name === 'open' && isOpen) return children
  return (
    <SignInFrame>
      <BrandMark data-brand-mark className="mx-auto mb-6 block size-16" />
      {stage.name === 'password' ? (
        <PasswordCard
          account={stage.account}
          onUnlocked={async () => {
            await enter(stage.account)
            setStage({ name: 'open' })
          }}
        />
      ) : stage.name === 'failed' ? (
        <EmptyState
          icon={CircleAlert}
          title="velith could not open your vault"
          text={stage.error}
          action={<Button onClick={() => void open()}>Try again</Button>}
        />
      ) : (
        <Loading text="Unlocking your vault" />
      )}
    </SignInFrame>
  )
}
