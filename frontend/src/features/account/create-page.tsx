import { useState, type FormEvent } from 'react'
import { Link, useLocation, useNavigate, useSearchParams } from 'react-router'

import { Button } from '@/ui/button'
import { ErrorLine } from '@/ui/error-line'
import { Field, TextInput } from '@/ui/field'
import { Switch } from '@/ui/switch'
import { useDialogState } from '@/ui/use-dialog-state'

import { AuthCard, OtherWays } from './auth-card'
import { useNewPassword } from './new-password'
import { RecoveryKey } from './recovery-key'
import { useSigningIn } from './store'
import { useAccounts } from './use-accounts'
import { autoUnlockText, confirmRecovery, createAccount, rememberAutoUnlock } from './vaults'

/** Makes a vault that lives on this device alone. */
export function CreatePage() {
  const navigate = useNavigate()
  const { key: visit } = useLocation()
  const [made, setMade] = useState<{ userId: string; words?: string[] }>()
  const restores = useSearchParams()[0].has('restore')
  const finish = async () => navigate(restores ? '/settings/backup?import' : '/hosts', { replace: true })

  if (!made)
    return (
      <Details
        // Somebody can come back while this page still fades out, and then gets it again: the new `key` empties its
        // fields.
        key={visit}
        restores={restores}
        onCreate={async (name, password) => {
          const made = await createAccount(name, password)
          if (password === null) await finish()
          else setMade(made)
        }}
      />
    )
  const { userId, words } = made
  if (words)
    return (
      <RecoveryKeyCard
        words={words}
        isLocal
        onDone={async () => {
          await confirmRecovery(userId)
          setMade({ userId })
        }}
      />
    )
  return <AutoUnlockCard onAccept={() => rememberAutoUnlock(userId, true).then(finish)} onDecline={finish} />
}

function Details({
  restores,
  onCreate,
}: {
  /** The person makes this vault in order to restore a backup into it. */
  restores: boolean
  onCreate: (name: string, password: string | null) => Promise<void>
}) {
  const [name, setName] = useState('')
  const [isProtected, setProtected] = useState(true)
  const { password, check, fields } = useNewPassword(
    'Password',
    'It unlocks this account on this device. There is no server that could reset it.',
  )
  const { accounts } = useAccounts()
  const { saving, error, handleSubmit } = useDialogState({ isOpen: true })

  const create = (event: FormEvent) => {
    event.preventDefault()
    if (!isProtected || check()) void handleSubmit(() => onCreate(name, isProtected ? password : null))
  }

  return (
    <AuthCard
      title={restores ? 'Restore a backup' : 'Use velith without an account'}
      text={
        restores
          ? 'First make the vault that it goes into. It stays on this device. Then choose the file of the backup.'
          : 'Your vault stays on this device. Nothing is ever sent.'
      }
    >
      <form onSubmit={create} className="flex flex-col gap-4 short:gap-2" noValidate>
        <Field label="Name (optional)">
          <TextInput
            autoFocus
            value={name}
            maxLength={80}
            placeholder="e.g. Work laptop"
            onChange={event => setName(event.target.value)}
          />
        </Field>
        <label className="flex items-center justify-between gap-3">
          Protect with a password
          <Switch checked={isProtected} onChange={setProtected} />
        </label>
        {isProtected ? (
          fields
        ) : (
          <p className="text-sm text-muted-foreground">
            The vault opens without asking, for anyone who can use your user account on this computer. Its key
            stays in this device's keychain. You can set a password later in Settings › Security.
          </p>
        )}
        <ErrorLine>{error}</ErrorLine>
        <Button type="submit" variant="primary" busy={saving} className="mt-1">
          Create local account
        </Button>
      </form>
      <OtherWays>
        {restores ? (
          <Link to="/auth/local">Back</Link>
        ) : (
          accounts && accounts.length > 0 && <Link to="/auth/sign-in">Back</Link>
        )}
        {!restores && <Link to="/auth/local?restore">Restore a backup</Link>}
        {accounts && (
          <Link to="/auth/sign-in" onClick={() => useSigningIn.setState({ wantsSignIn: true })}>
            Sign in to an account
          </Link>
        )}
      </OtherWays>
    </AuthCard>
  )
}

export function RecoveryKeyCard({
  words,
  isLocal,
  replacesAnother,
  onDone,
}: {
  words: string[]
  isLocal?: boolean
  replacesAnother?: boolean
  onDone: () => Promise<void>
}) {
  const [isSaved, setSaved] = useState(false)
  const { saving, error, handleSubmit } = useDialogState({ isOpen: true })
  return (
    <AuthCard
      title="Your recovery key"
      text={`These 24 words open your vault if you forget your password. They are shown only now, and velith keeps no copy of them.${replacesAnother ? ' Words that you were shown before no longer work.' : ''}`}
    >
      <RecoveryKey words={words} isLocal={isLocal} isSaved={isSaved} onSaved={setSaved} />
      <ErrorLine>{error}</ErrorLine>
      <Button variant="primary" disabled={!isSaved} busy={saving} onClick={() => handleSubmit(onDone)}>
        Continue
      </Button>
    </AuthCard>
  )
}

export function AutoUnlockCard({
  note,
  onAccept,
  onDecline,
}: {
  note?: string
  onAccept: () => Promise<void>
  onDecline: () => Promise<void>
}) {
  const { saving, handleSubmit } = useDialogState({ isOpen: true })
  return (
    <AuthCard title="Auto-unlock" text={note ? `${autoUnlockText} ${note}` : autoUnlockText}>
      <div className="grid grid-cols-2 gap-2">
        <Button autoFocus disabled={saving} onClick={() => void onDecline()}>
          Ask for the password
        </Button>
        <Button variant="primary" busy={saving} onClick={() => handleSubmit(onAccept)}>
          Turn on auto-unlock
        </Button>
      </div>
    </AuthCard>
  )
}
