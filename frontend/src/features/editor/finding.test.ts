import { undo } from '@codemirror/commands'
import { Text } from '@codemirror/state'
import { expect, test } from 'vitest'

import { findNext, findPrevious, replaceAll, replaceNext, setPattern } from './finding'
import { Pattern, type Query } from './pattern'
import { TextBuffer } from './text-buffer'

const open = (content: string, query: Partial<Query>) => {
  const marks = { isDirty: false }
  const buffer = new TextBuffer('/notes', content, isDirty => (marks.isDirty = isDirty))
  const pattern = Pattern.of({ search: '', replace: '', caseSensitive: false, regexp: false, ...query })!
  setPattern(buffer.view, pattern)
  return { buffer, pattern, marks, view: buffer.view }
}

const regexp = true

test.each<[string, Partial<Query>, string, string, number]>([
  ['any case', { search: 'port', replace: 'Port' }, 'port PORT\n', 'Port Port\n', 2],
  ['one case', { search: 'PORT', replace: 'p', caseSensitive: true }, 'port PORT\n', 'port p\n', 1],
  ['signs as they are', { search: '$1.*\\n', replace: '$&\\n' }, 'a$1.*\\n\n', 'a$&\\n\n', 1],
  ['groups', { search: '(\\w+)=(\\w+)', replace: '$2=$1 $& $$', regexp }, 'a=b', 'b=a a=b $', 1],
  ['a group that matched nothing', { search: '(#)?a', replace: '<$1>', regexp }, 'a #a', '<> <#>', 2],
  ['a lone brace', { search: 'server {', replace: 'x', regexp }, 'server {\n}\n', 'x\n}\n', 1],
  ['new lines', { search: ',', replace: ',\\n\\t', regexp }, 'a,b\r\n', 'a,\r\n\tb\r\n', 1],
  ['joined lines', { search: '\\n\\s*', replace: ' ', regexp }, 'a\n  b\nc', 'a b c', 2],
  ['blanks, and no line ends', { search: '\\s+', replace: ' ', regexp }, 'a  b\n\n\tc\n', 'a b\n\n c\n', 2],
  ['other signs, and no line ends', { search: '=[^ ]*', replace: '', regexp }, 'a=b\nc=d e\n', 'a\nc e\n', 2],
  ['the start of lines', { search: '^', replace: '# ', regexp }, 'a\n\nb\n', '# a\n# \n# b\n', 3],
  ['the end of mixed lines', { search: '$', replace: ';', regexp }, 'a\r\nb\nc\r\n', 'a;\r\nb;\nc;\r\n', 3],
])('"Replace all" replaces %s, and one undo takes it back', (_, query, content, replaced, count) => {
  const { buffer, pattern, marks, view } = open(content, query)
  expect(pattern.count(view.state.doc, 1000)).toBe(count)
  expect(replaceAll(view)).toBe(count)
  expect([buffer.version().content, marks.isDirty]).toEqual([replaced, true])
  undo(view)
  expect([buffer.version().content, marks.isDirty]).toEqual([content, false])
})

test('the search goes round in both directions, also over matches of no length', () => {
  const { view } = open('a\nb\n', { search: '^', regexp })
  const places = [findNext, findNext, findPrevious, findPrevious].map(find => {
    find(view)
    return view.state.selection.main.head
  })
  expect(places).toEqual([2, 0, 2, 0])
})

test('"Replace" goes on behind what it has written', () => {
  const { buffer, view } = open('a b a', { search: 'a', replace: 'aa' })
  findNext(view)
  replaceNext(view)
  replaceNext(view)
  expect(buffer.version().content).toBe('aa b aa')
})

test.each([
  ['.*a.*a.*b', Array(30_000).fill('a'.repeat(130))],
  ['"id":.*"titles"', ['{"id":1,"title":"a"},'.repeat(150_000)]],
])('the expression %s would stop the window for minutes, and is given up', (search, lines) => {
  const pattern = Pattern.of({ search, replace: '', caseSensitive: false, regexp: true })
  expect(pattern?.count(Text.of(lines), 1000)).toBe(undefined)
})

test('an expression finds its matches in a single line of megabytes', () => {
  const pattern = Pattern.of({ search: '"id":\\d+', replace: '', caseSensitive: false, regexp: true })
  expect(pattern?.count(Text.of(['{"id":1,"title":"a"},'.repeat(150_000)]), 1_000_000)).toBe(150_000)
})
