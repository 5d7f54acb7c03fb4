import { LanguageDescription } from '@codemirror/language'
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
