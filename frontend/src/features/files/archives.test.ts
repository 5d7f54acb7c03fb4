import { expect, test } from 'vitest'

import { folderNameOf, suggestedStem } from './archive-names'
import { archiveTree } from './archive-tree'

test('members become folders, whatever their order and spelling', () => {
  const paths = ['./', './b', 'docs/deep/x', '/etc/hosts', 'A', 'docs/', 'b', 'both', 'both/in', 'docs//y']
  const list = archiveTree(
    '/srv/a.zip',
    paths.map(path => ({ path, isDir: path.endsWith('/') })),
  )
  const shown = (path: string) =>
    list(path).entries.map(({ path, isDir }) => path.slice(11) + (isDir ? '/' : ''))
  expect(shown('/srv/a.zip')).toEqual(['A', 'b', 'both/', 'docs/', 'etc/'])
  expect(shown('/srv/a.zip/docs/')).toEqual(['docs/deep/', 'docs/y'])
  expect(() => list('/srv/a.zip/b')).toThrow('no such folder')
})

test.each([
  ['site.TAR.GZ', 'site'],
  ['a.b.tbz2', 'a.b'],
  ['.zip', '.zip-extracted'],
  ['...tar', '...tar-extracted'],
])('%s is unpacked into %s', (archive, folder) => expect(folderNameOf(archive)).toBe(folder))

test('a new archive is named after its only entry', () => {
  const entry = (name: string, isDir = false) => ({ name, path: '', isDir, isHidden: false })
  const choices = [[entry('notes.txt')], [entry('example.org', true)], [entry('a'), entry('b')]]
  expect(choices.map(suggestedStem)).toEqual(['notes', 'example.org', 'Archive'])
})
