import { useState } from 'react'
import { Navigate } from 'react-router'

import { EmailField, Field, TextInput } from '@/ui/field'
import { useLeftFields } from '@/ui/use-left-fields'

import { AuthCard } from '@/features/account/auth-card'
import { TermsNotice } from '@/features/account/auth-fields'
import { useNewPassword } from '@/features/account/new-password'
import { signInWithPassword } from '@/features/account/sign-in'
import { useCurrentServer } from '@/features/server/address'
import { emailFault, normalEmail, signUp } from '@/features/server/auth'
import { withExchange } from '@/features/server/opaque'
import { WrongPasswordError } from '@/features/server/request'

import { suspendActiveAccount } from '../account/leaving'
import { Back, OnServer, StepForm, useStep } from './steps'

export function SignUpPage() {
  const server = useCurrentServer()
  const [name, setName] = useState('')
  const [email, setEmail] = useState('')
  const { password, check, fields } = useNewPassword(
    'Password',
    'It opens your vault. The server never learns it.',
  )
  const { shown, refuse } = useLeftFields()
  const step = useStep()
  if (!server) return <Navigate to="/auth/backend?returnTo=/auth/sign-up" replace />

  const submit = () => {
    const isGood = check()
    if (emailFault(email)) refuse()
    else if (isGood) void step.go(() => createAccount(name.trim(), normalEmail(email), password))
  }
  return (
    <AuthCard title="Create an account" text={<OnServer returnTo="/auth/sign-up" />}>
      <StepForm step={step} button="Create account" onSubmit={submit}>
        <Field label="Name (optional)">
          <TextInput autoFocus value={name} maxLength={80} onChange={event => setName(event.target.value)} />
        </Field>
        <EmailField value={email} onChange={setEmail} error={shown('email', emailFault(email))} />
        {fields}
        <TermsNotice server={server} />
      </StepForm>
      <Back />
    </AuthCard>
  )
}

const createAccount = (name: string, email: string, password: string) =>
  withExchange(async () => {
    await suspendActiveAccount()
    await signUp({ name, email, password })
    return signInWithPassword(email, password).catch(failure => {
      throw failure instanceof WrongPasswordError
        ? new Error('This email already has an account. Sign in to it.')
        : failure
    })
  })
