import { useRef, useState, type FormEvent } from 'react'
import { Link, useNavigate } from 'react-router'

import { callCommand } from '@/bridge'
import { Button } from '@/ui/button'
import { Checkbox } from '@/ui/checkbox'
import { Field, PasswordInput } from '@/ui/field'
import { useDialogState } from '@/ui/use-dialog-state'

import { serverName } from '../server/address'
import { AuthCard, OtherWays } from './auth-card'
import { accountName, type Account } from './store'
import { findOpenAccount, markLocked, rememberAutoUnlock, unlock, wrongPassword } from './vaults'

/** Asks for the password of a vault; `onUnlocked` shows what lies in it. */
export function PasswordCard({
  account,
  onBusy,
  onUnlocked,
  onOtherAccounts,
}: {
  account: Account
  onBusy?: (isBusy: boolean) => void
  onUnlocked: (account: Account) => Promise<void> | void
  onOtherAccounts: () => void
}) {
  const navigate = useNavigate()
  const [password, setPassword] = useState('')
  const [staysOpen, setStaysOpen] = useState(account.autoUnlocks)
  const field = useRef<HTMLInputElement>(null)
  // An `onDone` that does nothing keeps the form busy after a success, while the screen fades.
  const { saving, error, handleSubmit } = useDialogState({ isOpen: true, onDone: () => {} })

  const open = (event: FormEvent) => {
    event.preventDefault()
    if (!password) return field.current?.focus()
    void handleSubmit(async () => {
      onBusy?.(true)
      try {
        const refused = wrongPassword('Incorrect password. Please try again.')
        if (account.server) {
          const { home, signInWithPassword } = await import('./sign-in')
          const next = await signInWithPassword(account.server.email, password, {
            autoUnlock: staysOpen,
          }).catch(refused)
          const opened = next === home && (await findOpenAccount())
          return await (opened ? onUnlocked(opened) : navigate(next, { replace: true }))
        }
        await unlock(account, password).catch(refused)
        markLocked(account.userId, false)
        const isSet =
          (staysOpen || account.autoUnlocks) && (await rememberAutoUnlock(account.userId, staysOpen))
        await onUnlocked(isSet ? { ...account, autoUnlocks: staysOpen } : account)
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
          ? account.server && (
              <>
                On <bdi>{serverName(account.server)}</bdi>, as <bdi>{account.server.email}</bdi>.
              </>
            )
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
              readOnly={saving}
              onChange={event => setPassword(event.target.value)}
            />
          </Field>
          <Checkbox checked={staysOpen} onChange={setStaysOpen}>
            Unlock by itself when velith starts
          </Checkbox>
          <Button type="submit" variant="primary" busy={saving}>
            Unlock
          </Button>
        </form>
      )}
      <OtherWays>
        {account.server ? (
          <Link to="/auth/forgot-password" state={{ email: account.server.email }}>
            Forgot password?
          </Link>
        ) : (
          <Link to={`/auth/local/recover?account=${account.userId}`}>Use recovery key</Link>
        )}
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
