import { expect, test } from 'vitest'

import { directionalNeighbour, layoutRects } from './pane-geometry'
import { cycle } from './pane-tree'
import type { Orientation, PaneNode } from './types'

const leaf = (tabId: string): PaneNode => ({ kind: 'leaf', tabId })
const split = (id: string, orientation: Orientation, ratio: number, first: PaneNode, second: PaneNode) =>
  ({ kind: 'split', id, orientation, ratio, first, second }) as PaneNode

// a | b over c
const tree = split('s', 'row', 0.25, leaf('a'), split('t', 'column', 0.5, leaf('b'), leaf('c')))

test('panes share the area as their ratios say, a dragged divider first', () => {
  expect(layoutRects(tree).panes).toEqual({
    a: { x: 0, y: 0, width: 0.25, height: 1 },
    b: { x: 0.25, y: 0, width: 0.75, height: 0.5 },
    c: { x: 0.25, y: 0.5, width: 0.75, height: 0.5 },
  })
  const { panes, splits } = layoutRects(tree, { t: 0.75 })
  expect(panes.c).toEqual({ x: 0.25, y: 0.75, width: 0.75, height: 0.25 })
  expect(splits.map(({ id, ratio }) => [id, ratio])).toEqual([
    ['s', 0.25],
    ['t', 0.75],
  ])
})

test('a direction leads to the nearest pane that lies there', () => {
  const { panes } = layoutRects(tree, { t: 0.4 })
  for (const [from, direction, to] of [
    ['a', 'right', 'c'], // the longer edge
    ['a', 'left', undefined],
    ['a', 'down', undefined],
    ['b', 'down', 'c'],
    ['c', 'up', 'b'],
    ['c', 'left', 'a'],
    ['none', 'left', undefined],
  ] as const)
    expect(directionalNeighbour(panes, from, direction), `${from} ${direction}`).toBe(to)
})

test('cycling goes around', () => {
  expect(cycle(['a', 'b', 'c'], 'a', -1)).toBe('c')
  expect(cycle(['a', 'b', 'c'], 'c', 1)).toBe('a')
  expect(cycle(['a', 'b', 'c'], 'none', 1)).toBe('a')
  expect(cycle([], 'a', 1)).toBeUndefined()
})
