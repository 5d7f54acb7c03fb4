import { useState } from 'react'

import { callCommand } from '@/bridge'
import { Button } from '@/ui/button'
import { Dialog } from '@/ui/dialog'
import { Field, PasswordInput } from '@/ui/field'
import { toast } from '@/ui/notices'
import { useDialogState } from '@/ui/use-dialog-state'

import { useNewPassword } from './new-password'
import { changeAccount, hasServer, userOf, type Account } from './store'
import { rememberAutoUnlock, wrongPassword } from './vaults'

export type PasswordChange = keyof typeof texts

const texts = {
  set: {
    title: 'Set a password',
    text: 'From now on the vault asks for it. It is checked on this device only; nothing in the vault is encrypted again.',
    button: 'Set password',
    done: 'Password set',
    hint: 'Create a recovery key too, in case you forget it.',
  },
  change: {
    title: 'Change password',
    text: 'Confirm your current password to continue. Nothing in the vault is encrypted again; only the key that opens it changes.',
    button: 'Change password',
    done: 'Password changed',
    hint: 'Use the new password the next time you unlock your vault.',
  },
  remove: {
    title: 'Remove the password?',
    text: 'The vault then opens without asking, for anyone who can use your user account on this computer.',
    button: 'Remove password',
    done: 'Password removed',
    hint: undefined,
  },
}

const onOtherDevices = 'Your other devices are signed out, and what runs there ends.'

async function change(account: Account, currentPassword: string | null, newPassword: string | null) {
  if (hasServer(account))
    await (await import('./server-keys')).changePassword(userOf(account), currentPassword!, newPassword!)
  else
    await callCommand('km_local_vault_change_password', {
      input: { userId: account.userId, currentPassword, newPassword },
    })
}

export function PasswordDialog({
  kind,
  account,
  onClose,
}: {
  kind: PasswordChange
  account: Account
  onClose: () => void
}) {
  const [current, setCurrent] = useState('')
  const next = useNewPassword('New password')
  const { saving, error, handleSubmit } = useDialogState({ isOpen: true, onDone: onClose })
  const { title, text, button, done, hint } = texts[kind]

  const save = () => {
    if (kind !== 'remove' && !next.check()) return
    void handleSubmit(async () => {
      const { userId } = account
      await change(account, kind === 'set' ? null : current, kind === 'remove' ? null : next.password).catch(
        wrongPassword(
          kind === 'remove' ? 'Your password is incorrect.' : 'Your current password is incorrect.',
        ),
      )
      changeAccount(userId, { hasPassword: kind !== 'remove' })
      if (kind === 'remove') await rememberAutoUnlock(userId, false)
      toast.success(done, { description: hint })
    })
  }

  return (
    <Dialog
      open
      onOpenChange={onClose}
      title={title}
      description={hasServer(account) ? `${text} ${onOtherDevices}` : text}
      error={error}
      onSubmit={save}
      buttons={
        <>
          <Button disabled={saving} onClick={onClose}>
            Cancel
          </Button>
          <Button
            type="submit"
            variant={kind === 'remove' ? 'destructive' : 'primary'}
            busy={saving}
            disabled={kind !== 'set' && !current}
          >
            {button}
          </Button>
        </>
      }
    >
      {kind !== 'set' && (
        <Field label="Current password">
          <PasswordInput value={current} onChange={event => setCurrent(event.target.value)} />
        </Field>
      )}
      {kind !== 'remove' && next.fields}
    </Dialog>
  )
}
