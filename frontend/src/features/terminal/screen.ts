import { FitAddon } from '@xterm/addon-fit'
import { SearchAddon } from '@xterm/addon-search'
import { Unicode11Addon } from '@xterm/addon-unicode11'
import { Terminal, type ILinkHandler, type ITerminalOptions } from '@xterm/xterm'
import '@xterm/xterm/css/xterm.css'

import { callCommand, listenEvent, type Release } from '@/bridge'
import type { SessionEnd } from '@/bridge/commands.gen'
import { reportFailure } from '@/ui/notices'

import { boundOutput } from './bounds'
import { listenersOf, listenToInput } from './broadcast'
import { takeOverComposition } from './composition'
import { Credit } from './credit'
import { joined, Output } from './output'
import { takeOverPasting } from './paste'
import './screen.css'
import { useScreens } from './screens'
import { forgetSelection } from './selection'
import { Typing } from './typing'
import { scrollPrograms } from './wheel'

const ignore = () => {}

export interface TerminalSize {
  cols: number
  rows: number
}

/** A new terminal gets its first output before it shows: this is the best guess of its size. */
let lastSize: TerminalSize = { cols: 80, rows: 24 }

/**
 * The terminal of one session. It lives outside of React: splitting, docking and hiding hang its element elsewhere,
 * and its output never passes through a component.
 */
export class TerminalScreen {
  readonly term: Terminal
  readonly search = new SearchAddon()
  readonly #element = document.createElement('div')
  readonly #fit = new FitAddon()
  readonly #observer = new ResizeObserver(() => this.fit())
  readonly #typing: Typing
  readonly #output: Output
  readonly #listeners: Promise<Release>[]
  readonly #end = Promise.withResolvers<SessionEnd | null>()
  /** Settles when the session ends, unless the screen is closed before. */
  readonly ended = this.#end.promise
  hasEnded = false
  /** Resolves once the session has its first size, and fails when it could not be given one. */
  sized: Promise<void> | undefined
  /** The back end knows the session. */
  #isStarted = false
  /** Output that comes before the history does is part of it; what the history asks has had its answer. */
  #history: 'awaited' | 'replaying' | undefined
  /** What was drawn for one size is rubble in another, so the history comes before the first fit. */
  #keepsSize = false
  /** Another page may have the session by now, and only that one speaks for it. */
  #isClosed = false

  constructor(
    readonly sessionId: string,
    options: ITerminalOptions,
  ) {
    this.#element.className = 'size-full'
    this.term = new Terminal({
      ...options,
      ...lastSize,
      allowProposedApi: true,
      linkHandler: this.#links,
      reflowCursorLine: true, // it may be the end of a file without a line feed
      logLevel: 'off', // it would write every stray byte of a binary file into velith's log
    })
    boundOutput(this.term)
    forgetSelection(this.term)
    scrollPrograms(this.term)
    for (const addon of [this.#fit, this.search, new Unicode11Addon()]) this.term.loadAddon(addon)
    this.term.unicode.activeVersion = '11'
    this.#typing = new Typing(data => callCommand('ssh_send_data', { sessionId, data }))
    const credit = new Credit(bytes => this.#acknowledge(bytes))
    this.#output = new Output(this.term, bytes => credit.add(bytes))
    listenToInput(this.term, (text, isReport) => this.#input(text, isReport))
    this.term.onBinary(text => this.#typing.type(Uint8Array.from(text, byte => byte.charCodeAt(0))))
    this.#listeners = [
      listenEvent(`ssh-data-${sessionId}`, ({ payload }) => this.#draw(payload)),
      listenEvent(`ssh-disconnected-${sessionId}`, ({ payload }) => this.#finish(payload)),
    ]
  }

  /** Resolves once nothing of the session can be missed any more. */
  ready = () => Promise.all(this.#listeners)

  /** For a session that this screen has followed from its beginning, once it is connected. */
  start() {
    this.#isStarted = true
    this.sized = this.#tellSize()
    this.sized.catch(ignore)
    this.#acknowledge(0)
  }

  /** For a session that runs already. With the size that its last terminal had, where that is known. */
  async attach(size?: TerminalSize) {
    this.#history = 'awaited'
    this.#keepsSize = size !== undefined
    if (size) this.term.resize(size.cols, size.rows)
    try {
      await this.ready()
      const { chunks, ended } = await callCommand('ssh_get_session_history', { sessionId: this.sessionId })
      if (this.#isClosed) return
      this.#history = 'replaying'
      this.term.write(joined(chunks.map(chunk => Uint8Array.fromBase64(chunk))), () => this.#endReplay())
      if (ended) return this.#finish(ended)
    } catch (failure) {
      console.error('[Terminal] Could not read the history:', failure)
      return this.#finish(null)
    }
    this.#isStarted = true
    this.#acknowledge(0)
  }

  #endReplay() {
    this.#history = undefined
    this.#keepsSize = false
    this.fit()
  }

  show(place: HTMLElement) {
    place.append(this.#element)
    if (!this.term.element) {
      this.term.open(this.#element)
      // Escape is the shell's also while a prompt waits for the keys to pause.
      Object.assign(this.term.textarea!.dataset, { paneFocus: '', takesEscape: '' })
      takeOverPasting(this.term)
      takeOverComposition(this.term)
    }
    this.#observer.observe(place)
    this.fit()
  }

  hide(place: HTMLElement) {
    this.#observer.unobserve(place)
    if (this.#element.parentElement === place) this.#element.remove()
  }

  fit() {
    if (this.#keepsSize || this.#element.clientHeight === 0) return
    this.#fit.fit()
    lastSize = { cols: this.term.cols, rows: this.term.rows }
    this.#tellSize().catch(ignore)
  }

  close() {
    this.#isClosed = true
    this.#observer.disconnect()
    for (const listener of this.#listeners) void listener.then(release => release()).catch(ignore)
    this.term.dispose()
    this.#element.remove()
  }

  #input(text: string, isReport: boolean) {
    if (this.hasEnded || (this.#history && isReport)) return
    this.#typing.type(text)
    if (isReport) return
    for (const id of listenersOf(this.sessionId)) {
      const other = useScreens.getState().screens[id]
      if (other) other.#typing.type(text)
    }
  }

  #draw(bytes: Uint8Array) {
    if (this.#history !== 'awaited') this.#output.add(bytes, !this.#element.isConnected)
  }

  #acknowledge(bytes: number) {
    if (this.#isClosed) return
    callCommand('ssh_ack_output', { sessionId: this.sessionId, bytes }).catch(ignore)
  }

  #finish(end: SessionEnd | null) {
    if (this.#isClosed) return
    this.hasEnded = true
    this.#end.resolve(end)
  }

  #toldSize = ''
  #isTelling = false

  /** One call at a time: of two, the earlier size could arrive last. */
  async #tellSize() {
    const { cols, rows } = this.term
    const size = `${cols} ${rows}`
    if (!this.#isStarted || this.#isClosed || this.#isTelling || size === this.#toldSize) return
    this.#isTelling = true
    this.#toldSize = size
    try {
      await callCommand('ssh_resize_terminal', { sessionId: this.sessionId, cols, rows })
    } finally {
      this.#isTelling = false
      await this.#tellSize()
    }
  }

  /** A server can put any text on a link: the address shows first, and a click alone opens nothing. */
  readonly #links: ILinkHandler = {
    hover: (_, url) => (this.#element.title = `Ctrl+click opens ${url}`),
    leave: () => (this.#element.title = ''),
    activate: (event, url) => {
      if (event.ctrlKey)
        callCommand('plugin:opener|open_url', { url }).catch(reportFailure('Could not open the link'))
    },
  }
}
