import { useState } from 'react'

import { Field, PasswordInput } from '@/ui/field'
import { useLeftFields } from '@/ui/use-left-fields'

import { passwordFault, repeatFault } from './passwords'

const accountRules = { passwordFault, repeatFault }

/** The two fields in which a password is chosen. */
export function useNewPassword(
  label: string,
  hint?: string,
  { passwordFault, repeatFault } = accountRules,
  repeatLabel = `Confirm ${label.toLowerCase()}`,
) {
  const [password, setPassword] = useState('')
  const [repeated, setRepeated] = useState('')
  const { leave, shown, refuse } = useLeftFields()
  const faults = { password: passwordFault(password), repeated: repeatFault(password, repeated) }
  const isGood = !faults.password && !faults.repeated
  return {
    password,
    isGood,
    /** Whether the password will do. When it won't, the fields say why. */
    check() {
      if (!isGood) refuse()
      return isGood
    },
    fields: (
      <>
        <Field label={label} hint={hint} error={shown('password', faults.password)}>
          <PasswordInput
            value={password}
            onChange={event => setPassword(event.target.value)}
            onBlur={() => password && leave('password')}
          />
        </Field>
        <Field label={repeatLabel} error={shown('repeated', faults.repeated)}>
          <PasswordInput
            value={repeated}
            onChange={event => setRepeated(event.target.value)}
            onBlur={() => repeated && leave('repeated')}
          />
        </Field>
      </>
    ),
  }
}
