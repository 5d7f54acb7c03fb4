import { FitAddon } from '@xterm/addon-fit'
import { Unicode11Addon } from '@xterm/addon-unicode11'
import { WebLinksAddon } from '@xterm/addon-web-links'
import { Terminal, type ITerminalOptions } from '@xterm/xterm'
import '@xterm/xterm/css/xterm.css'

import { callCommand } from '@/bridge'
import { reportFailure } from '@/ui/notices'

import { boundOutput } from './bounds'
import { takeOverChords } from './chords'
import { takeOverComposition } from './composition'
import { boundDrawing, reuseElements } from './drawing'
import { takeOverPasting } from './paste'
import { address, tooltipOf } from './links'
import { boundMeasuring, measureAtOnce, measureExactly } from './measuring'
import { keepCursorInText } from './reflow'
import './screen.css'
import { LineSearch } from './search'
import { forgetSelection, offerScrolled, selectLongText } from './selection'
import { scrollPrograms } from './wheel'

/** The text of a terminal and what draws it. A session that is connected anew goes on in the same one. */
export class Widget {
  readonly term: Terminal
  readonly search = new LineSearch()
  readonly fitting = new FitAddon()
  readonly element = document.createElement('div')

  constructor(options: ITerminalOptions) {
    this.element.className = 'size-full'
    this.element.ondragover = ({ dataTransfer }) => (dataTransfer!.dropEffect = 'none') // a terminal takes no drop
    this.term = new Terminal({
      ...options,
      allowProposedApi: true,
      linkHandler: this.#links,
      reflowCursorLine: true, // at a resize: shells redraw only their prompt, not other text in its line
      logLevel: 'off', // xterm.js would write every stray byte of a binary file into velith's log
    })
    boundOutput(this.term)
    keepCursorInText(this.term)
    forgetSelection(this.term)
    scrollPrograms(this.term)
    takeOverChords(this.term)
    const addresses = new WebLinksAddon(this.#links.activate, { ...this.#links, urlRegex: address })
    for (const addon of [this.fitting, this.search, addresses, new Unicode11Addon()])
      this.term.loadAddon(addon)
    this.term.unicode.activeVersion = '11'
  }

  show(place: HTMLElement) {
    place.append(this.element)
    if (this.term.element) return
    this.term.open(this.element)
    measureExactly(this.term)
    measureAtOnce(this.term)
    boundMeasuring(this.term)
    reuseElements(this.term)
    boundDrawing(this.term)
    // A dialog that comes unasked leaves the focus here until the keys pause. Until then Escape goes to the shell.
    Object.assign(this.term.textarea!.dataset, { paneFocus: '', takesEscape: '' })
    selectLongText(this.term)
    offerScrolled(this.term)
    takeOverPasting(this.term)
    takeOverComposition(this.term)
  }

  close() {
    this.term.dispose()
    this.element.remove()
  }

  /** A server can put any text on a link: the address shows first, and a click alone opens nothing. */
  readonly #links = {
    hover: (_: MouseEvent, url: string) => (this.element.title = tooltipOf(url)),
    leave: () => (this.element.title = ''),
    activate: (event: MouseEvent, url: string) => {
      if (event.ctrlKey)
        callCommand('plugin:opener|open_url', { url }).catch(reportFailure('Could not open the link'))
    },
  }
}
