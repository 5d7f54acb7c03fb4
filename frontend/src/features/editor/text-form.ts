/** What a file's bytes have beyond its lines. The editor would lose it, so it is put back on saving. */
export interface TextForm {
  hasByteOrderMark: boolean
  /** In a mixed file only "\n" ends a line, and each "\r" stays where it is, as a character. */
  lineEnding: 'LF' | 'CRLF' | 'mixed'
}

const byteOrderMark = '\uFEFF'

export function takeApart(content: string): { text: string; form: TextForm } {
  const hasByteOrderMark = content.startsWith(byteOrderMark)
  const text = hasByteOrderMark ? content.slice(1) : content
  if (!text.includes('\r')) return { text, form: { hasByteOrderMark, lineEnding: 'LF' } }
  const isMixed = /\r(?!\n)|(?<!\r)\n/.test(text)
  return { text, form: { hasByteOrderMark, lineEnding: isMixed ? 'mixed' : 'CRLF' } }
}

/** The editor hands out its lines with "\n" between them. */
export function putTogether(text: string, { hasByteOrderMark, lineEnding }: TextForm): string {
  const lines = lineEnding === 'CRLF' ? text.replaceAll('\n', '\r\n') : text
  return hasByteOrderMark ? byteOrderMark + lines : lines
}

/** One step of indentation as the file has it: a makefile breaks on blanks, YAML on tabs. */
export function indentationOf(text: string): string {
  if (/^\t/m.test(text)) return '\t'
  return /^ {4}\S/m.test(text) && !/^ {2}\S/m.test(text) ? '    ' : '  '
}
