import { useEffect, useRef, useState } from 'react'
import { useNavigate, type NavigateFunction } from 'react-router'

import { callCommand } from '@/bridge'
import { Button } from '@/ui/button'
import { Checkbox } from '@/ui/checkbox'
import { Dialog } from '@/ui/dialog'
import { Field, FieldRow, PasswordInput, TextInput } from '@/ui/field'
import { reportFailure, toast } from '@/ui/notices'
import { useDialogState } from '@/ui/use-dialog-state'

import { Group } from '@/features/settings/section'
import { closeVault } from './closing'
import { useClosingQuestion } from './open-work'
import { ServerAccountSettings, UpgradeSettings } from './server-settings'
import { changeAccount, hasServer, unnamed, useAccount, type Account } from '@/features/account/store'
import { removeAccount, unlock, wrongPassword } from '@/features/account/vaults'

export function AccountSection() {
  const account = useAccount(state => state.account)
  const [isDeleting, setDeleting] = useState(false)
  const navigate = useNavigate()
  const { ask, dialog } = useClosingQuestion()
  if (!account) return null
  if (hasServer(account)) return <ServerAccountSettings account={account} />

  const rename = async (text: string) => {
    const displayName = text.trim()
    const current = useAccount.getState().account
    if (current?.userId !== account.userId || current.displayName === displayName) return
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
      <UpgradeSettings account={account} />
      <Group title="Delete this account">
        <FieldRow label="Everything in it goes with it" hint="There is no copy anywhere else.">
          <Button variant="destructive" onClick={() => setDeleting(true)}>
            Delete account…
          </Button>
        </FieldRow>
      </Group>
      {isDeleting && (
        <DeleteAccount
          account={account}
          onSure={() => ask({ ...deleting, run: () => deleteAccount(navigate, account.userId) })}
          onClose={() => setDeleting(false)}
        />
      )}
      {dialog}
    </>
  )
}

/**
 * Saves the name with Enter and when the person leaves the field. Closing the settings removes the field without a blur
 * event, so the effect's clean-up saves it then.
 */
function NameInput({ name, onChange }: { name: string; onChange: (text: string) => Promise<void> }) {
  const unsaved = useRef<() => Promise<void>>(undefined)
  const save = () => {
    void unsaved.current?.()
    unsaved.current = undefined
  }
  useEffect(() => save, [])
  return (
    <TextInput
      defaultValue={name}
      placeholder={unnamed}
      maxLength={80}
      onChange={({ target: { value } }) => (unsaved.current = () => onChange(value))}
      onBlur={save}
      onKeyDown={event => event.key === 'Enter' && save()}
    />
  )
}

const deleting = {
  action: 'Delete account',
  question: 'Delete the account?',
  doing: 'Deleting the account',
  failed: 'Could not delete the account',
}

async function deleteAccount(navigate: NavigateFunction, userId: string) {
  await closeVault()
  try {
    await callCommand('sek_clear_session', { userId })
    await callCommand('cache_clear_active_user')
    await removeAccount(userId)
    toast.success('Account deleted')
  } finally {
    await navigate('/auth/sign-in', { replace: true })
  }
}

function DeleteAccount({
  account,
  onSure,
  onClose,
}: {
  account: Account
  onSure: () => Promise<unknown>
  onClose: () => void
}) {
  const [password, setPassword] = useState('')
  const [isSure, setSure] = useState(false)
  const { saving, error, handleSubmit } = useDialogState({ isOpen: true, onDone: onClose })
  const isCancelled = useRef(false)

  const cancel = () => {
    isCancelled.current = true
    onClose()
  }
  const check = async () => {
    await unlock(account, account.hasPassword ? password : null).catch(
      wrongPassword('Your password is incorrect.'),
    )
    // The check takes long enough for somebody to think better of it.
    if (!isCancelled.current) await onSure()
  }

  return (
    <Dialog
      open
      role="alertdialog"
      onOpenChange={cancel}
      title="Delete this account?"
      description="Its hosts, keys and identities are gone for good."
      error={error}
      onSubmit={() => handleSubmit(check)}
      buttons={
        <>
          <Button onClick={cancel}>Cancel</Button>
          <Button
            type="submit"
            variant="destructive"
            busy={saving}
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
