import { AccountChangedError } from '@/bridge'

/** Changes something that a server keeps, one change after the other, and reads it anew after each. */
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

  /** Reads anew. All who ask while such a reading waits for its turn share it. */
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
