import type { IDisposable, ITerminalOptions, Terminal } from '@xterm/xterm'

import { callCommand, listenEvent, type Release } from '@/bridge'
import type { SessionEnd, SessionHistory } from '@/bridge/commands.gen'

import { usePrompts, type Prompt } from '../prompts/store'
import { asSentTo, listenersOf, listenToInput } from './broadcast'
import { Credit } from './credit'
import { Input } from './input'
import { LatestCommand } from './latest-command'
import { joined, Output } from './output'
import { useScreens } from './screens'
import type { LineSearch } from './search'
import { lastSize, Size } from './size'
import { Typing } from './typing'
import { Widget } from './widget'

const ignore = () => {}

export interface TerminalSize {
  cols: number
  rows: number
}

/**
 * The terminal of one session. It lives outside of React: splitting, docking and hiding hang its element elsewhere,
 * and its output never passes through a component.
 */
export class TerminalScreen {
  readonly term: Terminal
  readonly search: LineSearch
  /** The session that had the tab before this one: an earlier session, or that of an attempt to connect that failed. */
  readonly replaces: string | undefined
  /** The session whose text stands above that of this one. */
  readonly follows: string | undefined
  readonly latestCommand: LatestCommand
  readonly typing: Typing
  readonly size: Size
  readonly input: Input
  readonly #widget: Widget
  readonly #inputs: IDisposable[]
  readonly #observer = new ResizeObserver(() => this.size.fit())
  readonly #output: Output
  readonly #listeners: Promise<Release>[]
  readonly #end = Promise.withResolvers<SessionEnd | null>()
  /** Settles when the session ends, unless the screen is closed before. */
  readonly ended = this.#end.promise
  hasEnded = false
  /** Resolves once the session has its first size, and fails when it could not be given one. */
  sized: Promise<void> | undefined
  /** Whether the back end knows the session: only then it can be told the terminal's size. */
  isStarted = false
  /**
   * While 'awaited', new output is dropped, as the history will contain it. While 'replaying', the terminal's reports
   * aren't sent: the program has had them.
   */
  #history: 'awaited' | 'replaying' | undefined
  /** Another page may have the session by now, so this one tells the back end nothing more about it. */
  isClosed = false

  constructor(
    readonly sessionId: string,
    options: ITerminalOptions,
    before?: TerminalScreen,
  ) {
    this.replaces = before?.sessionId
    this.follows = before?.hasEnded ? before.sessionId : before?.follows
    if (before) before.#release()
    this.#widget = before ? before.#widget : new Widget({ ...options, ...lastSize })
    this.term = this.#widget.term
    this.search = this.#widget.search
    this.size = new Size(this, this.#widget)
    this.input = new Input(this, before?.input)
    const isOurs = ({ connectionId }: Prompt) => connectionId === sessionId
    this.typing = new Typing(data => callCommand('ssh_send_data', { sessionId, data }))
    const credit = new Credit(bytes => this.#acknowledge(bytes))
    this.#output = new Output(this.term, bytes => credit.add(bytes))
    this.latestCommand = new LatestCommand(this.term)
    this.#inputs = [
      this.latestCommand,
      listenToInput(this.term, (text, isReport) => (isReport ? this.#report(text) : this.input.take(text))),
      this.term.onBinary(text => this.typing.type(Uint8Array.from(text, byte => byte.charCodeAt(0)))),
      { dispose: usePrompts.subscribe(({ prompts }) => prompts.some(isOurs) && this.input.missKey()) },
    ]
    this.#listeners = [
      listenEvent(`ssh-data-${sessionId}`, ({ payload }) => this.#draw(payload)),
      listenEvent(`ssh-disconnected-${sessionId}`, ({ payload }) => this.#finish(payload)),
    ]
  }

  /** Resolves once this screen hears the session's events, so that it misses nothing. */
  ready = () => Promise.all(this.#listeners)

  /** For a session that this screen has followed from its beginning, once it is connected. */
  start(command?: string) {
    this.isStarted = true
    this.input.start(command)
    this.sized = this.size.tell()
    this.sized.catch(ignore)
    this.#acknowledge(0)
  }

  /** For a session that runs already, or has ended. With the size that its last terminal had, where that is known. */
  async attach(size?: TerminalSize) {
    this.#history = 'awaited'
    this.input.attach()
    if (size) this.size.keep(size)
    else this.input.missKey() // the page was loaded again, and has lost what was typed meanwhile
    try {
      await this.ready()
      const { chunks, sizes, ended } = await callCommand('ssh_get_session_history', {
        sessionId: this.sessionId,
      })
      if (this.isClosed) return
      this.#replay(chunks, sizes)
      if (ended) return this.#finish(ended)
    } catch (failure) {
      this.#finish(null)
      throw failure
    }
    this.isStarted = true
    this.#acknowledge(0)
  }

  /**
   * Draws each part at the size for which it was printed: a progress bar that stands in the last row would else land in the
   * middle of other text, and so would the line of a shell that goes up by the rows that it had.
   */
  #replay(chunks: string[], sizes: SessionHistory['sizes']) {
    this.#history = 'replaying'
    const part: Uint8Array[] = []
    let last = { columns: 0, rows: 0 }
    chunks.forEach((chunk, i) => {
      const { columns, rows } = sizes[i]!
      if (columns !== last.columns || rows !== last.rows)
        this.term.write(joined(part.splice(0)), () => this.size.keep({ cols: columns, rows }))
      last = { columns, rows }
      part.push(Uint8Array.fromBase64(chunk))
    })
    this.term.write(joined(part), () => this.#endReplay())
  }

  #endReplay() {
    this.#history = undefined
    this.size.release()
  }

  show(place: HTMLElement) {
    this.#widget.show(place)
    this.#observer.observe(place)
    this.size.fit()
  }

  hide(place: HTMLElement) {
    this.#observer.unobserve(place)
    if (this.#widget.element.parentElement === place) this.#widget.element.remove()
  }

  close() {
    this.#release()
    this.#widget.close()
  }

  #release() {
    this.isClosed = true
    this.#observer.disconnect()
    for (const listener of this.#listeners) void listener.then(release => release()).catch(ignore)
    for (const input of this.#inputs) input.dispose()
  }

  /** Gives what was typed here to the other terminals of a broadcast. */
  share(text: string) {
    const { screens } = useScreens.getState()
    for (const id of listenersOf(this.sessionId)) {
      const other = screens[id]
      if (other) other.typing.type(asSentTo(other.term, text))
    }
  }

  #report(text: string) {
    if (!this.hasEnded && !this.#history) this.typing.report(text)
  }

  #draw(bytes: Uint8Array) {
    if (this.#history !== 'awaited') this.#output.add(bytes)
  }

  #acknowledge(bytes: number) {
    if (this.isClosed) return
    callCommand('ssh_ack_output', { sessionId: this.sessionId, bytes }).catch(ignore)
  }

  #finish(end: SessionEnd | null) {
    if (this.isClosed) return
    this.hasEnded = true
    this.#end.resolve(end)
  }
}
