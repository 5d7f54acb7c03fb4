/** What a file's bytes have beyond its lines. The editor would lose it, so it is put back on saving. */
export interface TextForm {
  hasByteOrderMark: boolean
  /** In a mixed file only "\n" ends a line, and each "\r" stays where it is, as a character. */
  lineEnding: 'LF' | 'CRLF' | 'mixed'
  /**
   * The last line has a line end too. It stays so when somebody adds a line, and a new file gets one: cron ignores a whole
   * file without.
   */
  endsLastLine: boolean
}

const byteOrderMark = '\uFEFF'

/** Gives the text with "\n" between its lines. */
export function takeApart(content: string): { text: string; form: TextForm } {
  const hasByteOrderMark = content.startsWith(byteOrderMark)
  const text = hasByteOrderMark ? content.slice(1) : content
  const endsLastLine = !text || text.endsWith('\n')
  if (!text.includes('\r')) return { text, form: { hasByteOrderMark, lineEnding: 'LF', endsLastLine } }
  const isMixed = /\r(?!\n)|(?<!\r)\n/.test(text)
  if (isMixed) return { text, form: { hasByteOrderMark, lineEnding: 'mixed', endsLastLine } }
  return { text: text.replaceAll('\r\n', '\n'), form: { hasByteOrderMark, lineEnding: 'CRLF', endsLastLine } }
}

/** The editor hands out its lines with "\n" between them. */
export function putTogether(text: string, form: TextForm): string {
  const { hasByteOrderMark, lineEnding, endsLastLine } = form
  const whole = endsLastLine && text && !text.endsWith('\n') ? `${text}\n` : text
  // A "\r" is there already if the file was mixed before and an undo has brought that text back.
  const lines = lineEnding === 'CRLF' ? whole.replace(/\r?\n/g, '\r\n') : whole
  return hasByteOrderMark ? byteOrderMark + lines : lines
}

/** One step of indentation as most lines of the file have it: a makefile breaks on blanks, YAML on tabs. */
export function indentationOf(text: string): string {
  const linesWith = (start: RegExp) => text.match(start)?.length ?? 0
  if (linesWith(/^\t/gm) > linesWith(/^ {2}/gm)) return '\t'
  return /^ {4}\S/m.test(text) && !/^ {2}\S/m.test(text) ? '    ' : '  '
}
