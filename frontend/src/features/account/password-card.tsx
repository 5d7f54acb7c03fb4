import { useState, type FormEvent } from 'react'
import { Link } from 'react-router'

import { callCommand } from '@/bridge'
import { Button } from '@/ui/button'
import { Checkbox } from '@/ui/checkbox'
import { Field, PasswordInput } from '@/ui/field'
import { useSubmission } from '@/ui/use-submission'

import { AuthCard } from './auth-card'
import { accountName, type Account } from './store'
import { autoUnlocks, rememberAutoUnlock, unlock, wrongPassword } from './vaults'

/** Asks for the password of a vault; `onUnlocked` shows what lies in it. */
export function PasswordCard({ account, onUnlocked }: { account: Account; onUnlocked: () => Promise<void> }) {
  const [password, setPassword] = useState('')
  const [staysOpen, setStaysOpen] = useState(() => autoUnlocks(account.userId))
  const { busy, error, submit } = useSubmission()

  const open = (event: FormEvent) => {
    event.preventDefault()
    if (!password) return
    submit(async () => {
      try {
        await unlock(account, password)
        if (staysOpen || autoUnlocks(account.userId)) await rememberAutoUnlock(account.userId, staysOpen)
        await onUnlocked()
      } catch (failure) {
        setPassword('')
        throw wrongPassword(failure, 'Incorrect password. Please try again.')
      }
    })
  }

  const name = accountName(account)
  return (
    <AuthCard
      title={account.hasPassword ? `Unlock ${name}` : `${name} did not open`}
      text={
        account.hasPassword
          ? undefined
          : 'This account has no password; its vault opens with this device, and that failed. A recovery key you created for it (Settings › Security) still opens it.'
      }
    >
      {account.hasPassword && (
        <form onSubmit={open} className="flex flex-col gap-4">
          <Field label="Password" error={error}>
            <PasswordInput
              autoFocus
              value={password}
              disabled={busy}
              onChange={event => setPassword(event.target.value)}
            />
          </Field>
          <Checkbox checked={staysOpen} onChange={setStaysOpen}>
            Unlock by itself when velith starts
          </Checkbox>
          <Button type="submit" variant="primary" busy={busy} disabled={!password}>
            Unlock
          </Button>
        </form>
      )}
      <nav className="flex justify-center gap-4 text-sm text-muted-foreground">
        <Link to={`/auth/local/recover?account=${account.userId}`} className="hover:text-foreground">
          Use recovery key
        </Link>
        <Link to="/auth/sign-in" className="hover:text-foreground">
          Other accounts
        </Link>
        <button
          type="button"
          className="hover:text-foreground"
          onClick={() => void callCommand('plugin:process|exit')}
        >
          Quit
        </button>
      </nav>
    </AuthCard>
  )
}
