import { LanguageDescription, StreamLanguage, type StreamParser } from '@codemirror/language'
import { languages } from '@codemirror/language-data'
import type { Text } from '@codemirror/state'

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

/** The time to colour a paragraph of Markdown grows with the square of its length. */
const longestParagraph = 10_000

interface MarkdownParser {
  parseInline(text: string, offset: number): unknown[]
}

/** Leaves what is in longer paragraphs without colours. */
function boundParagraphs(parser: MarkdownParser) {
  if (bounded.has(parser)) return
  bounded.add(parser)
  const parse = parser.parseInline
  parser.parseInline = (text, offset) =>
    text.length <= longestParagraph ? parse.call(parser, text, offset) : []
}

/** In other languages a line can be a single word, which is read anew after each key. Five million characters take seconds. */
const longestLineOfWords = 500_000

/** Whether the text can have colours without holding up whoever types into it. */
export function canHaveColours(path: string, text: Text): boolean {
  const isMarkdown = languageOf(path)?.name === 'Markdown'
  if (isMarkdown && text.length > 100_000) return false
  const longest = isMarkdown ? longestParagraph : longestLineOfWords
  for (const line of text.iterLines()) if (line.length > longest) return false
  return true
}

/**
 * Gives what colours and indents the text, without what else comes with a language: that closes tags by itself, and
 * whoever types the closing tag too would have it twice.
 */
export async function loadGrammar(path: string) {
  const grammar = await languageOf(path)?.load()
  if (!grammar) return undefined
  const { language } = grammar
  if (language instanceof StreamLanguage) boundLines(language)
  if ('parseInline' in language.parser) boundParagraphs(language.parser as unknown as MarkdownParser)
  return language
}
