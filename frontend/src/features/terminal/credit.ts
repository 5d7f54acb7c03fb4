const longest = 16
const most = 65_536

/** Tells the back end how much output was taken: often enough that it never waits, seldom enough to cost nothing. */
export class Credit {
  #drawn = 0
  #timer: ReturnType<typeof setTimeout> | undefined

  constructor(private readonly acknowledge: (bytes: number) => void) {}

  add(bytes: number) {
    this.#drawn += bytes
    if (this.#drawn >= most) this.#flush()
    else this.#timer ??= setTimeout(() => this.#flush(), longest)
  }

  #flush() {
    clearTimeout(this.#timer)
    this.#timer = undefined
    this.acknowledge(this.#drawn)
    this.#drawn = 0
  }
}
