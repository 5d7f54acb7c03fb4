import type { Text } from '@codemirror/state'

/** What somebody looks for. */
export interface Query {
  search: string
  caseSensitive: boolean
  regexp: boolean
}

export interface Match {
  from: number
  to: number
  /** What takes its place when this is to replace it. */
  replacement: (template: string) => string
}

/** Finds what a query asks for, in texts of several megabytes while somebody types the word. */
export class Pattern {
  private constructor(
    readonly query: Query,
    private readonly expression: RegExp,
    private readonly spansLines: boolean,
  ) {}

  /** Gives nothing for an empty or invalid search. */
  static of(query: Query): Pattern | undefined {
    const { search, caseSensitive, regexp } = query
    const flags = caseSensitive ? 'gm' : 'gim'
    if (!search) return undefined
    if (!regexp) {
      const literal = new RegExp(search.replace(/[\\^$.*+?()[\]{}|/]/g, '\\$&'), `${flags}u`)
      return new Pattern(query, literal, false)
    }
    // Without "u", an expression may have a lone brace, as in "server {", and escape any character.
    const expression = compile(search, `${flags}u`) ?? compile(search, flags)
    // An expression sees one line at a time, as in grep and sed, unless it names line ends: else "\s+" would join lines.
    return expression && new Pattern(query, expression, /\\[nr]/.test(search))
  }

  /** The matches that begin between these places, in their order. */
  *matches(text: Text, from = 0, to = text.length): Generator<Match> {
    for (const part of this.partsOf(text, from, to))
      for (const match of this.matchesIn(part, from)) {
        if (match.from > to) return
        yield match
      }
  }

  private partsOf(text: Text, from: number, to: number): Iterable<Part> {
    return this.spansLines ? wholeLines(text, from, to) : singleLines(text, from, to)
  }

  private *matchesIn(part: Part, from: number): Generator<Match> {
    const { expression, query } = this
    let next = Math.max(0, from - part.from)
    for (;;) {
      expression.lastIndex = next // somebody else can have searched since the last match
      const match = expression.exec(part.text)
      if (!match) return
      const start = part.from + match.index
      next = expression.lastIndex
      if (match[0] === '') next += part.text.codePointAt(match.index)! > 0xffff ? 2 : 1
      yield {
        from: start,
        to: start + match[0].length,
        replacement: template => (query.regexp ? fill(template, match) : template),
      }
    }
  }
}

interface Part {
  from: number
  text: string
}

function wholeLines(text: Text, from: number, to: number): Part[] {
  const start = text.lineAt(from).from
  return [{ from: start, text: text.sliceString(start, text.lineAt(to).to) }]
}

function* singleLines(text: Text, from: number, to: number): Generator<Part> {
  const first = text.lineAt(from)
  let start = first.from
  for (const line of text.iterLines(first.number, text.lineAt(to).number + 1)) {
    // After the file's last line end the editor shows an empty line, which the file doesn't have.
    if (line === '' && start === text.length && start > 0) return
    // With mixed line endings, a "\r" at the end belongs to the line end.
    yield { from: start, text: line.endsWith('\r') ? line.slice(0, -1) : line }
    start += line.length + 1
  }
}

function compile(source: string, flags: string): RegExp | undefined {
  try {
    return new RegExp(source, flags)
  } catch {
    return undefined
  }
}

const escapes: Record<string, string> = { n: '\n', r: '\r', t: '\t', '\\': '\\' }

/** Puts the match and its groups into the replacement, as "$&" and "$1". */
function fill(template: string, match: RegExpExecArray): string {
  return template.replace(
    /\\([nrt\\])|\$([$&]|\d\d?)/g,
    (whole, escape: string | undefined, name: string = '') => {
      if (escape) return escapes[escape]!
      if (name === '$') return '$'
      if (name === '&') return match[0]
      // With fewer than twelve groups, "$12" is the first one and a 2.
      const number = [name, name.charAt(0)].find(
        digits => Number(digits) > 0 && Number(digits) < match.length,
      )
      return number ? (match[Number(number)] ?? '') + name.slice(number.length) : whole
    },
  )
}
