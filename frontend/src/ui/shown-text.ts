// Whoever names a team, a host or a file chooses what stands in other people's windows.

/** The web view's work for a letter grows with the square of what is stacked on it. No script needs so many marks. */
export const beyondPile = /(?<=[\p{M}\p{DI}]{16})[\p{M}\p{DI}]+/gu

/** They turn the text after them around: with one of them "gnp.exe" reads "exe.png". */
const turns = /[\u202a-\u202e\u2066-\u2069]/g

/** No character before this one is stacked on another or turns the text. */
const beyondLatin = /[\u0300-\uffff]/

const letters = new Intl.Segmenter()

/** The text as it is, but for what is stacked on its letters without end. For fields, whose text is used again. */
export const withoutPiles = (text: string) => (beyondLatin.test(text) ? text.replace(beyondPile, '') : text)

/** A text for people to read, whoever wrote it. It is never to name, find or change anything. */
export function shownText(text: string, most = 1000): string {
  const start = text.length > most ? text.slice(0, most) : text
  const shown = beyondLatin.test(start) ? start.replace(beyondPile, '').replace(turns, '⇄') : start
  if (text.length <= most) return shown
  // The last character may be half of one. Of a pile enough is left.
  const { index, segment } = letters.segment(shown).containing(shown.length - 1)!
  return `${segment.length > 16 ? shown : shown.slice(0, index)}…`
}
