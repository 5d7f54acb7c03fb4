import type { Terminal } from '@xterm/xterm'

/** The key code of every key that an input method has taken. */
const takenByInputMethod = 229

/**
 * Sends what dead keys, the Compose key and input methods have composed.
 *
 * xterm.js works that text out from its hidden field, in timers. WebKitGTK ends a composition twice, first empty and
 * then with its text, and those timers then send the text again with all that the field still holds. So the text is
 * taken from the event, and xterm.js, which still draws the unfinished text, finds its field empty.
 */
export function takeOverComposition(term: Terminal) {
  const keyDown = (event: KeyboardEvent) => {
    // xterm.js must not see AltGr either: it would leave the next key that it sees to the web view, even if an input
    // method has taken one in between.
    const isOurs = event.keyCode === takenByInputMethod || event.isComposing || event.key === 'AltGraph'
    if (isOurs) event.stopPropagation()
  }
  const end = ({ data }: CompositionEvent) => {
    term.textarea!.value = ''
    if (data) term.input(data)
  }
  term.element!.addEventListener('keydown', keyDown, true)
  term.element!.addEventListener('compositionend', end, true)
}
