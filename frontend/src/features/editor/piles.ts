import { Decoration, MatchDecorator } from '@codemirror/view'

import { beyondPile } from '@/ui/shown-text'

import { decorating } from './decorating'

/** Hides the combining marks beyond the 16th on a letter, which no script needs. The text keeps them. */
export const withoutPiles = decorating(
  new MatchDecorator({ regexp: beyondPile, decoration: Decoration.replace({}) }),
)
