// Whoever names a team, a host or a file chooses what stands in other people's windows.

/** The web view's work for a letter grows with the square of its combining marks. No script needs more than 16. */
export const beyondPile = /(?<=[\p{M}\p{DI}]{16})[\p{M}\p{DI}]+/gu

/** Characters that turn the text after them around: with one of them "gnp.exe" reads "exe.png". */
const turns = /[\u202a-\u202e\u2066-\u2069]/g

/** Characters before U+0300 are no combining marks and don't turn the text around. */
export const beyondLatin = /[\u0300-\uffff]/

const letters = new Intl.Segmenter()

/** Leaves out the marks beyond the 16th on a letter, and nothing else. For fields, whose text is read back. */
export const withoutPiles = (text: string) => (beyondLatin.test(text) ? text.replace(beyondPile, '') : text)

/** A text for people to read, whoever wrote it. It is only to be shown, never to name, find or change anything. */
export function shownText(text: string, most = 1000): string {
  const start = text.length > most ? text.slice(0, most) : text
  const shown = beyondLatin.test(start) ? start.replace(beyondPile, '').replace(turns, '⇄') : start
  if (text.length <= most) return shown
  // The last character goes, since the cut may have split it. If it has 16 marks it stays: it is
  // complete, since no letter is shown with more.
  const { index, segment } = letters.segment(shown).containing(shown.length - 1)!
  return `${segment.length > 16 ? shown : shown.slice(0, index)}…`
}
