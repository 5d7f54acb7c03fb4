const encoder = new TextEncoder()

/**
 * How many of the terminal's answers to a program may wait. A program can ask for all 256 colours at once, but one with
 * more answers waiting doesn't read them.
 */
const mostUnread = 2000

/**
 * What is typed into one session. Nothing orders two calls that are under way at once, so there is one at a time,
 * and what is typed meanwhile goes with the next.
 */
export class Typing {
  #waiting: Uint8Array[] = []
  #isSending = false

  constructor(private readonly send: (bytes: number[]) => Promise<unknown>) {}

  /**
   * Sends the terminal's answer to a program's question, or drops it when too many answers wait: a program may ask
   * without end and read nothing.
   */
  report(text: string) {
    if (this.#waiting.length < mostUnread) this.type(text)
  }

  type(input: string | Uint8Array) {
    this.#waiting.push(typeof input === 'string' ? encoder.encode(input) : input)
    if (!this.#isSending) void this.#run()
  }

  async #run() {
    this.#isSending = true
    while (this.#waiting.length > 0) {
      const bytes = this.#waiting.splice(0).flatMap(part => [...part])
      try {
        await this.send(bytes)
      } catch {
        this.#waiting = [] // the session has ended, and says so itself
      }
    }
    this.#isSending = false
  }
}
