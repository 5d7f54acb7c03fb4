import { callCommand } from '@/bridge'

import type { TerminalScreen, TerminalSize } from './screen'
import type { Widget } from './widget'

const ignore = () => {}

/** The size that a terminal had last. A new one begins with it, as its first output comes before it shows. */
export let lastSize: TerminalSize = { cols: 80, rows: 24 }

/** Fits a terminal to its place, and tells its session, one size at a time. */
export class Size {
  /** Until the history is drawn, the terminal keeps the size for which it was printed: another would garble it. */
  #keepsSize = false
  #toldSize = ''
  #isTelling = false
  #putOffSize: (() => void) | undefined

  constructor(
    private readonly session: Pick<TerminalScreen, 'sessionId' | 'isStarted' | 'hasEnded' | 'isClosed'>,
    private readonly widget: Widget,
  ) {}

  /** Until `release`, also where the page has fitted the terminal already. */
  keep({ cols, rows }: TerminalSize) {
    this.#keepsSize = true
    this.widget.term.resize(cols, rows)
  }

  /** Once the history is drawn. */
  release() {
    this.#keepsSize = false
    this.fit()
  }

  fit() {
    if (this.#keepsSize || this.widget.element.clientHeight === 0) return
    if (this.#putOffSize) return this.#putOffSize()
    this.widget.fitting.fit()
    lastSize = { cols: this.widget.term.cols, rows: this.widget.term.rows }
    this.tell().catch(ignore)
  }

  /**
   * Keeps the size until a shell has drawn its line for it. If that came when the terminal has the next size already, it
   * would stand over other text. While somebody drags an edge, the next size also waits for a pause: another window replays
   * the history at each of them.
   */
  async #awaitLine() {
    const { promise, resolve } = Promise.withResolvers<void>()
    setTimeout(resolve, 1000) // some draw nothing
    let rest: ReturnType<typeof setTimeout> | undefined
    const startRest = () => {
      clearTimeout(rest)
      rest = setTimeout(resolve, 100)
    }
    const listener = this.widget.term.onWriteParsed(startRest)
    this.#putOffSize = () => void (rest && startRest())
    await promise
    this.#putOffSize = undefined
    listener.dispose()
    if (!this.session.isClosed) this.fit()
  }

  /** One call at a time: of two, the earlier size could arrive last. */
  async tell() {
    const { cols, rows } = this.widget.term
    const size = `${cols} ${rows}`
    if (!this.session.isStarted || this.session.isClosed || this.#isTelling || size === this.#toldSize) return
    this.#isTelling = true
    this.#toldSize = size
    const { modes, buffer } = this.widget.term
    // A program that fills the terminal draws all anew.
    const shellWaits = modes.bracketedPasteMode && buffer.active.type === 'normal'
    if (shellWaits && !this.session.hasEnded) void this.#awaitLine()
    try {
      await callCommand('ssh_resize_terminal', { sessionId: this.session.sessionId, cols, rows })
    } finally {
      this.#isTelling = false
      await this.tell()
    }
  }
}
