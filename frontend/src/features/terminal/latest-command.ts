import type { IDisposable, IMarker, Terminal } from '@xterm/xterm'

/** Notes where the output of a session's latest command begins, if its shell has the marks around pastes. */
export class LatestCommand implements IDisposable {
  outputStart: IMarker | undefined
  readonly #handler: IDisposable

  constructor(readonly term: Terminal) {
    this.#handler = term.parser.registerCsiHandler({ prefix: '?', final: 'l' }, modes => {
      if (modes.includes(2004) && term.modes.bracketedPasteMode) this.#begin()
      return false // xterm.js turns the modes off
    })
  }

  #begin() {
    this.outputStart?.dispose()
    // The cursor can still stand in the line of the command.
    this.outputStart = this.term.registerMarker(this.term.buffer.active.cursorX > 0 ? 1 : 0)
  }

  dispose() {
    this.#handler.dispose()
    this.outputStart?.dispose()
  }
}
