import { execFileSync } from 'node:child_process'

import { expect, test } from 'vitest'

import { inOneLine, joinPath, liesIn, nameOf, nameRefusal, parentOf, splitEnding, typedPath } from './paths'

test.each([
  ['/', '/', '/'],
  ['/srv', '/', 'srv'],
  ['/srv/www/', '/srv', 'www'],
  ['/srv//www', '/srv', 'www'],
  ['/srv/a ', '/srv', 'a '],
])('%j lies in %j and is called %j', (path, parent, name) => {
  expect([parentOf(path), nameOf(path)]).toEqual([parent, name])
})

test('the root gets no second slash', () => {
  expect([joinPath('/', 'a'), joinPath('/srv/', 'a')]).toEqual(['/a', '/srv/a'])
})

test.each([
  ['/srv/www', '/srv', true],
  ['/srv', '/srv/', true],
  ['/srv', '/', true],
  ['/srv2', '/srv', false],
  ['/', '/srv', false],
])('%j in %j: %j', (path, folder, expected) => expect(liesIn(path, folder)).toBe(expected))

test.each([
  ['notes.txt', 'notes'],
  ['site.v2.tar.gz', 'site.v2'],
  ['.bashrc', '.bashrc'],
  ['.env.local', '.env'],
  ['Makefile', 'Makefile'],
])('%j without its ending is %j', (name, stem) => {
  expect(splitEnding(name)).toEqual([stem, name.slice(stem.length)])
})

test.each([
  ['~', '/home/ada/'],
  ['~/site', '/home/ada/site'],
  ['~site', '/srv/~site'],
  ['www', '/srv/www'],
  ['/etc', '/etc'],
])('typed in /srv, %j leads to %j', (text, path) => expect(typedPath(text, '/srv', '/home/ada')).toBe(path))

test('names that could not be, or would mean something else, are refused', () => {
  const isRefused = (name: string) => nameRefusal(name, name => name === 'taken') !== undefined
  expect(['', ' ', '/', 'a/b', '.', '..', 'taken'].filter(name => !isRefused(name))).toEqual([])
  expect(['...', '.env', 'Taken', 'a b'].filter(isRefused)).toEqual([])
})

test('a path of nothing but slashes, as an odd server can name, takes no time', () => {
  const path = `${'/'.repeat(200_000)}x`
  expect([nameOf(path), parentOf(path)]).toEqual(['x', '/'])
})

test('a copied path stays one word of one line, whatever another account has put into the name', () => {
  const path = "/srv/it's \\n\nreboot\x1b"
  expect(inOneLine('/srv/a b')).toBe('/srv/a b')
  expect(execFileSync('bash', ['-c', `printf %s ${inOneLine(path)}`], { encoding: 'utf8' })).toBe(path)
})
