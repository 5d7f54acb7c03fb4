import { useNavigate, useSearchParams } from 'react-router'

import { AuthCard } from '@/features/account/auth-card'
import { checkAnew } from '@/features/server/compatibility'
import { useServerForm } from '@/features/server/server-form'

import { signInPath, suspendActiveAccount } from '../account/leaving'
import { Back, StepForm, useStep } from './steps'

export function ServerPage() {
  const returnTo = useSearchParams()[0].get('returnTo')
  const { fields, note, choose } = useServerForm()
  const navigate = useNavigate()
  const step = useStep()
  const submit = () =>
    step.go(async () => {
      await suspendActiveAccount()
      if (!(await choose())) return
      await checkAnew()
      if (returnTo === '/auth/sign-up') return returnTo
      await navigate(signInPath, { replace: true, state: { hasChosenServer: true } })
    })
  return (
    <AuthCard title="Your server">
      <StepForm step={step} button="Use this server" onSubmit={submit}>
        {fields}
      </StepForm>
      {note && <p className="text-center text-sm text-balance text-muted-foreground">{note}</p>}
      <Back />
    </AuthCard>
  )
}
