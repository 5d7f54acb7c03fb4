import type { Terminal } from '@xterm/xterm'

/** This many bytes between two frames are a flood, which nobody can read as it goes by. */
const leastFlood = 100_000
/** About as many bytes as a session sends before it hears that some were taken. */
const fullPiece = 1_000_000
const longestGathering = 40
/**
 * In a hidden page xterm.js takes output about once a second. Nobody waits there for the echo of a key, so the back end
 * is told at once that the page has taken the output, until this many bytes wait in its memory.
 */
const mostWaiting = 4_000_000

/**
 * Makes one piece of many: xterm.js lets the page draw between two pieces, and that takes as long as printing many
 * screens.
 */
export function joined(pieces: readonly Uint8Array[]): Uint8Array {
  const whole = new Uint8Array(pieces.reduce((size, piece) => size + piece.length, 0))
  let end = 0
  for (const piece of pieces) {
    whole.set(piece, end)
    end += piece.length
  }
  return whole
}

/**
 * What a session prints, on its way into the terminal. All that has come while it was busy goes in as one piece, and a
 * flood is gathered for a moment more.
 */
export class Output {
  #waiting: Uint8Array[] = []
  #size = 0
  /** How many of the waiting bytes the back end doesn't count as taken yet. */
  #owed = 0
  #gathering: ReturnType<typeof setTimeout> | undefined

  constructor(
    private readonly term: Pick<Terminal, 'write'>,
    private readonly onTaken: (bytes: number) => void,
  ) {}

  add(bytes: Uint8Array) {
    if (document.hidden && this.#size < mostWaiting) this.onTaken(bytes.length)
    else this.#owed += bytes.length
    this.#size += bytes.length
    if (this.#waiting.push(bytes) === 1) this.term.write('', () => this.#takeTurn())
    else if (this.#gathering && this.#size >= fullPiece) this.#handOver()
  }

  #takeTurn() {
    if (this.#size < leastFlood || this.#size >= fullPiece || document.hidden) return this.#handOver()
    this.#tellTaken()
    this.#gathering = setTimeout(() => this.#handOver(), longestGathering)
  }

  #handOver() {
    clearTimeout(this.#gathering)
    this.#gathering = undefined
    const piece = joined(this.#waiting.splice(0))
    this.#tellTaken()
    this.#size = 0
    this.term.write(piece)
  }

  /** Comes before the terminal works on the bytes, so that the back end sends more meanwhile. */
  #tellTaken() {
    if (this.#owed > 0) this.onTaken(this.#owed)
    this.#owed = 0
  }
}
