import { toast } from '@/ui/notices'

import { pause } from '../prompts/quiet-keys'
import { asSentTo } from './broadcast'
import { pasteText } from './paste'
import type { TerminalScreen } from './screen'
import { isAsked, shellWaits } from './shell-prompt'

type Session = Pick<TerminalScreen, 'term' | 'typing' | 'latestCommand' | 'hasEnded' | 'isClosed' | 'share'>

/** A busy page handles a key long after it was pressed. But the time that the event names starts anew after 49 days. */
function timeOfKey(): number {
  const now = performance.now()
  const pressed = window.event?.timeStamp ?? now
  return now - pressed < 10_000 ? pressed : now
}

/**
 * Takes what somebody types and pastes for one session, in its order.
 *
 * A key belongs to what had the keyboard when it was pressed. If that is still on its way (a tab, a pane, a session, a
 * pasted text, a command from the files), the key waits, unless a question comes between. If nothing is there to take it,
 * it is dropped, and so is what follows within half a second.
 */
export class Input {
  /** What waits for something that was asked for before it: for the session itself, its shell, or a text to paste. */
  #behind: (() => unknown)[] | undefined = []
  #awaitsShell = false
  #lastMissed = -Infinity

  constructor(
    private readonly session: Session,
    before?: Input,
  ) {
    if (before) this.#lastMissed = before.#lastMissed
  }

  /** The session has begun. A command from the files goes before what was typed until then. */
  start(command = '') {
    if (command) void this.#begin(command)
    else this.#letGo()
  }

  /** The session runs already, or has ended, so no key has to wait for it. */
  attach() {
    this.#behind = undefined
  }

  /** Types the command once the shell is there. What the person types meanwhile comes after it. */
  async #begin(command: string) {
    let printed = performance.now()
    const listener = this.session.term.onWriteParsed(() => (printed = performance.now()))
    let typedFrom: number | undefined
    let isReady: boolean | undefined
    this.#awaitsShell = true
    while (isReady === undefined && !this.session.isClosed) {
      await new Promise(resolve => setTimeout(resolve, 100))
      const now = performance.now()
      typedFrom = this.#behind!.length > 0 ? (typedFrom ?? now) : undefined
      const held = typedFrom === undefined ? undefined : now - typedFrom
      isReady = !this.session.hasEnded && shellWaits(this.session.term, now - printed, held)
    }
    this.#awaitsShell = false
    listener.dispose()
    if (this.session.isClosed) return
    if (isReady) {
      // As a paste, since some shells complete quotes that are typed.
      this.session.typing.type(asSentTo(this.session.term, `\x1b[200~${command}\x1b[201~`) + '\r')
      this.session.latestCommand.noteInput(`${command}\r`)
    } else if (!this.session.hasEnded) {
      toast.info(`This was not run, since no shell prompt came first: ${command}`)
      // What was typed behind the command was meant for the folder to which that leads, such as "rm *". So it is dropped,
      // unless it answers a question that stood there.
      if (!isAsked(this.session.term, (typedFrom ?? printed) - printed)) this.missKey()
    }
    this.#letGo()
  }

  #letGo() {
    const typed = this.#behind ?? []
    this.#behind = undefined
    for (const next of typed) next()
  }

  /** Notes that a key came to nothing. */
  missKey(time = performance.now()) {
    this.#lastMissed = Math.max(this.#lastMissed, time)
    this.#behind?.splice(0)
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
    if (this.session.isClosed) return
    if (text) pasteText(this.session.term, text)
    for (const next of behind) next()
  }

  take(text: string, time = timeOfKey()) {
    if (this.session.hasEnded) return void (text === '\r' || this.missKey()) // Enter connects anew
    if (this.#misses(time)) return
    // Enter and Ctrl+C answer a start-up file that waits, and to a shell they are no part of a line.
    const passes = this.#awaitsShell && this.#behind?.length === 0 && /^[\r\x03]$/.test(text)
    if (this.#behind && !passes) return void this.#behind.push(() => this.take(text))
    this.session.typing.type(text)
    this.session.latestCommand.noteInput(text)
    this.session.share(text)
  }
}
