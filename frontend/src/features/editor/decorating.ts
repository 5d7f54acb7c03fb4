import { ViewPlugin, type EditorView, type MatchDecorator, type ViewUpdate } from '@codemirror/view'

/** Decorates what the matcher finds, as far as it is in sight. */
export const decorating = (matcher: MatchDecorator) =>
  ViewPlugin.fromClass(
    class {
      decorations
      constructor(view: EditorView) {
        this.decorations = matcher.createDeco(view)
      }
      update(update: ViewUpdate) {
        this.decorations = matcher.updateDeco(update, this.decorations)
      }
    },
    { decorations: plugin => plugin.decorations },
  )
