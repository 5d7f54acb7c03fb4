// The screens that take a code from a mail or from a second factor.
import { useState } from 'react'
import { Navigate, useLocation, useNavigate, useSearchParams } from 'react-router'

import { errorText } from '@/bridge'
import { EmailField } from '@/ui/field'
import { useLeftFields } from '@/ui/use-left-fields'

import { AuthCard } from '@/features/account/auth-card'
import { CodeField, isCode, ResendCode, unsentCode } from '@/features/account/auth-fields'
import { useNewPassword } from '@/features/account/new-password'
import { finishSignIn, signInWithPassword, withQuery } from '@/features/account/sign-in'
import {
  emailFault,
  normalEmail,
  resetPassword,
  sendCode,
  verifyEmail,
  verifySecondFactor,
} from '@/features/server/auth'
import { withExchange } from '@/features/server/opaque'

import { signInPath, suspendActiveAccount } from '../account/leaving'
import { Back, OnServer, PasswordFirst, StepForm, useOnArrival, useStep } from './steps'

const sentTo = (email: string) => (
  <>
    Enter the code sent to <bdi>{email}</bdi>.
  </>
)

export function VerifyEmailPage() {
  const email = useSearchParams()[0].get('email')
  const [code, setCode] = useState('')
  const step = useStep()
  const { flow } = step
  const send = () => sendCode(email!, 'email-verification')
  useOnArrival(email && flow, () => void send().catch(failure => step.setError(unsentCode(failure))))

  const title = 'Verify your email'
  if (!email) return <Navigate to={signInPath} replace />
  if (!flow) return <PasswordFirst title={title} email={email} step={step} wayOut={<Back />} />
  return (
    <AuthCard title={title} text={sentTo(email)}>
      <StepForm
        step={step}
        button="Verify and continue"
        isReady={isCode(code)}
        onSubmit={() => step.go(async () => finishSignIn((await verifyEmail(email, code)).id, flow))}
        below={<ResendCode send={send} onError={step.setError} />}
      >
        <CodeField value={code} onChange={setCode} />
      </StepForm>
      <Back />
    </AuthCard>
  )
}

export function SecondFactorPage() {
  const navigate = useNavigate()
  const pending = useSearchParams()[0].get('pending')
  const [code, setCode] = useState('')
  const step = useStep()
  if (!pending) return <Navigate to={signInPath} replace />

  const verify = async () => {
    const { id, email } = await verifySecondFactor(pending, code)
    const toForm = (error?: string) => navigate(signInPath, { replace: true, state: { email, error } })
    // After a sign-in link no password was typed yet: there is no `flow`, and the form asks for the password.
    return step.flow ? finishSignIn(id, step.flow).catch(failure => toForm(errorText(failure))) : toForm()
  }
  return (
    <AuthCard title="Confirm that it is you" text="This account asks for a second factor. Enter its code.">
      <StepForm
        step={step}
        button="Verify and continue"
        isReady={isCode(code)}
        onSubmit={() => step.go(verify)}
      >
        <CodeField value={code} onChange={setCode} />
      </StepForm>
      <Back />
    </AuthCard>
  )
}

export function ForgotPasswordPage() {
  const [email, setEmail] = useState<string>(useLocation().state?.email ?? '')
  const { shown, refuse } = useLeftFields()
  const step = useStep()
  const send = async () => {
    await suspendActiveAccount()
    await sendCode(normalEmail(email), 'forget-password')
    return withQuery('/auth/reset-password', { email: normalEmail(email) })
  }
  return (
    <AuthCard title="Forgot your password?" text={<OnServer />}>
      <p className="text-center text-balance">
        You will need your 24 recovery words. Without them your vault can't be opened after a reset, on any
        device.
      </p>
      <StepForm
        step={step}
        button="Send code"
        onSubmit={() => (emailFault(email) ? refuse() : step.go(send))}
      >
        <EmailField autoFocus value={email} onChange={setEmail} error={shown('email', emailFault(email))} />
      </StepForm>
      <Back />
    </AuthCard>
  )
}

export function ResetPasswordPage() {
  const navigate = useNavigate()
  const email = useSearchParams()[0].get('email')
  const [code, setCode] = useState('')
  const { password, check, fields } = useNewPassword('New password')
  const step = useStep()
  if (!email) return <Navigate to="/auth/forgot-password" replace />

  const reset = () =>
    withExchange(async () => {
      await resetPassword(email, code, password)
      // The code works only once, so after a failure the person tries again in the sign-in form.
      return signInWithPassword(email, password).catch(failure =>
        navigate(signInPath, {
          replace: true,
          state: { email, error: `Your new password is set. ${errorText(failure)}` },
        }),
      )
    })
  return (
    <AuthCard
      title="Choose a new password"
      text={
        <>
          {sentTo(email)} <OnServer />
        </>
      }
    >
      <StepForm
        step={step}
        button="Set new password"
        isReady={isCode(code)}
        onSubmit={() => check() && step.go(reset)}
        below={<ResendCode send={() => sendCode(email, 'forget-password')} onError={step.setError} />}
      >
        <CodeField value={code} onChange={setCode} />
        {fields}
      </StepForm>
      <Back />
    </AuthCard>
  )
}
