import { FitAddon } from '@xterm/addon-fit'
import { SearchAddon } from '@xterm/addon-search'
import { Unicode11Addon } from '@xterm/addon-unicode11'
import { Terminal } from '@xterm/xterm'
import '@xterm/xterm/css/xterm.css'

import { callCommand, listenEvent, type Release } from '@/bridge'
import { reportFailure } from '@/ui/notices'

import { useSettingsStore } from '../settings/settings-store'
import { terminalOptions } from './appearance'
import { Credit } from './credit'
import { Typing } from './typing'

const ignore = () => {}

/**
 * The terminal of one session. It lives outside of React: splitting, docking and hiding hang its element elsewhere,
 * and its output never passes through a component.
 */
export class TerminalScreen {
  readonly element = document.createElement('div')
  readonly search = new SearchAddon()
  readonly #term: Terminal
  readonly #fit = new FitAddon()
  readonly #typing: Typing
  readonly #credit: Credit
  readonly #releases: Promise<Release>[] = []
  readonly #observer = new ResizeObserver(() => this.fit())
  /** Output that came before the history did is part of it. */
  #isAttached = false
  #isOpen = false
  /** Who hears what is typed; by itself only this session. */
  audience: (text: string) => void = text => this.type(text)

  constructor(readonly sessionId: string) {
    this.element.className = 'terminal-screen size-full'
    this.#term = new Terminal({ ...terminalOptions(), allowProposedApi: true, linkHandler: openLink })
    this.#term.loadAddon(this.#fit)
    this.#term.loadAddon(this.search)
    this.#term.loadAddon(new Unicode11Addon())
    this.#term.unicode.activeVersion = '11'
    this.#typing = new Typing(data => callCommand('ssh_send_data', { sessionId, data }))
    this.#credit = new Credit(bytes => void callCommand('ssh_ack_output', { sessionId, bytes }).catch(ignore))
    this.#term.onData(text => this.audience(text))
    this.#term.onBinary(text => this.audience(text))
    this.#term.onResize(({ cols, rows }) => this.#tellSize(cols, rows))
    this.#releases.push(
      listenEvent(`ssh-data-${sessionId}`, ({ payload }) => this.#draw(payload)),
      Promise.resolve(useSettingsStore.subscribe(() => this.restyle())).then(stop => async () => stop()),
    )
  }

  /** Resolves once no output can be missed any more. */
  ready = () => Promise.all(this.#releases).then(ignore)

  /** For a session that this screen has followed from its beginning. */
  start() {
    this.#isAttached = true
    this.#tellSize(this.#term.cols, this.#term.rows)
    void callCommand('ssh_ack_output', { sessionId: this.sessionId, bytes: 0 }).catch(ignore)
  }

  /** For a session that runs already. */
  async attach() {
    await this.ready()
    this.#isAttached = false
    const history = await callCommand('ssh_get_session_history', { sessionId: this.sessionId })
    this.#term.reset()
    for (const chunk of history.chunks) this.#term.write(new Uint8Array(chunk))
    this.start()
  }

  #draw(bytes: Uint8Array) {
    if (!this.#isAttached && !this.#isNew) return
    const isHidden = !this.element.isConnected || this.element.offsetParent === null
    this.#term.write(bytes, isHidden ? undefined : () => this.#credit.add(bytes.length))
    if (isHidden) this.#credit.add(bytes.length)
  }

  /** Its session begins with it, so everything that comes is drawn. */
  #isNew = false
  begin() {
    this.#isNew = true
  }

  show(place: HTMLElement) {
    place.append(this.element)
    if (!this.#isOpen) {
      this.#isOpen = true
      this.#term.open(this.element)
      pasteSelectionOnMiddleClick(this.#term)
      // Cells are measured by the font: it must be there.
      const { fontFamily, fontSize } = this.#term.options
      void document.fonts.load(`${fontSize}px ${fontFamily}`).then(() => this.restyle())
    }
    this.#observer.observe(place)
    this.fit()
  }

  hide(place: HTMLElement) {
    this.#observer.unobserve(place)
    if (this.element.parentElement === place) this.element.remove()
  }

  fit() {
    if (this.element.offsetParent !== null && this.element.clientHeight > 0) this.#fit.fit()
  }

  restyle() {
    Object.assign(this.#term.options, terminalOptions())
    this.fit()
  }

  #size = ''
  #isTelling = false
  #tellSize(cols: number, rows: number) {
    this.#size = `${cols} ${rows}`
    if (!this.#isAttached || this.#isTelling) return
    this.#isTelling = true
    const told = this.#size
    callCommand('ssh_resize_terminal', { sessionId: this.sessionId, cols, rows })
      .catch(ignore)
      .then(() => {
        this.#isTelling = false
        if (this.#size !== told) this.#tellSize(this.#term.cols, this.#term.rows)
      })
  }

  type = (text: string) => this.#typing.type(text)
  focus = () => this.#term.focus()
  paste = (text: string) => this.#term.paste(text)
  selection = () => this.#term.getSelection()

  close() {
    this.#observer.disconnect()
    for (const release of this.#releases) void release.then(release => release()).catch(ignore)
    this.#term.dispose()
    this.element.remove()
  }
}

/** A click alone would be too easy to make by mistake on something that a server has printed. */
const openLink = {
  activate: (event: MouseEvent, url: string) => {
    if (event.ctrlKey)
      void callCommand('plugin:opener|open_url', { url }).catch(reportFailure('Could not open the link'))
  },
}

/**
 * The web view answers a middle click with the clipboard, which may hold a password. What belongs there is the
 * selection: the web view types it into the text area, from where it is taken.
 */
function pasteSelectionOnMiddleClick(term: Terminal) {
  const area = term.textarea!
  let isMiddle = false
  term.element!.addEventListener('mousedown', event => (isMiddle = event.button === 1), { capture: true })
  term.element!.addEventListener(
    'paste',
    event => {
      if (isMiddle) event.stopImmediatePropagation()
    },
    { capture: true },
  )
  area.addEventListener(
    'input',
    event => {
      if (!isMiddle || (event as InputEvent).inputType !== 'insertFromPaste') return
      isMiddle = false
      event.stopImmediatePropagation()
      const text = area.value
      area.value = ''
      term.paste(text)
    },
    { capture: true },
  )
}

const screens = new Map<string, TerminalScreen>()

/** The one screen of a session in this window. */
export function screenOf(sessionId: string): TerminalScreen {
  let screen = screens.get(sessionId)
  if (!screen) screens.set(sessionId, (screen = new TerminalScreen(sessionId)))
  return screen
}

export const knownScreen = (sessionId: string) => screens.get(sessionId)

export function closeScreen(sessionId: string) {
  screens.get(sessionId)?.close()
  screens.delete(sessionId)
}
