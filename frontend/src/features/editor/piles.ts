import { Decoration, MatchDecorator, ViewPlugin, type EditorView, type ViewUpdate } from '@codemirror/view'

import { beyondPile } from '@/ui/shown-text'

const matcher = new MatchDecorator({ regexp: beyondPile, decoration: Decoration.replace({}) })

/** Hides the combining marks beyond the 16th on a letter, which no script needs. The text keeps them. */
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
