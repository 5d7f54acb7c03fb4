import { Prec } from '@codemirror/state'
import { EditorView, ViewPlugin } from '@codemirror/view'

import { middlePress } from '@/ui/middle-press'

/**
 * The desktop has one selection for all windows and programs: when text is selected elsewhere, the web view takes the
 * selection away here. CodeMirror would take it back, and nothing could stay selected anywhere else. So it only shows its
 * own until the next key or click in the editor: what was copied elsewhere replaces that.
 */
const leaveSelection = ViewPlugin.define(
  view => {
    const leave = () => {
      const selection = getSelection()
      const hasSelection = document.activeElement === view.contentDOM && !view.state.selection.main.empty
      if (!hasSelection || document.hasFocus() || !selection?.isCollapsed) return
      selection.empty() // CodeMirror would take over the cursor that is left
      leavePageSelection(view, true)
    }
    addEventListener('selectionchange', leave, true) // before CodeMirror, which listens at the document
    return { destroy: () => removeEventListener('selectionchange', leave, true) }
  },
  {
    eventObservers: {
      keydown: ({ key }, view) => /^(Alt|Control|Meta|Shift)/.test(key) || leavePageSelection(view, false),
      // The middle button inserts what is selected elsewhere, and the right one's menu acts on what the editor shows.
      mousedown: ({ button }, view) => button > 0 || leavePageSelection(view, false),
      blur: (_, view) => document.activeElement === view.contentDOM || leavePageSelection(view, false),
    },
    eventHandlers: {
      // CodeMirror leaves this key to the web view, which types, copies or pastes where the page has its selection.
      keydown: (_, view) => void (getSelection()?.rangeCount || view.focus()),
    },
  },
)

/** CodeMirror can leave the page's selection alone: it does so on phones, where a finger may hold that. */
function leavePageSelection(view: EditorView, isLeft: boolean) {
  const { inputState } = view as unknown as { inputState: { androidSelection: number } }
  inputState.androidSelection = isLeft ? 0 : -1
}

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

export const desktopSelection = [Prec.lowest(leaveSelection), pasteSelection]
