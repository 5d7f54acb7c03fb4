import assert from 'node:assert/strict'
import { join } from 'node:path'
import { test } from 'node:test'

import { circlesIn, importsBelow, includesBelow } from './circles.mjs'

const root = join(import.meta.dirname, '../..')

const trees = [
  ['the back end', includesBelow(join(root, 'src')), { from: 'utils/text.h', to: 'shell/app.h' }],
  [
    'the page',
    importsBelow(join(root, 'frontend/src')),
    { from: 'features/hosts/a.ts', to: 'features/terminal/b' },
  ],
]

for (const [name, uses, upwards] of trees) {
  test(`no circle joins sibling folders of ${name}`, () => assert.deepEqual(circlesIn(uses), []))

  test(`a use that points upwards in ${name} is named`, () =>
    assert.ok(
      circlesIn([...uses, upwards])
        .flat()
        .includes(`${upwards.from} -> ${upwards.to}`),
    ))
}
