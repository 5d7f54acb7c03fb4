import { useState, type FormEvent } from 'react'
import { Link, useNavigate, useSearchParams } from 'react-router'

import { callCommand, errorText } from '@/bridge'
import { Button } from '@/ui/button'
import { ErrorLine } from '@/ui/error-line'
import { Field, TextArea } from '@/ui/field'
import { secretField } from '@/ui/secrets'
import { Select } from '@/ui/select'
import { useDialogState } from '@/ui/use-dialog-state'
import { counted } from '@/ui/words'

import { AuthCard, OtherWays } from './auth-card'
import { useNewPassword } from './new-password'
import { isRecoveryKey, recoveryWords } from './passwords'
import { accountName, type Account } from './store'
import { useAccounts } from './use-accounts'
import { markLocked, setAutoUnlock } from './vaults'

/** Opens a vault with its 24 words and gives it a new password. */
export function RecoverPage() {
  const navigate = useNavigate()
  const [query] = useSearchParams()
  const { accounts: all, error: unlisted } = useAccounts()
  const accounts = all?.filter(({ server }) => !server)
  const [userId, setUserId] = useState(query.get('account'))
  const [words, setWords] = useState('')
  const { password, check, fields } = useNewPassword(
    'New password',
    'Your recovery key keeps working after this.',
  )
  const { saving, error, handleSubmit } = useDialogState({ isOpen: true })
  const account = accounts?.length === 1 ? accounts[0] : accounts?.find(account => account.userId === userId)

  const send = (event: FormEvent) => {
    event.preventDefault()
    if (!account || !check()) return
    void handleSubmit(async () => {
      await recover(account, words, password)
      await navigate('/hosts', { replace: true })
    })
  }

  const back = (
    <OtherWays>
      <Link to="/auth/sign-in">Back</Link>
    </OtherWays>
  )
  if (accounts?.length === 0)
    return (
      <AuthCard title="Recover your vault" text="There is no account without a server on this device.">
        {back}
      </AuthCard>
    )
  return (
    <AuthCard
      title={
        <>
          Recover <bdi>{account ? accountName(account) : 'your vault'}</bdi>
        </>
      }
      text="Enter the 24 words of your recovery key and choose a new password."
    >
      <form onSubmit={send} className="flex flex-col gap-4 short:gap-2" noValidate>
        {accounts && accounts.length > 1 && (
          <Field label="Account">
            <Select
              value={account?.userId ?? ''}
              placeholder="Choose"
              onChange={setUserId}
              options={accounts.map(account => ({ value: account.userId, label: accountName(account) }))}
            />
          </Field>
        )}
        <RecoveryWordsField value={words} onChange={setWords} />
        {fields}
        <ErrorLine>{error || unlisted}</ErrorLine>
        <Button type="submit" variant="primary" busy={saving} disabled={!account || !isRecoveryKey(words)}>
          Recover and unlock
        </Button>
      </form>
      {back}
    </AuthCard>
  )
}

export function RecoveryWordsField({ value, onChange }: { value: string; onChange: (text: string) => void }) {
  return (
    <Field label="Recovery key" hint={`${counted(recoveryWords(value).length, 'word')} of 24`}>
      <TextArea
        {...secretField}
        autoFocus
        value={value}
        onChange={event => onChange(event.target.value)}
        className="font-mono text-sm"
      />
    </Field>
  )
}

async function recover({ userId, autoUnlocks }: Account, words: string, newPassword: string) {
  const input = { userId, recoveryKeyMnemonic: recoveryWords(words).join(' '), newPassword }
  await callCommand('km_local_vault_recover', { input }).catch(failure => {
    throw new Error(errorText(failure) || 'The vault could not be recovered.')
  })
  markLocked(userId, false)
  if (autoUnlocks)
    await setAutoUnlock(userId, true).catch(failure =>
      console.error('[Local recover] Could not keep Auto-Unlock on:', failure),
    )
}
