import { expect, test } from 'vitest'

import { placeNotices, type Box } from './notice-placement'

const box = (left: number, top: number, right: number, bottom: number): Box => ({ left, top, right, bottom })
const bottom = (right: number, inset: number) => ({ side: 'bottom', right, inset, behindDialogs: false })
const corner = bottom(16, 16)

// The window is 1280 x 800, the stack 100 high: the column is 944 to 1264, the band 684 to 784.
test.each<[string, { stack?: number; width?: number; dialogs?: Box[]; avoided?: Box[] }, object]>([
  ['nothing in the way', {}, corner],
  ['no notice, whatever is open', { stack: 0, dialogs: [box(900, 600, 1280, 800)] }, corner],
  ['a panel in the corner', { avoided: [box(900, 700, 1280, 800)] }, bottom(16, 116)],
  [
    'two panels, one above the other',
    { avoided: [box(900, 600, 1280, 690), box(900, 700, 1280, 800)] },
    bottom(16, 216),
  ],
  ['a panel beside the column', { avoided: [box(0, 700, 944, 800)] }, corner],
  ['a panel above the stack', { avoided: [box(900, 100, 1280, 684)] }, corner],
  ['a dialog in the middle', { dialogs: [box(400, 200, 880, 750)] }, corner],
  ['a dialog in the corner', { dialogs: [box(900, 400, 1280, 800)] }, bottom(396, 16)],
  [
    'a wide dialog that leaves the top free',
    { dialogs: [box(100, 200, 1200, 750)] },
    { ...corner, side: 'top', inset: 64 },
  ],
  ['a dialog over everything', { dialogs: [box(100, 50, 1200, 750)] }, { ...corner, behindDialogs: true }],
  ['a window narrower than a notice', { width: 300 }, { ...corner, side: 'bottom', behindDialogs: true }],
])('%s', (_, { width = 1280, stack = 100, dialogs = [], avoided = [] }, expected) => {
  expect(placeNotices({ width, height: 800, stack, dialogs, avoided })).toEqual(expected)
})
