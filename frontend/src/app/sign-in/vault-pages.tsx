// The screens that come after the sign-in to the server and before the open vault. Each is about the user whom the
// sign-in or the guard has found. After a reload that user isn't known, and the guard finds out anew which screen comes
// next.
import { ExternalLink } from 'lucide-react'
import { useState, type ComponentType } from 'react'
import { Navigate, useNavigate, useSearchParams } from 'react-router'

import { callCommand, errorText } from '@/bridge'
import { asksForPassword } from '@/bridge/failure-texts'
import { Button } from '@/ui/button'
import { reportFailure } from '@/ui/notices'

import { AuthCard } from '@/features/account/auth-card'
import { AutoUnlockCard, RecoveryKeyCard } from '@/features/account/create-page'
import { isRecoveryKey } from '@/features/account/passwords'
import { RecoveryWordsField } from '@/features/account/recover-page'
import {
  confirmRecoveryKey,
  newRecoveryKey,
  recoverVault,
  setUpEncryption,
  type MadeRecoveryKey,
} from '@/features/account/server-keys'
import { finishSignIn, home, lastStep, takeTypedPassword } from '@/features/account/sign-in'
import { rememberAutoUnlock, withoutAutoUnlock } from '@/features/account/vaults'
import { ask, hasCode } from '@/features/server/request'
import { checkTermsStatus, needsRecovery, type Terms } from '@/features/server/session'
import { useServerStore, type User } from '@/features/server/store'

import { OnServer, PasswordFirst, SignOut, StepForm, useOnArrival, useStep, useUser, Working } from './steps'

const withUser = (Page: ComponentType<{ user: User }>) =>
  function WithUser() {
    const user = useUser()
    return user ? <Page user={user} /> : <Navigate to={home} replace />
  }

export const TermsPage = withUser(({ user }) => {
  const [terms, setTerms] = useState<Terms>()
  const step = useStep()
  const load = () => checkTermsStatus(user.id).then(setTerms)
  useOnArrival(user.id, () => void step.go(load))

  const accept = async () => {
    await ask('/api/account/terms', { userId: user.id, body: { version: terms!.version } })
    useServerStore.setState({ termsRequired: false })
    return step.flow ? finishSignIn(user.id, step.flow) : home
  }
  // Only web addresses may be opened: the server chose this one, and the desktop hands other kinds to other programs.
  const url = URL.parse(String(terms?.url))
  const read = () =>
    callCommand('plugin:opener|open_url', { url: url!.href }).catch(reportFailure('Could not open the terms'))
  return (
    <AuthCard
      title="Terms of service"
      text={
        <>
          The server asks you to accept its terms before you go on. <OnServer />
        </>
      }
    >
      <StepForm
        step={step}
        button={terms || !step.error ? 'Accept and continue' : 'Try again'}
        onSubmit={() => step.go(terms ? accept : load)}
      >
        <Button
          icon={ExternalLink}
          disabled={!/^https?:$/.test(url?.protocol ?? '')}
          onClick={() => void read()}
        >
          Read the terms
        </Button>
      </StepForm>
      <SignOut user={user} />
    </AuthCard>
  )
})

export const EncryptionSetupPage = withUser(({ user }) => {
  const step = useStep()
  const { flow } = step
  const setUp = () =>
    step.go(async () => {
      await setUpEncryption(user.id, flow!)
      return finishSignIn(user.id, flow!)
    })
  // If this page has just asked for the password, that sign-in has to end before the set-up begins.
  useOnArrival(step.saving ? undefined : flow, setUp)

  const title = 'Setting up your vault'
  if (!flow)
    return <PasswordFirst title={title} email={user.email} step={step} wayOut={<SignOut user={user} />} />
  return (
    <AuthCard title={title} text="Its keys are made on this device. The server gets them only sealed.">
      {step.error ? (
        <>
          <StepForm step={step} button="Try again" onSubmit={setUp} />
          <SignOut user={user} />
        </>
      ) : (
        <Working>Making your keys…</Working>
      )}
    </AuthCard>
  )
})

export const RecoveryKeyPage = withUser(({ user }) => {
  const navigate = useNavigate()
  const setupFlowId = useSearchParams()[0].get('flow')
  const [made, setMade] = useState<MadeRecoveryKey>()
  const [needsPassword, setNeedsPassword] = useState(!setupFlowId)
  const step = useStep()
  useOnArrival(setupFlowId, () => {
    const password = takeTypedPassword()
    newRecoveryKey(user, password === undefined ? { setupFlowId: setupFlowId! } : { password }).then(
      setMade,
      failure => {
        setNeedsPassword(true)
        const wantsPassword = hasCode(failure, 'STEP_UP_REQUIRED') || asksForPassword(errorText(failure))
        if (!wantsPassword) step.setError(errorText(failure))
      },
    )
  })

  if (made)
    return (
      <RecoveryKeyCard
        words={made.words}
        replacesAnother={made.replacesAnother}
        onDone={async () => {
          await confirmRecoveryKey(user.id, made.blob)
          await navigate(lastStep(user.id), { replace: true })
        }}
      />
    )
  const title = 'Create your recovery key'
  if (needsPassword)
    return (
      <PasswordFirst
        title={title}
        email={user.email}
        step={step}
        onPassword={password => newRecoveryKey(user, { password }).then(setMade)}
        wayOut={<SignOut user={user} />}
      />
    )
  return (
    <AuthCard title={title}>
      <Working>Making your recovery key…</Working>
    </AuthCard>
  )
})

export const AutoUnlockPage = withUser(({ user }) => {
  const navigate = useNavigate()
  const answer = (on: boolean) => async () => {
    await rememberAutoUnlock(user.id, on)
    await navigate(home, { replace: true })
  }
  return <AutoUnlockCard note={withoutAutoUnlock} onAccept={answer(true)} onDecline={answer(false)} />
})

export const DecryptVaultPage = withUser(({ user }) => {
  const [words, setWords] = useState('')
  const step = useStep()
  const { flow } = step
  const title = 'Recover your vault'
  if (!flow)
    return <PasswordFirst title={title} email={user.email} step={step} wayOut={<SignOut user={user} />} />

  const recover = async () => {
    // The server may have completed an earlier try whose answer was lost. Then nothing is left to recover.
    if (await needsRecovery(user.id)) await recoverVault(user.id, flow, words)
    return finishSignIn(user.id, flow)
  }
  return (
    <AuthCard
      title={title}
      text="Your password was reset. Enter the 24 words of your recovery key to open the vault with the new one."
    >
      <StepForm
        step={step}
        button="Recover and unlock"
        isReady={isRecoveryKey(words)}
        onSubmit={() => step.go(recover)}
      >
        <RecoveryWordsField value={words} onChange={setWords} />
      </StepForm>
      <SignOut user={user} />
    </AuthCard>
  )
})
