import type { Terminal } from '@xterm/xterm'

interface Internals {
  _core: { _renderService: { _renderer: { value?: { _selectionRenderModel: { clear(): void } } } } }
}

/** After a resize xterm.js marks the selection that it drew last, though it may be gone by then. */
export function forgetSelection(term: Terminal) {
  term.onSelectionChange(() => {
    if (!term.hasSelection())
      (term as unknown as Internals)._core._renderService._renderer.value?._selectionRenderModel.clear()
  })
}
