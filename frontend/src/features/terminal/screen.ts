import type { IDisposable, ITerminalOptions, Terminal } from '@xterm/xterm'

import { callCommand, listenEvent, type Release } from '@/bridge'
import type { SessionEnd, SessionHistory } from '@/bridge/commands.gen'
import { toast } from '@/ui/notices'

import { pause } from '../prompts/quiet-keys'
import { usePrompts, type Prompt } from '../prompts/store'
import { asSentTo, listenersOf, listenToInput } from './broadcast'
import { Credit } from './credit'
import { LatestCommand } from './latest-command'
import { isAsked, shellWaits } from './shell-prompt'
import { joined, Output } from './output'
import { pasteText } from './paste'
import { useScreens } from './screens'
import type { LineSearch } from './search'
import { lastSize, Size } from './size'
import { Typing } from './typing'
import { Widget } from './widget'

const ignore = () => {}

/** A busy page handles a key long after it was pressed. But the time that the event names starts anew after 49 days. */
function timeOfKey(): number {
  const now = performance.now()
  const pressed = window.event?.timeStamp ?? now
  return now - pressed < 10_000 ? pressed : now
}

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
  readonly size: Size
  readonly #widget: Widget
  readonly #inputs: IDisposable[]
  readonly #observer = new ResizeObserver(() => this.size.fit())
  readonly #typing: Typing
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
    if (before) {
      this.#lastMissed = before.#lastMissed
      before.#release()
    }
    this.#widget = before ? before.#widget : new Widget({ ...options, ...lastSize })
    this.term = this.#widget.term
    this.search = this.#widget.search
    this.size = new Size(this, this.#widget)
    const isOurs = ({ connectionId }: Prompt) => connectionId === sessionId
    this.#typing = new Typing(data => callCommand('ssh_send_data', { sessionId, data }))
    const credit = new Credit(bytes => this.#acknowledge(bytes))
    this.#output = new Output(this.term, bytes => credit.add(bytes))
    this.latestCommand = new LatestCommand(this.term)
    this.#inputs = [
      this.latestCommand,
      listenToInput(this.term, (text, isReport) => this.#input(text, isReport)),
      this.term.onBinary(text => this.#typing.type(Uint8Array.from(text, byte => byte.charCodeAt(0)))),
      { dispose: usePrompts.subscribe(({ prompts }) => prompts.some(isOurs) && this.missKey()) },
    ]
    this.#listeners = [
      listenEvent(`ssh-data-${sessionId}`, ({ payload }) => this.#draw(payload)),
      listenEvent(`ssh-disconnected-${sessionId}`, ({ payload }) => this.#finish(payload)),
    ]
  }

  /** Resolves once this screen hears the session's events, so that it misses nothing. */
  ready = () => Promise.all(this.#listeners)

  /** For a session that this screen has followed from its beginning, once it is connected. */
  start(command = '') {
    this.isStarted = true
    if (command) void this.#begin(command)
    else this.#letGo()
    this.sized = this.size.tell()
    this.sized.catch(ignore)
    this.#acknowledge(0)
  }

  /** Types the command once the shell is there. What the person types meanwhile comes after it. */
  async #begin(command: string) {
    let printed = performance.now()
    const listener = this.term.onWriteParsed(() => (printed = performance.now()))
    let typedFrom: number | undefined
    let isReady: boolean | undefined
    this.#awaitsShell = true
    while (isReady === undefined && !this.isClosed) {
      await new Promise(resolve => setTimeout(resolve, 100))
      const now = performance.now()
      typedFrom = this.#behind!.length > 0 ? (typedFrom ?? now) : undefined
      const held = typedFrom === undefined ? undefined : now - typedFrom
      isReady = !this.hasEnded && shellWaits(this.term, now - printed, held)
    }
    this.#awaitsShell = false
    listener.dispose()
    if (this.isClosed) return
    if (isReady) {
      // As a paste, since some shells complete quotes that are typed.
      this.#typing.type(asSentTo(this.term, `\x1b[200~${command}\x1b[201~`) + '\r')
      this.latestCommand.noteInput(`${command}\r`)
    } else if (!this.hasEnded) {
      toast.info(`This was not run, since no shell prompt came first: ${command}`)
      // A key belongs to what had the keyboard: "rm *" was meant for another folder, but a question gets its answer.
      if (!isAsked(this.term, (typedFrom ?? printed) - printed)) this.missKey()
    }
    this.#letGo()
  }

  #letGo() {
    const typed = this.#behind ?? []
    this.#behind = undefined
    for (const next of typed) next()
  }

  /** For a session that runs already, or has ended. With the size that its last terminal had, where that is known. */
  async attach(size?: TerminalSize) {
    this.#history = 'awaited'
    this.#behind = undefined
    if (size) this.size.keep(size)
    else this.missKey() // the page was loaded again, and has lost what was typed meanwhile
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

  /** What waits for something that was asked for before it: for the session itself, its shell, or a text to paste. */
  #behind: (() => unknown)[] | undefined = []
  #awaitsShell = false
  #lastMissed = -Infinity

  /**
   * Notes that a key came to nothing. A key belongs to what had the keyboard when it was pressed. If that is still on its
   * way (a tab, a pane, a session, a pasted text, a command from the files), the key waits, unless a question comes
   * between. If nothing is there to take it, it is dropped, and so is what follows within half a second.
   */
  missKey(time = performance.now()) {
    this.#lastMissed = Math.max(this.#lastMissed, time)
    this.#behind?.splice(0)
  }

  /** For a key that the pane gets while the tab connects. Without a text the key came to nothing. */
  takeKey(time: number, text: string | undefined) {
    if (text === undefined) this.missKey(time)
    else this.#input(text, false, time)
  }

  /**
   * Whoever types on doesn't see that a key was lost. If the session took the later ones, it would get the end of a
   * command without its start: of "cd build; rm -r *" perhaps only the second half.
   */
  #misses(time: number): boolean {
    const misses = time - this.#lastMissed < pause
    if (misses) this.missKey(time)
    return misses
  }

  /**
   * Pastes a text that is still being read: a virtual machine or a remote desktop can take its time to hand it over. What
   * is typed meanwhile comes after it, or an Enter would run half a command. If the reading fails, none of it is sent,
   * nor what the person types on before they have seen that.
   */
  async paste(reading: Promise<string | null>): Promise<void> {
    const before = this.#behind
    if (before) return new Promise(resolve => before.push(() => resolve(this.paste(reading))))
    const behind = (this.#behind = [] as (() => unknown)[])
    let timer: ReturnType<typeof setTimeout> | undefined
    const tooLate = new Promise<never>((_, fail) => {
      timer = setTimeout(() => fail(new Error('The program with the copied text does not answer.')), 5000)
    })
    const text = await Promise.race([reading, tooLate])
      .catch(failure => {
        this.missKey()
        throw failure
      })
      .finally(() => {
        clearTimeout(timer)
        this.#behind = undefined
      })
    if (this.isClosed) return
    if (text) pasteText(this.term, text)
    for (const next of behind) next()
  }

  #input(text: string, isReport: boolean, time = timeOfKey()) {
    if (this.hasEnded) return void (isReport || text === '\r' || this.missKey()) // Enter connects anew
    if (isReport) return void (this.#history || this.#typing.report(text))
    if (this.#misses(time)) return
    // Enter and Ctrl+C answer a start-up file that waits, and to a shell they are no part of a line.
    const passes = this.#awaitsShell && this.#behind?.length === 0 && /^[\r\x03]$/.test(text)
    if (this.#behind && !passes) return void this.#behind.push(() => this.#input(text, false))
    this.#typing.type(text)
    this.latestCommand.noteInput(text)
    const { screens } = useScreens.getState()
    for (const id of listenersOf(this.sessionId)) {
      const other = screens[id]
      if (other) other.#typing.type(asSentTo(other.term, text))
    }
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
