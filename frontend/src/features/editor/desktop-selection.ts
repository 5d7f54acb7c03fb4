import { EditorView, ViewPlugin } from '@codemirror/view'

import { middlePress } from '@/ui/middle-press'

/**
 * The desktop has one selection for all windows and programs: when text is selected elsewhere, the web view takes the
 * selection away here. CodeMirror accepts that only while the window has the keyboard. Otherwise it would select its text
 * again, and nothing could stay selected anywhere else.
 */
const giveUpSelection = ViewPlugin.define(view => {
  const giveUp = () => {
    const { main } = view.state.selection
    const hasPageSelection = document.activeElement === view.contentDOM
    if (hasPageSelection && !view.hasFocus && getSelection()?.isCollapsed && !main.empty)
      view.dispatch({ selection: { anchor: main.head }, userEvent: 'select' })
  }
  addEventListener('selectionchange', giveUp, true) // before CodeMirror, which listens at the document
  return { destroy: () => removeEventListener('selectionchange', giveUp, true) }
})

/**
 * The web view answers a middle click, wherever it falls, with a paste into what has the focus. It writes the selected
 * text, but the event offers what was copied, perhaps a password. When the event offers nothing, CodeMirror has the web
 * view write into a field and takes the text from there.
 */
const pasteSelection = EditorView.domEventHandlers({
  paste(event, view) {
    if (!middlePress) return false
    if (!view.dom.contains(middlePress.target as Node)) return true
    // When the click comes from another window, CodeMirror can have put the cursor back before this one has the keyboard.
    const { x, y } = middlePress
    view.dispatch({ selection: { anchor: view.posAtCoords({ x, y }, false) }, userEvent: 'select.pointer' })
    Object.defineProperty(event, 'clipboardData', { value: null })
    return false
  },
})

export const desktopSelection = [giveUpSelection, pasteSelection]
