import { TriangleAlert } from 'lucide-react'
import { useState } from 'react'

import { Field, PasswordInput } from '@/ui/field'
import { useLeftFields } from '@/ui/use-left-fields'

import { useNewPassword } from '../account/new-password'
import { lengthOf } from '../account/passwords'
import { useServerStore } from '../account/server-stores'
import type { Account } from '../account/store'

export interface Passwords {
  /** The password of the backup. */
  password: string
  /** Null for an account that has none. */
  accountPassword: string | null
}

// Whoever finds the backup file can try passwords without limit, so a backup needs a longer password than an account.
const rules = {
  passwordFault: (password: string) =>
    lengthOf(password) < 12 ? 'Use at least 12 characters for the backup password.' : '',
  repeatFault: (password: string, repeated: string) =>
    password === repeated ? '' : 'The two passwords do not match.',
}

const hints = {
  local: 'Confirm it is you: the password this account opens with.',
  server:
    'Confirm it is you: the password you sign in with. If you sign in with a provider, the master password you set for your vault.',
}

interface Texts {
  /** What the backup password protects: "the file" or "the backups". */
  locked: string
  accountPasswordMissing: string
  accountHasNoPassword: string
}

/** A new password for the backup, and the account's own to show who is asking. */
export function usePasswordFields({ hasPassword }: Account, texts: Texts) {
  const accountKind = useServerStore(({ accountKind }) => accountKind)
  const chosen = useNewPassword('Backup password', 'At least 12 characters.', rules)
  const [accountPassword, setAccountPassword] = useState('')
  const { shown, refuse } = useLeftFields()
  const fault = hasPassword && !accountPassword ? texts.accountPasswordMissing : ''
  return {
    /** Gives the passwords, or nothing when they won't do: the fields then say why. */
    take(): Passwords | undefined {
      const isGood = chosen.check()
      if (fault) refuse()
      if (!isGood || fault) return undefined
      return { password: chosen.password, accountPassword: hasPassword ? accountPassword : null }
    },
    fields: (
      <>
        {chosen.fields}
        <p className="-mt-2 flex gap-2 text-sm">
          <TriangleAlert size={14} className="mt-[3px] shrink-0 text-warning-mark" aria-hidden />
          Without this password {texts.locked} cannot be opened. velith does not keep it and cannot recover
          it.
        </p>
        {hasPassword ? (
          <Field label="Your account password" hint={hints[accountKind]} error={shown('account', fault)}>
            <PasswordInput
              value={accountPassword}
              onChange={event => setAccountPassword(event.target.value)}
            />
          </Field>
        ) : (
          <p className="text-sm text-muted-foreground">{texts.accountHasNoPassword}</p>
        )}
      </>
    ),
  }
}

/** For `onOpenAutoFocus`: the focus begins in the first password, since what stands above is mostly right as it is. */
export function focusPassword(event: Event) {
  event.preventDefault()
  ;(event.target as HTMLElement).querySelector<HTMLElement>('input[type=password]')?.focus()
}
