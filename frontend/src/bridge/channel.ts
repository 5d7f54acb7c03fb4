import { shell } from './shell'

type Delivery<T> = { index: number; message: T } | { index: number; end: true }

/** A stream of messages from the back end to one call: pass it as one of the call's arguments. */
export class CommandChannel<T> {
  readonly #number: number
  readonly #early = new Map<number, T>()
  #expected = 0
  #end: number | undefined

  constructor(private readonly handler: (message: T) => void) {
    this.#number = shell().register((delivery: Delivery<T>) => this.#take(delivery))
  }

  toJSON(): string {
    return `__CHANNEL__:${this.#number}`
  }

  #take(delivery: Delivery<T>) {
    if ('end' in delivery) this.#end = delivery.index
    else this.#early.set(delivery.index, delivery.message)
    while (this.#early.has(this.#expected)) {
      const message = this.#early.get(this.#expected) as T
      this.#early.delete(this.#expected++)
      try {
        this.handler(message)
      } catch (failure) {
        queueMicrotask(() => {
          throw failure
        })
      }
    }
    if (this.#expected === this.#end) shell().unregister(this.#number)
  }
}
