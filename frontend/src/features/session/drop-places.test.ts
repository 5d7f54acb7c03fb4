import { expect, test } from 'vitest'

import { placementAt } from './drop-places'

const area = { x: 200, y: 50, width: 1000, height: 600 }
const alone = { a: { x: 0, y: 0, width: 1, height: 1 } }
const two = { a: { x: 0, y: 0, width: 0.5, height: 1 }, b: { x: 0.5, y: 0, width: 0.5, height: 1 } }

test.each([
  ['the middle of a pane', two, 450, 350, 'tab', { kind: 'swap', target: 'a' }],
  ['near a divider', two, 710, 350, 'tab', { kind: 'beside', target: 'b', side: 'left' }],
  ['the lower part of a pane', two, 950, 600, 'tab', { kind: 'beside', target: 'b', side: 'bottom' }],
  ['the edge of the area', two, 950, 645, 'tab', { kind: 'edge', target: 'a', side: 'bottom' }],
  ['the edge, for one of the panes', two, 300, 55, 'a', { kind: 'edge', target: 'b', side: 'top' }],
  ['the edge of a single pane', alone, 1195, 350, 'tab', { kind: 'beside', target: 'a', side: 'right' }],
  ['a pane on itself', two, 450, 350, 'a', undefined],
  ['a tab on itself', alone, 1195, 350, 'a', undefined],
  ['beside the area', two, 190, 350, 'tab', undefined],
])('%s', (_, panes, x, y, dragged, placement) => {
  expect(placementAt(panes, area, { x, y }, dragged)).toEqual(placement)
})
