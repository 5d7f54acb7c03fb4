// The web addresses that stand in a terminal's text.
import { shownText } from '@/ui/shown-text'

const letter = String.raw`[^\s<>()[\]{}|\\^"'${'`'}]`
/** Brackets belong to an address in pairs: a single one stands around it, or after it. */
const pair = `\\(${letter}*\\)|\\[${letter}*\\]|\\{${letter}*\\}`
/** What ends a sentence, or marks it, isn't the address's last letter. */
const end = `(?![.,:;!?*~])${letter}`

export const address = new RegExp(`https?://(?:${letter}|${pair})*(?:${end}|${pair})`, 'i')

/** In lines: the desktop shows a tooltip as wide as its longest word. */
export const tooltipOf = (url: string) =>
  `Ctrl+click opens ${shownText(url, 300)}`.replace(/.{60}(?=.)/gu, '$&\n')
