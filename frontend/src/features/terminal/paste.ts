import type { Terminal } from '@xterm/xterm'

import { middlePress } from '@/ui/middle-press'

/** An escape in the text could end the bracketed paste, and the shell would run what follows. */
export const pasteText = (term: Terminal, text: string) => term.paste(text.replace(/[^\P{Cc}\t\r\n]/gu, ''))

/**
 * Takes the web view's own pastes away from xterm.js.
 *
 * The web view answers a middle click, wherever it falls, with a paste of the clipboard into what has the focus; and
 * the clipboard may hold a password. A terminal is to get the selected text instead, and only after a middle click on
 * that terminal: the web view writes this text into the terminal's text area, and it is taken from there.
 */
export function takeOverPasting(term: Terminal) {
  const element = term.element!
  const area = term.textarea!
  const paste = (event: ClipboardEvent) => {
    event.stopImmediatePropagation()
    if (!middlePress) {
      event.preventDefault()
      return pasteText(term, event.clipboardData?.getData('text/plain') ?? '')
    }
    const isForShell = element.contains(middlePress.target as Node) && !isForProgram(term, middlePress)
    if (isForShell) area.value = ''
    else event.preventDefault()
  }
  const input = (event: Event) => {
    if (!middlePress || (event as InputEvent).inputType !== 'insertFromPaste') return
    event.stopImmediatePropagation()
    const text = area.value
    area.value = ''
    pasteText(term, text)
  }
  element.addEventListener('paste', paste, true)
  element.addEventListener('input', input, true)
}

/** Whether a click is for the program in the terminal, which can ask for the mouse. With Shift it never is. */
export const isForProgram = (term: Terminal, press: { shiftKey: boolean }) =>
  term.modes.mouseTrackingMode !== 'none' && !press.shiftKey
