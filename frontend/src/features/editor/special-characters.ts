import { Decoration, MatchDecorator } from '@codemirror/view'

import { decorating } from './decorating'

/** Control characters but the tab, and others that don't show or turn the direction of the text. */
const specials =
  /(?!\t)[\p{Cc}\u00ad\u061c\u200b\u200e\u200f\u2028\u2029\u202a-\u202e\u2066-\u2069\ufeff\ufff9-\ufffc]/gu

const special = Decoration.mark({ class: 'cm-specialChar' })
const invisible = Decoration.mark({ class: 'cm-specialChar cm-invisible' })

const matcher = new MatchDecorator({
  regexp: specials,
  // The web view draws the first 32 itself, except for the carriage return.
  decoration: ([character]) => (character < ' ' && character !== '\r' ? special : invisible),
})

/**
 * Shows what wouldn't be seen in the text, by its look alone. CodeMirror's own way puts an element in the place of each
 * such character, and among those the web view crashes when somebody types and selects quickly.
 */
export const showSpecialCharacters = decorating(matcher)
