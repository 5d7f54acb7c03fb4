import { CircleAlert, HardDrive } from 'lucide-react'
import { useCallback, useEffect, useState } from 'react'
import { Link, Navigate, useNavigate } from 'react-router'

import { errorText } from '@/bridge'
import { Button } from '@/ui/button'
import { EmptyState, Loading } from '@/ui/empty-state'

import { AuthCard } from './auth-card'
import { PasswordCard } from './password-card'
import { accountName, type Account } from './store'
import { enter, listAccounts, openByItself, openDevice } from './vaults'

/** The vaults of this device, to choose from. */
export function SignInPage() {
  const navigate = useNavigate()
  const [accounts, setAccounts] = useState<Account[]>()
  const [error, setError] = useState('')
  const [chosen, setChosen] = useState<Account>()

  const load = useCallback(() => {
    setError('')
    openDevice()
      .then(listAccounts)
      .then(setAccounts, failure => setError(errorText(failure)))
  }, [])
  useEffect(load, [load])

  const open = async (account: Account) => {
    await enter(account)
    await navigate('/hosts', { replace: true })
  }

  if (error)
    return (
      <EmptyState
        icon={CircleAlert}
        title="Could not read the accounts of this device"
        text={error}
        action={<Button onClick={load}>Try again</Button>}
      />
    )
  if (!accounts) return <Loading />
  if (accounts.length === 0) return <Navigate to="/auth/local" replace />
  if (chosen) return <PasswordCard account={chosen} onUnlocked={() => open(chosen)} />
  return (
    <AuthCard title="Choose an account">
      <ul className="flex flex-col gap-2">
        {accounts.map(account => (
          <li key={account.userId}>
            <button
              type="button"
              className="flex w-full items-center gap-3 rounded-md border border-border bg-card p-3 text-left text-card-foreground hover:bg-accent hover:text-accent-foreground"
              onClick={async () => {
                if (await openByItself(account)) await open(account)
                else setChosen(account)
              }}
            >
              <HardDrive size={16} className="shrink-0" aria-hidden />
              <span className="min-w-0">
                <bdi className="block truncate font-medium">{accountName(account)}</bdi>
                <span className="text-sm">Only on this device</span>
              </span>
            </button>
          </li>
        ))}
      </ul>
      <Link to="/auth/local" className="self-center text-sm text-muted-foreground hover:text-foreground">
        Use without an account
      </Link>
    </AuthCard>
  )
}
