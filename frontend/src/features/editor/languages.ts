import { LanguageDescription, StreamLanguage, type StreamParser } from '@codemirror/language'
import { languages } from '@codemirror/language-data'

/** Files that are at home on servers and that the list of languages doesn't know by name. */
const serverFiles: [RegExp, string][] = [
  [/\/nginx\/(.*\.conf|sites-[a-z]+\/[^/]+)$/, 'Nginx'],
  [/\/\.(bashrc|bash_[a-z]+|profile|zshrc|zprofile|env(\.[^/]+)?)$/, 'Shell'],
  [/\.(conf|cnf|service|socket|timer|mount|desktop)$/, 'Properties files'],
]

export function languageOf(path: string): LanguageDescription | null {
  const known = serverFiles.find(([pattern]) => pattern.test(path))
  if (known) return LanguageDescription.matchLanguageName(languages, known[1], false)
  return LanguageDescription.matchFilename(languages, path.slice(path.lastIndexOf('/') + 1))
}

/** Many grammars search a whole line at once, and with some the time for it grows with the cube of its length. */
const longestLine = 500

const bounded = new WeakSet<object>()

/** Leaves longer lines without colours: a file with one of 10,000 digits would stop the window for minutes. */
function boundLines(language: StreamLanguage<unknown>) {
  if (bounded.has(language)) return
  bounded.add(language)
  const { streamParser: parser } = language as unknown as { streamParser: StreamParser<unknown> }
  const { token } = parser
  parser.token = (stream, state) => {
    if (stream.string.length <= longestLine) return token.call(parser, stream, state)
    stream.skipToEnd()
    return null
  }
}

/** The time to colour Markdown grows with the square of a paragraph's length, so longer files stay without colours. */
const longestMarkdown = 100_000

export const canHaveColours = (path: string, length: number) =>
  length <= longestMarkdown || languageOf(path)?.name !== 'Markdown'

/**
 * Gives what colours and indents the text, without what else comes with a language: that closes tags by itself, and
 * whoever types the closing tag too would have it twice.
 */
export async function loadGrammar(path: string) {
  const grammar = await languageOf(path)?.load()
  if (grammar?.language instanceof StreamLanguage) boundLines(grammar.language)
  return grammar?.language
}
