const encoder = new TextEncoder()

/**
 * What is typed into one session. Nothing orders two calls that are under way at once, so there is one at a time,
 * and what is typed meanwhile goes with the next.
 */
export class Typing {
  #waiting = ''
  #isSending = false

  constructor(private readonly send: (bytes: number[]) => Promise<unknown>) {}

  type(text: string) {
    this.#waiting += text
    if (!this.#isSending) void this.#run()
  }

  async #run() {
    this.#isSending = true
    while (this.#waiting) {
      const bytes = encoder.encode(this.#waiting)
      this.#waiting = ''
      try {
        await this.send([...bytes])
      } catch {
        this.#waiting = '' // the session has ended, and says so itself
      }
    }
    this.#isSending = false
  }
}
