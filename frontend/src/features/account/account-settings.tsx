import { useState } from 'react'
import { useNavigate } from 'react-router'

import { callCommand } from '@/bridge'
import { Button } from '@/ui/button'
import { Checkbox } from '@/ui/checkbox'
import { Dialog } from '@/ui/dialog'
import { Field, FieldRow, PasswordInput, TextInput } from '@/ui/field'
import { reportFailure, toast } from '@/ui/notices'
import { useSubmission } from '@/ui/use-submission'

import { Group } from '../settings/section'
import { closeVault } from './guard'
import { changeAccount, unnamed, useAccount, type Account } from './store'
import { unlock, wrongPassword } from './vaults'

export function AccountSection() {
  const account = useAccount(state => state.account)
  const [isDeleting, setDeleting] = useState(false)
  if (!account) return null

  const rename = async (text: string) => {
    const displayName = text.trim()
    if (displayName === account.displayName) return
    try {
      await callCommand('km_local_vault_rename', { userId: account.userId, displayName: displayName || null })
      changeAccount(account.userId, { displayName })
      toast.success('Name saved')
    } catch (failure) {
      reportFailure('Could not save the name')(failure)
    }
  }

  return (
    <>
      <Group title="This account">
        <p className="text-muted-foreground">Only on this device. Nothing is ever sent.</p>
        <FieldRow label="Name" hint="Shown in the account menu">
          <NameInput name={account.displayName} onChange={rename} />
        </FieldRow>
      </Group>
      <Group title="Delete this account">
        <FieldRow label="Everything in it goes with it" hint="There is no copy anywhere else.">
          <Button variant="destructive" onClick={() => setDeleting(true)}>
            Delete account…
          </Button>
        </FieldRow>
      </Group>
      {isDeleting && <DeleteAccount account={account} onClose={() => setDeleting(false)} />}
    </>
  )
}

/** Saves with Enter and when it is left. */
function NameInput({ name, onChange }: { name: string; onChange: (text: string) => Promise<void> }) {
  return (
    <TextInput
      defaultValue={name}
      placeholder={unnamed}
      maxLength={80}
      onBlur={event => void onChange(event.target.value)}
      onKeyDown={event => {
        if (event.key === 'Enter') void onChange(event.currentTarget.value)
      }}
    />
  )
}

function DeleteAccount({ account, onClose }: { account: Account; onClose: () => void }) {
  const navigate = useNavigate()
  const [password, setPassword] = useState('')
  const [isSure, setSure] = useState(false)
  const { busy, error, submit } = useSubmission(onClose)
  const { userId } = account

  const remove = () =>
    submit(async () => {
      await unlock(account, account.hasPassword ? password : null).catch(
        wrongPassword('Your password is incorrect.'),
      )
      await closeVault()
      // This dialog has gone with the vault.
      try {
        await callCommand('sek_clear_session', { userId })
        await callCommand('cache_clear_active_user')
        await callCommand('accounts_remove', { userId })
        toast.success('Account deleted')
      } catch (failure) {
        reportFailure('Could not delete the account')(failure)
      }
      await navigate('/auth/sign-in', { replace: true })
    })

  return (
    <Dialog
      open
      role="alertdialog"
      onOpenChange={onClose}
      title="Delete this account?"
      description="Its hosts, keys and identities are gone for good."
      error={error}
      onSubmit={remove}
      buttons={
        <>
          <Button onClick={onClose}>Cancel</Button>
          <Button
            type="submit"
            variant="destructive"
            busy={busy}
            disabled={account.hasPassword ? !password : !isSure}
          >
            Delete account
          </Button>
        </>
      }
    >
      {account.hasPassword ? (
        <Field label="Confirm with your password">
          <PasswordInput value={password} onChange={event => setPassword(event.target.value)} />
        </Field>
      ) : (
        <Checkbox checked={isSure} onChange={setSure}>
          Delete this account and everything in it.
        </Checkbox>
      )}
    </Dialog>
  )
}
