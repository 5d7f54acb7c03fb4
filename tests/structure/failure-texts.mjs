import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'

const comments = /\/\*[^]*?\*\/|(?<!:)\/\/.*/g

/** All that the back end can say to the page, which its log can't. Literals that are broken over lines are joined. */
export function saidBelow(root) {
  const files = readdirSync(root, { recursive: true }).filter(file => /\.(h|cpp|sh)$/.test(file))
  return files.flatMap(file => {
    const source = readFileSync(join(root, file), 'utf8')
    if (file.endsWith('.sh')) return source
    const code = source
      .replace(comments, '')
      .replace(/\blog::\w+\([^;]*;/g, '')
      .replace(/(?<!\\)"(?:\s|\\\n)+"/g, '')
    return [...code.matchAll(/"((?:[^"\\\n]|\\.)*)"/g)].map(([, text]) => text.replaceAll('\\"', '"'))
  })
}

const expression = /(?<=[\s(])\/((?:[^/\\\n]|\\.)+)\/[a-z]*/
const literal = /'([^'\n]+)'|"([^"\n]+)"|`([^`\n]+)`/
const texts = new RegExp(`${expression.source}|${literal.source}`, 'g')
const betweenWords = /\[[^\]]*\]|\\.|: |[()|^$*+?.]+[:!]?/

/** What a file of the page looks for in texts, by literals and regular expressions. What it exports is its own. */
export const soughtIn = source =>
  [
    ...source
      .replace(comments, '')
      .replace(/^export const \w+ = ["'].*$/gm, '')
      .matchAll(texts),
  ].flatMap(([, expression, ...literals]) =>
    expression
      ? expression.split(betweenWords).filter(piece => /[a-z]{3}/i.test(piece))
      : literals.flatMap(text => text?.split(/\$\{[^}]*\}/) ?? []),
  )
