import { useState } from 'react'
import { Link, Navigate, useLocation, useNavigate } from 'react-router'

import { Button } from '@/ui/button'
import { Loading } from '@/ui/empty-state'
import { ErrorLine } from '@/ui/error-line'
import { reportFailure } from '@/ui/notices'
import { useDialogState } from '@/ui/use-dialog-state'

import { AuthCard, OtherWays } from '@/features/account/auth-card'
import { DeviceFailure } from '@/features/account/device-failure'
import { PasswordCard } from '@/features/account/password-card'
import { useSigningIn, type Account } from '@/features/account/store'
import { useAccounts } from '@/features/account/use-accounts'
import { opensWithDevice } from '@/features/account/vaults'
import { chooseServer, useCurrentServer } from '@/features/server/address'
import { checkAnew } from '@/features/server/compatibility'

import { suspendActiveAccount, switchAccount } from '../account/leaving'
import { AccountList } from './account-list'
import { SignInForm } from './sign-in-form'
import { OnServer } from './steps'

/** Lists the accounts of this device, and signs in to a server. The guard then opens the unlocked account's pages. */
export function SignInPage() {
  const navigate = useNavigate()
  const { state, key } = useLocation()
  const { accounts, error, load } = useAccounts(key)
  const server = useCurrentServer()
  const wantsSignIn = useSigningIn(({ wantsSignIn }) => wantsSignIn)
  const [chosen, setChosen] = useState<Account>()
  const { handleSubmit } = useDialogState({ isOpen: true })

  const enter = () => navigate('/hosts', { replace: true })
  const choose = async (account: Account) => {
    if (account.server && !account.isSignedOut) return switchAccount(navigate, account)
    await suspendActiveAccount()
    if (account.server) {
      await chooseServer(account.server)
      void checkAnew()
      await navigate('.', { replace: true, state: { email: account.server.email } })
    }
    // A local vault with a password always asks for it here, even with auto-unlock: it may just have been locked.
    else if (!account.hasPassword && (await opensWithDevice(account))) await enter()
    else setChosen(account)
  }

  // This page doesn't offer to create an account: while the keyring is locked, the person's vault can't be listed, and
  // they would make a second one.
  if (error !== undefined)
    return <DeviceFailure title="Could not read the accounts of this device" error={error} onRetry={load} />
  if (!accounts) return <Loading />
  if (accounts.length === 0 && !server && !wantsSignIn) return <Navigate to="/auth/local" replace />
  if (chosen)
    return <PasswordCard account={chosen} onUnlocked={enter} onOtherAccounts={() => setChosen(undefined)} />

  const signedOutHere = accounts.find(account => account.isSignedOut && account.server?.url === server?.url)
  const email: string = state?.email ?? signedOutHere?.server?.email ?? ''
  const listHasFocus = accounts.length > 0 && !(server && (email || state?.hasChosenServer))
  return (
    <AuthCard title={accounts.length > 0 ? 'Choose an account' : 'Sign in'}>
      {accounts.length > 0 && (
        <AccountList
          accounts={accounts}
          autoFocus={listHasFocus}
          onChoose={account =>
            handleSubmit(() => choose(account).catch(reportFailure('Could not open the account')))
          }
          onRemoved={load}
        />
      )}
      {server ? (
        <>
          <p className="text-center text-muted-foreground">
            <OnServer returnTo="/auth/sign-in" />
          </p>
          <SignInForm key={key + email} email={email} error={state?.error} autoFocus={!listHasFocus} />
        </>
      ) : (
        <>
          <p className="text-center text-balance text-muted-foreground">
            An account on a server of your own keeps one vault on all your devices.
          </p>
          <ErrorLine>{state?.error}</ErrorLine>
          <Button
            autoFocus={!listHasFocus}
            variant={listHasFocus ? 'secondary' : 'primary'}
            onClick={() => void navigate('/auth/backend')}
          >
            Choose a server
          </Button>
        </>
      )}
      <OtherWays>
        {server && <Link to="/auth/sign-up">Create an account</Link>}
        {server && <Link to="/auth/forgot-password">Forgot password?</Link>}
        <Link
          to="/auth/local"
          onClick={() => void suspendActiveAccount().catch(reportFailure('Could not close the account'))}
        >
          Use without an account
        </Link>
      </OtherWays>
    </AuthCard>
  )
}
