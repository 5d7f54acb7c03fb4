/** What is left of an operation when another account was opened meanwhile. Nobody needs to hear of it. */
export class AccountChangedError extends Error {
  constructor(operation: string) {
    super(`Account changed during ${operation}`)
    this.name = 'AccountChangedError'
  }
}

/** The back end rejects with plain texts, the page's own code with error objects. */
export function errorText(failure: unknown): string {
  return failure instanceof Error ? failure.message : String(failure)
}
