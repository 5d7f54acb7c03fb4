// What the steps of a sign-in share: each does its work and is told the address of the next.
import { useEffect, useRef, useState, type FormEvent, type ReactNode } from 'react'
import { Link, useNavigate, useSearchParams } from 'react-router'

import { callCommand } from '@/bridge'
import { Button } from '@/ui/button'
import { ErrorLine } from '@/ui/error-line'
import { Field, PasswordInput } from '@/ui/field'
import { Spinner } from '@/ui/spinner'
import { useDialogState } from '@/ui/use-dialog-state'

import { AuthCard, OtherWays } from '@/features/account/auth-card'
import { signInWithPassword } from '@/features/account/sign-in'
import { useSigningIn } from '@/features/account/store'
import { wrongPassword } from '@/features/account/vaults'
import { serverName, useCurrentServer } from '@/features/server/address'
import type { User } from '@/features/server/store'

import { signInPath, signOutAndCleanup } from '../account/leaving'
import { signingOut, useClosingQuestion } from '../account/open-work'

/**
 * `flow` is the id of the sign-in from the page's address. It is undefined if the back end no longer keeps the export
 * key of that sign-in.
 */
export function useStep() {
  const navigate = useNavigate()
  const named = useSearchParams()[0].get('flow')
  const isWaiting = useSigningIn(({ flowId }) => flowId === named)
  const [inUse, setInUse] = useState<string | null>(null)
  const { handleSubmit, ...state } = useDialogState({ isOpen: true })
  const flow = named && (isWaiting || inUse === named) ? named : undefined
  const go = (work: () => Promise<string | void>) =>
    handleSubmit(async () => {
      setInUse(flow ?? null)
      try {
        const next = await work()
        if (next) await navigate(next, { replace: true })
      } catch (failure) {
        setInUse(null)
        throw failure
      }
    })
  return { ...state, flow, go }
}

export type Step = ReturnType<typeof useStep>

/** The user who is signing in. A screen that fades after a sign-out still shows them. After a reload there is none. */
export function useUser() {
  const now = useSigningIn(({ user }) => user)
  const [last, setLast] = useState(now)
  if (now && now !== last) setLast(now)
  return now ?? last
}

/** Runs the action once for each `key`, also in the development build, which runs every effect twice. */
export function useOnArrival(key: string | null | undefined, action: () => void) {
  const done = useRef<string>(null)
  useEffect(() => {
    if (!key || done.current === key) return
    done.current = key
    action()
  }, [key])
}

export function StepForm({
  step,
  button,
  isReady = true,
  onSubmit,
  children,
  below,
}: {
  step: Step
  button: string
  isReady?: boolean
  onSubmit: () => void
  children?: ReactNode
  below?: ReactNode
}) {
  const submit = (event: FormEvent) => {
    event.preventDefault()
    onSubmit()
  }
  return (
    <form onSubmit={submit} className="flex flex-col gap-4 short:gap-2" noValidate>
      {children}
      <ErrorLine>{step.error}</ErrorLine>
      <div className="flex flex-col gap-2">
        <Button type="submit" variant="primary" busy={step.saving} disabled={!isReady}>
          {button}
        </Button>
        {below}
      </div>
    </form>
  )
}

export function Working({ children }: { children: ReactNode }) {
  return (
    <p role="status" className="flex items-center justify-center gap-2 text-muted-foreground">
      <Spinner />
      {children}
    </p>
  )
}

/** Names the server wherever a password for it is typed. */
export function OnServer({ returnTo }: { returnTo?: string }) {
  const server = useCurrentServer()
  if (!server) return null
  return (
    <>
      On <bdi className="wrap-anywhere text-foreground">{serverName(server)}</bdi>.{' '}
      {returnTo && (
        <Link
          to={`/auth/backend?returnTo=${returnTo}`}
          className="rounded-sm whitespace-nowrap underline underline-offset-4 hover:text-foreground"
        >
          Change server
        </Link>
      )}
    </>
  )
}

/**
 * Asks for the password on a screen that needs an export key and has none. Without `onPassword` this signs in again,
 * which leads back to the screen.
 */
export function PasswordFirst({
  title,
  email,
  step,
  onPassword = password => signInWithPassword(email, password),
  wayOut,
}: {
  title: string
  email: string
  step: Step
  onPassword?: (password: string) => Promise<string | void>
  wayOut: ReactNode
}) {
  const [password, setPassword] = useState('')
  return (
    <AuthCard
      title={title}
      text={
        <>
          Enter the password of <bdi>{email}</bdi> to go on. <OnServer />
        </>
      }
    >
      <StepForm
        step={step}
        button="Continue"
        isReady={password !== ''}
        onSubmit={() =>
          step.go(() => onPassword(password).catch(wrongPassword('Incorrect password. Please try again.')))
        }
      >
        <Field label="Password">
          <PasswordInput autoFocus value={password} onChange={event => setPassword(event.target.value)} />
        </Field>
      </StepForm>
      {wayOut}
    </AuthCard>
  )
}

/** Gives up a sign-in that has begun: the back end then needn't keep its export key. */
export function Back() {
  const flowId = useSearchParams()[0].get('flow')
  return (
    <OtherWays>
      <Link
        to={signInPath}
        onClick={() => flowId && void callCommand('pending_export_key_clear', { flowId }).catch(() => {})}
      >
        Back
      </Link>
    </OtherWays>
  )
}

/** New terms can come while the vault is open: then it asks about what would end. */
export function SignOut({ user }: { user: User }) {
  const navigate = useNavigate()
  const { ask, dialog } = useClosingQuestion()
  return (
    <>
      <OtherWays>
        <button
          type="button"
          onClick={() => ask({ ...signingOut, run: () => signOutAndCleanup(navigate, user.id) })}
        >
          Sign out
        </button>
      </OtherWays>
      {dialog}
    </>
  )
}
