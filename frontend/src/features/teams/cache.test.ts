import { expect, test } from 'vitest'

import { readPolicy } from './cache'

test.each([
  [
    { limits: { commands: 'ask', files: 'read', filesAsRoot: true } },
    { limits: { commands: 'ask', files: 'read', filesAsRoot: true } },
  ],
  [{}, { limits: null }],
  [{ limits: { commands: 'everything', files: 'read' } }, null],
  [{ limits: { commands: 'ask' } }, null],
  [{ limits: 'none' }, null],
  [true, null],
])('a policy of %j for agents is read as %j', (agents, expected) => {
  expect(readPolicy({ agents })?.agents).toEqual(expected)
})
