import type { IDisposable, IMarker, Terminal } from '@xterm/xterm'

/** Notes what a session's shell does: that it takes commands, and where the output of the latest one begins. */
export class LatestCommand implements IDisposable {
  /** Only there for a shell that has the marks around pastes. */
  outputStart: IMarker | undefined
  readonly #shell = Promise.withResolvers<void>()
  /**
   * Resolves once the session has a shell: one that has switched on the marks around pastes, or has been sent a line. A
   * server can also run one fixed command, whatever it is asked for.
   */
  readonly hasShell = this.#shell.promise
  readonly #handlers: IDisposable[]
  #lastInput = ''

  constructor(readonly term: Terminal) {
    const { parser } = term
    this.#handlers = [
      parser.registerCsiHandler({ prefix: '?', final: 'h' }, modes => {
        if (modes.includes(2004)) this.#shell.resolve()
        return false // xterm.js turns the modes on
      }),
      parser.registerCsiHandler({ prefix: '?', final: 'l' }, modes => {
        if (modes.includes(2004) && term.modes.bracketedPasteMode) this.#begin()
        return false // and off
      }),
    ]
  }

  /** An Enter alone is no line: somebody may press it while a fixed command is silent. */
  noteInput(text: string) {
    if (/[^\r]\r/.test(this.#lastInput + text)) this.#shell.resolve()
    this.#lastInput = text.slice(-1)
  }

  #begin() {
    this.outputStart?.dispose()
    // The cursor can still stand in the line of the command.
    this.outputStart = this.term.registerMarker(this.term.buffer.active.cursorX > 0 ? 1 : 0)
  }

  dispose() {
    for (const handler of this.#handlers) handler.dispose()
    this.outputStart?.dispose()
  }
}
