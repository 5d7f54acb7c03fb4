import { useState } from 'react'

import { EmailField, Field, PasswordInput } from '@/ui/field'
import { useLeftFields } from '@/ui/use-left-fields'

import { signInWithPassword } from '@/features/account/sign-in'
import { emailFault, normalEmail } from '@/features/server/auth'

import { suspendActiveAccount } from '../account/leaving'
import { StepForm, useStep } from './steps'

/** `error` comes from the step that led here, and shows until the first try. */
export function SignInForm(given: { email: string; error?: string; autoFocus: boolean }) {
  const [email, setEmail] = useState(given.email)
  const [password, setPassword] = useState('')
  const [hasTried, setTried] = useState(false)
  const { shown, refuse } = useLeftFields()
  const step = useStep()

  const submit = () => {
    if (emailFault(email) || !password) return refuse()
    setTried(true)
    void step.go(async () => {
      await suspendActiveAccount()
      return signInWithPassword(normalEmail(email), password)
    })
  }

  return (
    <StepForm
      step={hasTried ? step : { ...step, error: given.error ?? '' }}
      button="Sign in"
      onSubmit={submit}
    >
      <EmailField
        autoFocus={given.autoFocus && !given.email}
        value={email}
        onChange={setEmail}
        error={shown('email', emailFault(email))}
      />
      <Field label="Password" error={shown('password', password ? '' : 'Enter your password.')}>
        <PasswordInput
          autoFocus={given.autoFocus && given.email !== ''}
          value={password}
          onChange={event => setPassword(event.target.value)}
        />
      </Field>
    </StepForm>
  )
}
