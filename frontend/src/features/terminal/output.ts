import type { Terminal } from '@xterm/xterm'

/** A terminal that is this far behind holds its session back, also a hidden one: what waits costs memory. */
const mostWaiting = 4_000_000

/** So much between two frames is a flood, which nobody can read as it goes by. */
const leastFlood = 100_000
/** About all that a session sends before it hears that some of it was taken. */
const fullPiece = 1_000_000
const longestGathering = 40

/** xterm.js lets the page draw between two pieces, and a frame costs as much as the text of many screens. */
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
  /** The part of it that is told of only once the terminal has it. */
  #owed = 0
  #gathering: ReturnType<typeof setTimeout> | undefined

  constructor(
    private readonly term: Pick<Terminal, 'write'>,
    private readonly onTaken: (bytes: number) => void,
  ) {}

  add(bytes: Uint8Array, isHidden: boolean) {
    if (isHidden && this.#size < mostWaiting) this.onTaken(bytes.length)
    else this.#owed += bytes.length
    this.#size += bytes.length
    if (this.#waiting.push(bytes) === 1) this.term.write('', () => this.#takeTurn())
    else if (this.#gathering && this.#size >= fullPiece) this.#handOver()
  }

  #takeTurn() {
    if (this.#size < leastFlood || this.#size >= fullPiece) this.#handOver()
    else this.#gathering = setTimeout(() => this.#handOver(), longestGathering)
  }

  #handOver() {
    clearTimeout(this.#gathering)
    this.#gathering = undefined
    const piece = joined(this.#waiting.splice(0))
    // While the terminal works on it, the next is on its way.
    if (this.#owed > 0) this.onTaken(this.#owed)
    this.#size = this.#owed = 0
    this.term.write(piece)
  }
}
