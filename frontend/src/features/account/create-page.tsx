import { ArrowLeft, Copy } from 'lucide-react'
import { useState, type FormEvent } from 'react'
import { Link, useNavigate } from 'react-router'

import { callCommand, errorText } from '@/bridge'
import { Button } from '@/ui/button'
import { Checkbox } from '@/ui/checkbox'
import { ErrorLine } from '@/ui/error-line'
import { Field, PasswordInput, TextInput } from '@/ui/field'
import { reportFailure, toast } from '@/ui/notices'
import { Switch } from '@/ui/switch'
import { useSubmission } from '@/ui/use-submission'

import { AuthCard } from './auth-card'
import { passwordFault, repeatFault } from './passwords'
import type { Account } from './store'
import { confirmRecovery, createAccount, enter, rememberAutoUnlock } from './vaults'

const deviceIsFull = 'This device already holds two accounts. Delete one of them in its settings first.'

/** Makes a vault that lives on this device alone. */
export function CreatePage() {
  const navigate = useNavigate()
  const [made, setMade] = useState<{ account: Account; words: string[] }>()
  const [isSaved, setSaved] = useState(false)
  const finish = async (account: Account) => {
    await enter(account)
    await navigate('/hosts', { replace: true })
  }
  if (made && isSaved)
    return (
      <AutoUnlockCard
        onChosen={async on => {
          if (on) await rememberAutoUnlock(made.account.userId, true)
          await finish(made.account)
        }}
      />
    )
  return made ? (
    <RecoveryKeyCard
      words={made.words}
      onDone={async () => {
        await confirmRecovery(made.account.userId)
        setSaved(true)
      }}
    />
  ) : (
    <Details
      onMade={async made => {
        if (made.account.hasPassword) setMade(made)
        else await finish(made.account)
      }}
    />
  )
}

function Details({ onMade }: { onMade: (made: { account: Account; words: string[] }) => Promise<void> }) {
  const [name, setName] = useState('')
  const [isProtected, setProtected] = useState(true)
  const [password, setPassword] = useState('')
  const [repeated, setRepeated] = useState('')
  const [left, setLeft] = useState({ password: false, repeated: false })
  const { busy, error, submit } = useSubmission()

  const create = (event: FormEvent) => {
    event.preventDefault()
    if (isProtected && (passwordFault(password) || repeatFault(password, repeated)))
      return setLeft({ password: true, repeated: true })
    submit(async () => {
      try {
        await onMade(await createAccount(name, isProtected ? password : null))
      } catch (failure) {
        const text = errorText(failure)
        throw text.includes('account_limit_reached')
          ? deviceIsFull
          : text || 'The account could not be created.'
      }
    })
  }

  return (
    <AuthCard
      title="Use velith without an account"
      text="Your vault stays on this device. Nothing is ever sent."
    >
      <form onSubmit={create} className="flex flex-col gap-4" noValidate>
        <Field label="Name (optional)">
          <TextInput
            autoFocus
            value={name}
            maxLength={80}
            placeholder="e.g. Work laptop"
            onChange={event => setName(event.target.value)}
          />
        </Field>
        <div className="flex items-center justify-between gap-3">
          <span id="protect">Protect with a password</span>
          <Switch label="Protect with a password" checked={isProtected} onChange={setProtected} />
        </div>
        {isProtected ? (
          <>
            <Field
              label="Password"
              hint="It unlocks this account on this device. There is no server that could reset it."
              error={left.password ? passwordFault(password) : ''}
            >
              <PasswordInput
                value={password}
                onChange={event => setPassword(event.target.value)}
                onBlur={() => setLeft(left => ({ ...left, password: password !== '' }))}
              />
            </Field>
            <Field label="Confirm password" error={left.repeated ? repeatFault(password, repeated) : ''}>
              <PasswordInput
                value={repeated}
                onChange={event => setRepeated(event.target.value)}
                onBlur={() => setLeft(left => ({ ...left, repeated: repeated !== '' }))}
              />
            </Field>
          </>
        ) : (
          <p className="text-sm text-muted-foreground">
            The vault opens without asking, for anyone who can use your user account on this computer. Its key
            stays in this device's keychain. You can set a password later in Settings › Security.
          </p>
        )}
        <ErrorLine>{error}</ErrorLine>
        <Button type="submit" variant="primary" busy={busy}>
          Create local account
        </Button>
      </form>
      <Link
        to="/auth/sign-in"
        className="flex items-center gap-1 self-center text-sm text-muted-foreground hover:text-foreground"
      >
        <ArrowLeft size={14} aria-hidden />
        Back
      </Link>
    </AuthCard>
  )
}

function AutoUnlockCard({ onChosen }: { onChosen: (on: boolean) => Promise<void> }) {
  const [state, setState] = useState<{ busy?: boolean; error?: string }>({})
  const choose = (on: boolean) => async () => {
    setState({ busy: on })
    await onChosen(on).catch(failure => setState({ error: errorText(failure) }))
  }
  return (
    <AuthCard
      title="Auto-unlock"
      text="Keep this account's key in the device's secure keychain, so its vault opens without the password when velith starts."
    >
      <ErrorLine>{state.error}</ErrorLine>
      <div className="flex flex-col gap-2">
        <Button variant="primary" busy={state.busy === true} onClick={() => void choose(true)()}>
          Turn on auto-unlock
        </Button>
        <Button variant="ghost" busy={state.busy === false} onClick={() => void choose(false)()}>
          Ask for the password
        </Button>
      </div>
    </AuthCard>
  )
}

/** The words, once. */
export function RecoveryKey({ words }: { words: string[] }) {
  const text = words.join(' ')
  return (
    <>
      <ol
        aria-label="Recovery key"
        className="grid grid-cols-4 gap-x-3 gap-y-1 rounded-md border border-input bg-muted p-3 font-mono text-sm select-text"
      >
        {words.map((word, i) => (
          <li key={i} className="flex gap-1.5">
            <span className="w-4 text-right text-muted-foreground select-none">{i + 1}</span>
            {word}
          </li>
        ))}
      </ol>
      <div className="flex gap-2">
        <Button
          icon={Copy}
          onClick={() =>
            callCommand('plugin:clipboard-manager|write_secret', { text }).then(
              () => toast.success('Recovery key copied'),
              reportFailure('Could not copy the secret'),
            )
          }
        >
          Copy
        </Button>
      </div>
    </>
  )
}

function RecoveryKeyCard({ words, onDone }: { words: string[]; onDone: () => Promise<void> }) {
  const [isSaved, setSaved] = useState(false)
  const { busy, error, submit } = useSubmission()
  return (
    <AuthCard
      title="Your recovery key"
      text="These 24 words open your vault if you forget your password. They are shown only now, and velith keeps no copy of them."
    >
      <RecoveryKey words={words} />
      <Checkbox checked={isSaved} onChange={setSaved}>
        I have saved my recovery key.
      </Checkbox>
      <ErrorLine>{error}</ErrorLine>
      <Button variant="primary" disabled={!isSaved} busy={busy} onClick={() => submit(onDone)}>
        Continue
      </Button>
    </AuthCard>
  )
}
