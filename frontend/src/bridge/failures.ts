import { meansMalformed, withoutKind } from './failure-texts'

/** Thrown by an operation during which another account was opened. The person needn't be told. */
export class AccountChangedError extends Error {
  constructor(operation: string) {
    super(`Account changed during ${operation}`)
    this.name = 'AccountChangedError'
  }
}

/** Whether the back end refused a call because an argument has another type than it should: it is for the log. */
export const isMalformed = (failure: unknown) => typeof failure === 'string' && meansMalformed(failure)

/** The back end rejects with plain texts, the page's own code with error objects. */
export function errorText(failure: unknown): string {
  if (isMalformed(failure)) {
    console.warn('[Bridge] A call was refused:', failure)
    return "A part of this can't be read."
  }
  return failure instanceof Error ? failure.message : String(failure)
}

/** What stands below a title such as "Could not delete 1 item". */
export const reasonOf = (failure: unknown): string => withoutKind(errorText(failure))
