import { useEffect, useState, type FormEvent } from 'react'
import { Link, useNavigate, useSearchParams } from 'react-router'

import { callCommand, errorText } from '@/bridge'
import { Button } from '@/ui/button'
import { ErrorLine } from '@/ui/error-line'
import { Field, PasswordInput, TextArea } from '@/ui/field'
import { Select } from '@/ui/select'

import { AuthCard } from './auth-card'
import { isRecoveryKey, passwordFault, recoveryWords, repeatFault } from './passwords'
import { accountName, type Account } from './store'
import { enter, listAccounts } from './vaults'

/** Opens a vault with its 24 words and gives it a new password. */
export function RecoverPage() {
  const navigate = useNavigate()
  const [query] = useSearchParams()
  const [accounts, setAccounts] = useState<Account[]>()
  const [userId, setUserId] = useState(query.get('account') ?? '')
  const [words, setWords] = useState('')
  const [password, setPassword] = useState('')
  const [repeated, setRepeated] = useState('')
  const [state, setState] = useState({ busy: false, error: '' })

  useEffect(() => {
    listAccounts().then(setAccounts, failure => setState({ busy: false, error: errorText(failure) }))
  }, [])

  const account =
    accounts?.find(account => account.userId === userId) ?? (accounts?.length === 1 ? accounts[0] : undefined)
  const isComplete =
    account && isRecoveryKey(words) && !passwordFault(password) && !repeatFault(password, repeated)

  const submit = async (event: FormEvent) => {
    event.preventDefault()
    if (!isComplete || state.busy) return
    setState({ busy: true, error: '' })
    try {
      await callCommand('km_local_vault_recover', {
        input: {
          userId: account.userId,
          recoveryKeyMnemonic: recoveryWords(words).join(' '),
          newPassword: password,
        },
      })
      await enter({ ...account, hasPassword: true })
      await navigate('/hosts', { replace: true })
    } catch (failure) {
      setState({ busy: false, error: errorText(failure) || 'The vault could not be recovered.' })
    }
  }

  if (accounts?.length === 0)
    return <AuthCard title="Recover your vault" text="There is no account without a server on this device." />
  return (
    <AuthCard
      title={`Recover ${account ? accountName(account) : 'your vault'}`}
      text="Enter the 24 words of your recovery key and choose a new password."
    >
      <form onSubmit={event => void submit(event)} className="flex flex-col gap-4" noValidate>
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
        <Field label="Recovery key">
          <TextArea
            autoFocus
            value={words}
            onChange={event => setWords(event.target.value)}
            className="font-mono"
          />
        </Field>
        <Field
          label="New password"
          hint="Your recovery key keeps working after this."
          error={password ? passwordFault(password) : ''}
        >
          <PasswordInput value={password} onChange={event => setPassword(event.target.value)} />
        </Field>
        <Field label="Confirm new password" error={repeated ? repeatFault(password, repeated) : ''}>
          <PasswordInput value={repeated} onChange={event => setRepeated(event.target.value)} />
        </Field>
        <ErrorLine>{state.error}</ErrorLine>
        <Button type="submit" variant="primary" busy={state.busy} disabled={!isComplete}>
          Recover and unlock
        </Button>
      </form>
      <Link to="/auth/sign-in" className="self-center text-sm text-muted-foreground hover:text-foreground">
        Back
      </Link>
    </AuthCard>
  )
}
