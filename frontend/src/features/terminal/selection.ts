import type { Terminal } from '@xterm/xterm'

import { coreOf } from './internals'

/** After a resize xterm.js marks the selection that it drew last, though it may be gone by then. */
export function forgetSelection(term: Terminal) {
  term.onSelectionChange(() => {
    if (!term.hasSelection()) coreOf(term)._renderService._renderer.value?._selectionRenderModel.clear()
  })
}

const longText = 10_000

/**
 * xterm.js puts selected text into its hidden field, from where other programs get it. The web view would lay out its
 * letters there, which takes seconds for a line of millions.
 */
export function selectLongText(term: Terminal) {
  const field = term.textarea!
  const select = field.select
  field.select = () => {
    field.style.fontSize = field.value.length > longText ? '0' : ''
    select.call(field)
  }
  // An input method shows its words beside letters of the usual size.
  field.addEventListener('input', () => (field.style.fontSize = ''))
}

/** While a selection scrolls the text, xterm.js tells the desktop nothing, and the middle button would insert its start. */
export function offerScrolled(term: Terminal) {
  const service = coreOf(term)._selectionService
  const end = service._handleMouseUp // for its own selecting, and not where a program has the mouse
  service._handleMouseUp = event => {
    end.call(service, event)
    service.refresh(true)
  }
}
