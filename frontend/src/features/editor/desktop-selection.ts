import { ViewPlugin } from '@codemirror/view'

/**
 * The desktop has one selection for all windows and programs: when text is selected elsewhere, the web view takes the
 * selection away here. CodeMirror accepts that only while the window has the keyboard. Otherwise it would select its text
 * again, and nothing could stay selected anywhere else.
 */
export const desktopSelection = ViewPlugin.define(view => {
  const giveUp = () => {
    const { main } = view.state.selection
    const hasPageSelection = document.activeElement === view.contentDOM
    if (hasPageSelection && !view.hasFocus && getSelection()?.isCollapsed && !main.empty)
      view.dispatch({ selection: { anchor: main.head }, userEvent: 'select' })
  }
  addEventListener('selectionchange', giveUp, true) // before CodeMirror, which listens at the document
  return { destroy: () => removeEventListener('selectionchange', giveUp, true) }
})
