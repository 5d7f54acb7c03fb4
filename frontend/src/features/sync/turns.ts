import { AccountChangedError } from '@/bridge'

/** Work on something that a server keeps, one piece at a time, and reading it anew after each. */
export class Turns {
  #last: Promise<unknown> = Promise.resolve()
  #waiting: Promise<void> | undefined

  constructor(private readonly read: () => Promise<void>) {}

  /** Reads anew afterwards, however the work ends. */
  change<T>(work: () => Promise<T>): Promise<T> {
    return this.#take(() =>
      work().finally(() =>
        this.read().catch(
          failure =>
            failure instanceof AccountChangedError || console.warn('[Sync] Could not read anew:', failure),
        ),
      ),
    )
  }

  /** All who ask while a reading waits for its turn get that one. */
  refresh(): Promise<void> {
    return (this.#waiting ??= this.#take(() => {
      this.#waiting = undefined
      return this.read()
    }))
  }

  #take<T>(work: () => Promise<T>): Promise<T> {
    const result = this.#last.then(work)
    this.#last = result.catch(() => {})
    return result
  }
}
