import type { Text } from '@codemirror/state'

/** What the fields of the find bar say. */
export interface Query {
  search: string
  replace: string
  caseSensitive: boolean
  regexp: boolean
}

export interface Match {
  from: number
  to: number
  /** What takes its place. */
  replacement: () => string
}

/** Finds what a query asks for, in texts of several megabytes while somebody types the word. */
export class Pattern {
  private constructor(
    private readonly expression: RegExp,
    private readonly spansLines: boolean,
    private readonly replacementFor: (match: RegExpExecArray) => string,
  ) {}

  /** Gives nothing for an empty or invalid search. */
  static of({ search, replace, caseSensitive, regexp }: Query): Pattern | undefined {
    const flags = caseSensitive ? 'gm' : 'gim'
    if (!search) return undefined
    if (!regexp) {
      const literal = new RegExp(search.replace(/[\\^$.*+?()[\]{}|/]/g, '\\$&'), `${flags}u`)
      return new Pattern(literal, false, () => replace)
    }
    // Without "u", an expression may have a lone brace, as in "server {", and escape any character.
    const expression = compile(search, `${flags}u`) ?? compile(search, flags)
    // An expression sees one line at a time, as in grep and sed, unless it names line ends: else "\s+" would join lines.
    return expression && new Pattern(expression, /\\[nr]/.test(search), match => fill(replace, match))
  }

  /** The matches that begin between these places, in their order. */
  *matches(text: Text, from = 0, to = text.length): Generator<Match> {
    for (const part of this.partsOf(text, from, to))
      for (const match of this.matchesIn(part, from)) {
        if (match.from > to) return
        yield match
      }
  }

  /**
   * Stops counting at `most`. Gives nothing when it takes too long: with expressions like ".*a.*b" the time grows with the
   * cube of a line's length, and a large log would stop the window for minutes.
   */
  count(text: Text, most: number): number | undefined {
    const end = performance.now() + patience
    let count = 0
    for (const part of this.partsOf(text, 0, text.length)) {
      if (!this.isQuickIn(part.text)) return undefined
      for (const _ of this.matchesIn(part, 0)) if (++count === most) return count
      if (performance.now() > end) return undefined
    }
    return count
  }

  /**
   * Nothing ends a search within a line, and a JSON file can be a single line of megabytes. So ever longer beginnings of
   * the line are tried first: where the time grows faster than the line, that shows long before its end.
   */
  private isQuickIn(line: string): boolean {
    for (let length = 1000; length < line.length; length *= 2) {
      const began = performance.now()
      for (const _ of this.matchesIn({ from: 0, text: line.slice(0, length) }, 0));
      if (performance.now() - began > patience / 5) return false
    }
    return true
  }

  private partsOf(text: Text, from: number, to: number): Iterable<Part> {
    return this.spansLines ? wholeLines(text, from, to) : singleLines(text, from, to)
  }

  private *matchesIn(part: Part, from: number): Generator<Match> {
    const { expression } = this
    let next = Math.max(0, from - part.from)
    for (;;) {
      expression.lastIndex = next // somebody else can have searched since the last match
      const match = expression.exec(part.text)
      if (!match) return
      const start = part.from + match.index
      next = expression.lastIndex
      if (match[0] === '') next += part.text.codePointAt(match.index)! > 0xffff ? 2 : 1
      yield { from: start, to: start + match[0].length, replacement: () => this.replacementFor(match) }
    }
  }
}

/** In milliseconds. A search through the largest file takes some ten. */
const patience = 500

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
