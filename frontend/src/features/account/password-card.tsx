import { useRef, useState, type FormEvent } from 'react'
import { Link } from 'react-router'

import { callCommand } from '@/bridge'
import { Button } from '@/ui/button'
import { Checkbox } from '@/ui/checkbox'
import { Field, PasswordInput } from '@/ui/field'
import { useSubmission } from '@/ui/use-submission'

import { AuthCard, OtherWays } from './auth-card'
import { accountName, type Account } from './store'
import { autoUnlocks, rememberAutoUnlock, unlock, wrongPassword } from './vaults'

/** Asks for the password of a vault; `onUnlocked` shows what lies in it. */
export function PasswordCard({
  account,
  onBusy,
  onUnlocked,
  onOtherAccounts,
}: {
  account: Account
  onBusy?: (isBusy: boolean) => void
  onUnlocked: () => Promise<void> | void
  onOtherAccounts: () => void
}) {
  const [password, setPassword] = useState('')
  const [staysOpen, setStaysOpen] = useState(() => autoUnlocks(account.userId))
  const field = useRef<HTMLInputElement>(null)
  // It stays busy while the screen fades.
  const { busy, error, submit } = useSubmission(() => {})

  const open = (event: FormEvent) => {
    event.preventDefault()
    if (!password) return field.current?.focus()
    submit(async () => {
      onBusy?.(true)
      try {
        await unlock(account, password).catch(wrongPassword('Incorrect password. Please try again.'))
        if (staysOpen || autoUnlocks(account.userId)) await rememberAutoUnlock(account.userId, staysOpen)
        await onUnlocked()
      } catch (failure) {
        setPassword('')
        field.current?.focus()
        throw failure
      } finally {
        onBusy?.(false)
      }
    })
  }

  const name = <bdi>{accountName(account)}</bdi>
  return (
    <AuthCard
      title={account.hasPassword ? <>Unlock {name}</> : <>{name} did not open</>}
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
              ref={field}
              readOnly={busy}
              onChange={event => setPassword(event.target.value)}
            />
          </Field>
          <Checkbox checked={staysOpen} onChange={setStaysOpen}>
            Unlock by itself when velith starts
          </Checkbox>
          <Button type="submit" variant="primary" busy={busy}>
            Unlock
          </Button>
        </form>
      )}
      <OtherWays>
        <Link to={`/auth/local/recover?account=${account.userId}`}>Use recovery key</Link>
        <button type="button" onClick={onOtherAccounts}>
          Other accounts
        </button>
        <button type="button" onClick={() => void callCommand('plugin:process|exit')}>
          Quit
        </button>
      </OtherWays>
    </AuthCard>
  )
}
