import { ChevronRight, CircleAlert, HardDrive } from 'lucide-react'
import { useState } from 'react'
import { Link, Navigate, useNavigate } from 'react-router'

import { Button } from '@/ui/button'
import { EmptyState, Loading } from '@/ui/empty-state'
import { useSubmission } from '@/ui/use-submission'

import { AuthCard, OtherWays } from './auth-card'
import { PasswordCard } from './password-card'
import { accountName, type Account } from './store'
import { useAccounts } from './use-accounts'
import { opensWithDevice } from './vaults'

/** The vaults of this device, to choose from. The guard of the pages finds the one that is unlocked here. */
export function SignInPage() {
  const navigate = useNavigate()
  const { accounts, error, load } = useAccounts()
  const [chosen, setChosen] = useState<Account>()
  const { submit } = useSubmission()

  const enter = () => navigate('/hosts', { replace: true })
  // Never by auto-unlock: this page is one click away from a vault that was just locked.
  const choose = async (account: Account) => {
    if (!account.hasPassword && (await opensWithDevice(account))) await enter()
    else setChosen(account)
  }

  // No offer to make an account: with a locked keyring that would be a second vault beside the first.
  if (error !== undefined)
    return (
      <EmptyState
        icon={CircleAlert}
        title="Could not read the accounts of this device"
        text={error}
        action={
          <Button autoFocus onClick={load}>
            Try again
          </Button>
        }
      />
    )
  if (!accounts) return <Loading />
  if (accounts.length === 0) return <Navigate to="/auth/local" replace />
  if (chosen)
    return <PasswordCard account={chosen} onUnlocked={enter} onOtherAccounts={() => setChosen(undefined)} />
  return (
    <AuthCard title="Choose an account">
      <ul className="flex flex-col gap-2">
        {accounts.map((account, i) => (
          <li key={account.userId}>
            <button
              type="button"
              autoFocus={i === 0}
              aria-label={accountName(account)}
              className="group flex w-full items-center gap-3 rounded-md border border-input bg-card px-4 py-2 text-left text-card-foreground hover:bg-accent hover:text-accent-foreground"
              onClick={() => submit(() => choose(account))}
            >
              <HardDrive size={16} className="shrink-0" aria-hidden />
              <span className="min-w-0 grow">
                <span className="block truncate font-medium">
                  <bdi>{accountName(account)}</bdi>
                </span>
                <span className="text-sm text-muted-foreground group-hover:text-accent-foreground">
                  Only on this device
                </span>
              </span>
              <ChevronRight size={14} className="shrink-0" aria-hidden />
            </button>
          </li>
        ))}
      </ul>
      <OtherWays>
        <Link to="/auth/local">Use without an account</Link>
      </OtherWays>
    </AuthCard>
  )
}
