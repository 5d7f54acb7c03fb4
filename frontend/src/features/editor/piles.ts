import { Decoration, MatchDecorator, ViewPlugin, type EditorView, type ViewUpdate } from '@codemirror/view'

import { beyondPile } from '@/ui/shown-text'

const matcher = new MatchDecorator({ regexp: beyondPile, decoration: Decoration.replace({}) })

/** Leaves out of the view, but not of the text, what is stacked on a letter without end. */
export const withoutPiles = ViewPlugin.fromClass(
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
