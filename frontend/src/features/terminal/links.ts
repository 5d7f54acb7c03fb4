// The web addresses that stand in a terminal's text.
import { shownText } from '@/ui/shown-text'

const letter = String.raw`[^\s<>()[\]{}|\\^"'${'`'}]`
/** Brackets belong to an address in pairs: a single one stands around it, or after it. */
const pair = `\\(${letter}*\\)|\\[${letter}*\\]|\\{${letter}*\\}`
/** What ends a sentence, or marks it, isn't the address's last letter. */
const end = `(?![.,:;!?*~])${letter}`

export const address = new RegExp(`https?://(?:${letter}|${pair})*(?:${end}|${pair})`, 'i')

/**
 * The address with the server's name first: a login may stand before it, and "https://bank.com@example.org" leads to
 * example.org. Letters beyond ASCII, which can look like others, are written as the network has them.
 */
const plain = (url: string) =>
  url.replace(/^(https?:\/\/)[^/?#\\]*/i, (all, scheme: string) => scheme + (URL.parse(url)?.host ?? all))

/** In lines: the desktop shows a tooltip as wide as its longest word. */
export const tooltipOf = (url: string) =>
  `Ctrl+click opens ${shownText(plain(url), 300)}`.replace(/.{60}(?=.)/gu, '$&\n')
