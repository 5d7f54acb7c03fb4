import assert from 'node:assert/strict'
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'

import { circlesIn, importsBelow, includesBelow, upwardIn } from './circles.mjs'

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

test('the back end includes only downwards in the table of ARCHITECTURE.md', () => {
  const [table] = readFileSync(join(root, 'ARCHITECTURE.md'), 'utf8').split('| in `frontend/src` |')
  const order = [...table.matchAll(/^\| `(\w+)` \|/gm)].map(([, folder]) => folder)
  const folders = readdirSync(join(root, 'src'), { withFileTypes: true }).filter(entry => entry.isDirectory())
  assert.deepEqual(order.toSorted(), folders.map(({ name }) => name).toSorted())
  const [, uses, upwards] = trees[0]
  assert.deepEqual(upwardIn([...uses, upwards], order), [upwards])
})
