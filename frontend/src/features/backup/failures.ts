import { errorText } from '@/bridge'

const wrongAccountPassword = [
  'Wrong password',
  'Your password could not be confirmed',
  'This vault is protected by a password',
]

/** A handler that passes on a refusal of the back end in words that a person can act on. */
export function reworded(failure: unknown): never {
  if (wrongAccountPassword.includes(errorText(failure)))
    throw new Error('Your account password is incorrect.')
  throw failure
}
