import { errorText } from '@/bridge'
import { isAboutAccountPassword } from '@/bridge/failure-texts'

/** A handler that passes on a refusal of the back end in words that a person can act on. */
export function reworded(failure: unknown): never {
  if (isAboutAccountPassword(errorText(failure))) throw new Error('Your account password is incorrect.')
  throw failure
}
