import { undo } from '@codemirror/commands'
import { Text } from '@codemirror/state'
import { rolldown } from 'rolldown'
import { Worker as Thread } from 'node:worker_threads'
import { beforeAll, expect, test, vi } from 'vitest'

import { Finder } from './finding'
import { Pattern, type Query } from './pattern'
import { SearchedText } from './searched-text'
import { TextBuffer } from './text-buffer'

/** The page's worker in a thread of Node. */
beforeAll(async () => {
  const bundle = await rolldown({ input: `${import.meta.dirname}/search-worker.ts` })
  const { output } = await bundle.generate({ format: 'iife' })
  const globals = `
    const { parentPort } = require('node:worker_threads')
    globalThis.onmessage = undefined
    globalThis.postMessage = message => parentPort.postMessage(message)
    parentPort.on('message', data => onmessage({ data }));`
  class PageWorker {
    private readonly thread = new Thread(`${globals}\n${output[0].code}`, { eval: true })
    postMessage = (message: unknown) => this.thread.postMessage(message)
    terminate = () => void this.thread.terminate()
    set onmessage(hear: (event: { data: unknown }) => void) {
      this.thread.removeAllListeners('message').on('message', data => hear({ data }))
    }
    set onerror(hear: (failure: Error) => void) {
      this.thread.removeAllListeners('error').on('error', hear)
    }
  }
  vi.stubGlobal('Worker', PageWorker)
})

async function open(content: string, query: Partial<Query>) {
  const marks = { isDirty: false }
  const buffer = new TextBuffer('/notes', content, isDirty => (marks.isDirty = isDirty))
  const finder = new Finder(buffer.view)
  const counts: (number | undefined)[] = []
  const pattern = Pattern.of({ search: '', caseSensitive: false, regexp: false, ...query })
  await finder.lookFor(pattern, { onCount: count => counts.push(count), onWait() {} })
  return { buffer, finder, marks, counts, view: buffer.view }
}

const regexp = true

test.each<[string, Partial<Query> & { replace: string }, string, string, number]>([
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
])('"Replace all" replaces %s, and one undo takes it back', async (_, query, content, replaced, count) => {
  const { buffer, finder, marks, counts, view } = await open(content, query)
  expect(counts).toEqual([count])
  expect(await finder.replaceAll(query.replace)).toBe(count)
  expect([buffer.version().content, marks.isDirty]).toEqual([replaced, true])
  undo(view)
  expect([buffer.version().content, marks.isDirty]).toEqual([content, false])
})

test('the search goes round in both directions, also over matches of no length', async () => {
  const { finder, view } = await open('a\nb\nc', { search: '^', regexp })
  const places: number[] = []
  for (const step of ['next', 'next', 'previous', 'previous'] as const) {
    await finder[step]()
    places.push(view.state.selection.main.head)
  }
  expect(places).toEqual([4, 0, 4, 2])
})

test('once the find bar has closed, its last search can go on', async () => {
  const { finder, view } = await open('a1 a2 a3', { search: 'a\\d', regexp })
  await finder.lookFor()
  const found: string[] = []
  for (const step of ['next', 'next', 'previous'] as const) {
    await finder[step](finder.last)
    found.push(view.state.sliceDoc(view.state.selection.main.from, view.state.selection.main.to))
  }
  expect(found).toEqual(['a2', 'a3', 'a2'])
})

test('"Replace" goes on behind what it has written', async () => {
  const { buffer, finder } = await open('a b a', { search: 'a' })
  await Promise.all([finder.replaceNext('aa'), finder.replaceNext('aa')])
  expect(buffer.version().content).toBe('aa b aa')
})

test.each([
  ['(a+)+$', 'a'.repeat(50) + 'b'],
  ['.*a.*a.*b', `${'a'.repeat(130)}\n`.repeat(30_000)],
  ['"id":.*"titles"', '{"id":1,"title":"a"},'.repeat(150_000)],
])('the expression %s would take minutes or longer, and is given up', async (search, content) => {
  const { finder, counts } = await open(content, { search, regexp })
  expect(counts).toEqual([undefined])
  expect(await finder.replaceAll('')).toBe(0)
})

test('an expression finds its matches in a single line of megabytes', async () => {
  const pattern = Pattern.of({ search: '"id":\\d+', caseSensitive: false, regexp })!
  const text = Text.of(['{"id":1,"title":"a"},'.repeat(150_000)])
  const searched = new SearchedText()
  expect(await searched.ask(pattern, text, 'count', [1_000_000])).toBe(150_000)
  searched.end()
})

test('an expression is searched for in the text as it is after each change', async () => {
  const { buffer, finder, counts, view } = await open('a1\nb2\n', { search: '[a-z]\\d', regexp })
  view.dispatch({ changes: { from: 3, insert: 'c3\nd4 ' } })
  view.dispatch({ changes: { from: 0, to: 1, insert: '\n' } })
  expect(await finder.replaceAll('<$&>')).toBe(3)
  expect(buffer.version().content).toBe('\n1\n<c3>\n<d4> <b2>\n')
  expect(counts).toEqual([2, 3])
})

test('whoever types on during a search hears of the new word alone', async () => {
  const { finder } = await open('a1\nb22\n', { search: 'a', regexp })
  const heard: unknown[] = []
  const lookFor = (search: string) =>
    finder.lookFor(Pattern.of({ search, caseSensitive: false, regexp }), {
      onCount: count => heard.push([search, count]),
      onWait() {},
    })
  void lookFor('\\d')
  for (let i = 0; i < 5; ++i) await null // the search has begun, and can't have ended
  await lookFor('\\d\\d')
  expect(heard).toEqual([['\\d\\d', 1]])
})

test('a search that has failed ends none of those after it', async () => {
  const { finder, counts } = await open('a'.repeat(1_000_000), { search: '.+', regexp })
  expect(await finder.replaceAll('$&'.repeat(1000))).toBe(0) // no text can be that long
  const onCount = (count?: number) => counts.push(count)
  for (const end = performance.now() + 1000; performance.now() < end;)
    await finder.lookFor(Pattern.of({ search: 'a+', caseSensitive: false, regexp }), { onCount, onWait() {} })
  expect(counts.filter(count => count !== 1)).toEqual([undefined])
})
