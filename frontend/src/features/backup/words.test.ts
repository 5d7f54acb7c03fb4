import { expect, test } from 'vitest'

import { shortPath } from './words'

test.each([
  ['/home/anna/backups', '~/backups'],
  ['/home/anna', '~'],
  ['/home/annabel/b', '/home/annabel/b'],
  ['/mnt/nas/people/anna/backups', '/mnt/…a/backups'],
])('%s is shown as %s', (path, shown) => expect(shortPath(path, '/home/anna', 15)).toBe(shown))
