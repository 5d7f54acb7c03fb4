import { redo, undo } from '@codemirror/commands'
import { language } from '@codemirror/language'
import { Text, type StateCommand } from '@codemirror/state'
import { EditorView } from '@codemirror/view'
import { expect, test, vi } from 'vitest'

import { canHaveColours, languageOf, loadGrammar } from './languages'
import { TextBuffer } from './text-buffer'
import { indentationOf } from './text-form'

/** Types a line in front of the text, as Enter would end it. */
function addLine({ view }: TextBuffer) {
  view.dispatch({ changes: { from: 0, insert: `new${view.state.lineBreak}` } })
}

test.each([
  ['nothing', '', 'new\n'],
  ['LF', 'a\nb\n', 'new\na\nb\n'],
  ['CRLF', 'a\r\nb\r\n', 'new\r\na\r\nb\r\n'],
  ['CRLF without a last ending', 'a\r\nb', 'new\r\na\r\nb'],
  ['both endings', 'a\r\nb\nc\r\n', 'new\na\r\nb\nc\r\n'],
  ['a lone CR among CRLF', 'a\rb\r\n', 'new\na\rb\r\n'],
  ['a byte order mark', '\uFEFFa\r\n', '\uFEFFnew\r\na\r\n'],
  ['other separators and a NUL', 'a\u2028b\u0085\0\f', 'new\na\u2028b\u0085\0\f'],
])('a file with %s keeps every byte that was not edited', (_, content, edited) => {
  const buffer = new TextBuffer('/notes', content, () => {})
  expect(buffer.version().content).toBe(content)
  addLine(buffer)
  expect(buffer.version().content).toBe(edited)
})

test.each([
  ['a\n', 'a\nlast\n'],
  ['a\r\n', 'a\r\nlast\r\n'],
  ['a', 'alast'],
  ['', 'last\n'],
])('a line added at the end of %j is ended as the last one was', (content, edited) => {
  const buffer = new TextBuffer('/etc/cron.d/backup', content, () => {})
  buffer.view.dispatch({ changes: { from: buffer.view.state.doc.length, insert: 'last' } })
  for (let saves = 0; saves < 2; ++saves) {
    const version = buffer.version()
    expect(version.content).toBe(edited)
    buffer.markSaved(version)
  }
})

test.each([
  ['is deleted alone', 'a\r\nb\r\n', [{ from: 3 }], 'a\r\nb'],
  ['is deleted before a part of its line', 'a\nbc\n', [{ from: 4 }, { from: 3 }], 'a\nb'],
  ['is deleted, and its line goes on', 'a\nb\n', [{ from: 3 }, { from: 3, insert: 'c' }], 'a\nbc\n'],
  ['is deleted with the last lines', 'a\nb\n', [{ from: 1 }], 'a\n'],
  ['was only typed in a new file, and is deleted', '', [{ from: 0, insert: 'a\n' }, { from: 1 }], 'a\n'],
])('when the last line end %s, the file ends so', (_, content, edits, edited) => {
  const buffer = new TextBuffer('/notes', content, () => {})
  for (const edit of edits) buffer.view.dispatch({ changes: { ...edit, to: buffer.view.state.doc.length } })
  for (let saves = 0; saves < 2; ++saves) {
    const version = buffer.version()
    expect(version.content).toBe(edited)
    buffer.markSaved(version)
    expect(buffer.savedContent()).toBe(edited)
  }
})

test.each([
  ['/srv/app.sh', '# a'],
  ['/srv/app.env', 'a'],
])('the key for comments never reaches GTK, which would select all of %s', async (path, commented) => {
  const buffer = new TextBuffer(path, 'a', () => {})
  await loadGrammar(path)
  await vi.waitFor(() => {
    const key = { key: '/', ctrlKey: true, cancelable: true }
    const press = new KeyboardEvent('keydown', key)
    buffer.view.contentDOM.dispatchEvent(press)
    expect(press.defaultPrevented).toBe(true)
    expect(buffer.version().content).toBe(commented)
  })
})

test('a tag is closed by nobody but the person who types', async () => {
  const { view } = new TextBuffer('/a.html', '<p', () => {})
  await vi.waitFor(() => expect(view.state.facet(language)).toBeTruthy())
  const insert = () => view.state.update({ changes: { from: 2, insert: '>' }, selection: { anchor: 3 } })
  const isTaken = view.state.facet(EditorView.inputHandler).some(take => take(view, 2, 2, '>', insert))
  expect([isTaken, view.state.doc.toString()]).toEqual([false, '<p'])
})

test('a text is unsaved as long as it differs from what was saved', () => {
  let isDirty = false
  const buffer = new TextBuffer('/notes', 'a', is => (isDirty = is))
  addLine(buffer)
  expect(isDirty).toBe(true)
  undo(buffer.view)
  expect(isDirty).toBe(false)

  addLine(buffer)
  const onItsWay = buffer.version()
  addLine(buffer)
  buffer.markSaved(onItsWay)
  expect(isDirty).toBe(true)
  buffer.markSaved(buffer.version())
  expect(isDirty).toBe(false)
})

test('a text that gave way to that of the file comes back by one undo, as unsaved', () => {
  let isDirty = false
  const buffer = new TextBuffer('/notes', 'a\r\nb\n', is => (isDirty = is))
  addLine(buffer)
  buffer.load('A\r\nb\r\n')
  expect([buffer.version().content, isDirty]).toEqual(['A\r\nb\r\n', false])
  undo(buffer.view)
  expect([buffer.version().content, isDirty]).toEqual(['new\r\na\r\nb\r\n', true])
})

test('undoing a load brings back the stamp of the version before, and undoing what was saved does not', () => {
  const buffer = new TextBuffer('/notes', 'first\n', () => {})
  const { view } = buffer
  const note = (digest: string) => (buffer.stamp = { size: 1, digest })
  const after = (step: StateCommand) => {
    step(view)
    return buffer.stamp?.digest
  }
  note('first')
  addLine(buffer)
  buffer.load('theirs\n')
  note('theirs')
  expect([after(undo), after(redo)]).toEqual(['first', 'theirs'])
  addLine(buffer)
  note('saved')
  expect([after(undo), after(undo)]).toEqual(['saved', 'first'])
  note('overwritten')
  expect(after(redo)).toBe('overwritten')
})

test.each([
  ['/srv/app/main.py', 'Python'],
  ['/srv/app/Dockerfile', 'Dockerfile'],
  ['/etc/nginx/sites-enabled/default', 'Nginx'],
  ['/etc/nginx/nginx.conf', 'Nginx'],
  ['/etc/systemd/system/app.service', 'Properties files'],
  ['/root/.bashrc', 'Shell'],
  ['/srv/a.py/README', undefined],
])('%s is written in %s', (path, language) => expect(languageOf(path)?.name).toBe(language))

test.each(['/srv/CMakeLists.txt', '/root/.bashrc'])(
  'a line in %s that is too long has no colours',
  async path => {
    const language = (await loadGrammar(path))!
    const coloured = (line: string) => language.parser.parse(line).toString() !== 'Document'
    expect([coloured('"text"'), coloured(`"${'0'.repeat(10_000)}"`)]).toEqual([true, false])
  },
)

test.each([
  ['/srv/README.md', 1000, 99, true],
  ['/srv/README.md', 1100, 99, false],
  ['/srv/README.md', 1, 20_000, false],
  ['/srv/main.py', 50_000, 99, true],
  ['/srv/app.min.js', 2, 400_000, true],
  ['/srv/dump.sql', 2, 600_000, false],
])('%s with %d lines of %d characters has colours: %s', (path, lines, length, has) =>
  expect(canHaveColours(path, Text.of(Array(lines).fill('a'.repeat(length))))).toBe(has),
)

test('a text has colours after a paste only if it had them as a file', async () => {
  const { view } = new TextBuffer('/srv/dump.sql', 'select 1\n', () => {})
  const hasColours = () => Boolean(view.state.facet(language))
  await vi.waitFor(() => expect(hasColours()).toBe(true))
  view.dispatch({ changes: { from: 0, insert: 'a'.repeat(600_000) } })
  expect(hasColours()).toBe(false)
  undo(view)
  expect(hasColours()).toBe(true)
})

test('a long paragraph of Markdown holds up nobody', async () => {
  const { parser } = (await loadGrammar('/srv/README.md'))!
  const namesIn = (line: string, lines: number) => parser.parse(`${line}\n`.repeat(lines)).toString()
  expect(namesIn('*a* [b](c)', 10)).toContain('Emphasis')
  expect(namesIn('*a* [b](c)', 2000)).toBe('Document(Paragraph)')
})

test.each([
  ['all:\n\tcc a.c\n', '\t'],
  ['def f():\n    pass\n', '    '],
  ['a:\n  b:\n    c: 1\n', '  '],
  ['a:\n  b: 1\n  c: |\n\tpasted\n', '  '],
])('%j goes on with its own indentation', (text, step) => expect(indentationOf(text)).toBe(step))

test('a letter under a pile of marks is drawn with few of them, and saved with all', () => {
  const content = `a${'\u0301'.repeat(2000)}`
  const buffer = new TextBuffer('/notes', content, () => {})
  expect(buffer.view.contentDOM.textContent).toBe(`a${'\u0301'.repeat(16)}`)
  expect(buffer.version().content).toBe(content)
})

test('characters that would not be seen are marked, and no element takes their place', () => {
  const { contentDOM } = new TextBuffer('/log', '\u001b[32mINFO\t\u202eon\u200b\r', () => {}).view
  const textsOf = (selector: string) =>
    [...contentDOM.querySelectorAll(selector)].map(({ textContent }) => textContent)
  expect(textsOf('.cm-specialChar')).toEqual(['\u001b', '\u202e', '\u200b', '\r'])
  expect(textsOf('.cm-invisible')).toEqual(['\u202e', '\u200b', '\r'])
  expect(contentDOM.querySelector('[contenteditable=false]')).toBeNull()
})
