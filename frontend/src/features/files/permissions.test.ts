import { expect, test } from 'vitest'

import { boxesOf, modeOf, octalOf, parseOctal, withBox, type Boxes } from './permissions'

const applied = ({ on, kept }: Boxes, mode: number) => (on & ~kept) | (mode & kept)

test('letters, boxes and digits say the same', () => {
  for (const [letters, digits] of [
    ['rwxr-x--x', '751'],
    ['------r--', '004'],
    ['rwxr-sr-x', '2755'],
    ['rwSr--r-T', '5644'],
  ] as const)
    expect(octalOf(boxesOf([modeOf(letters)]))).toBe(digits)
  expect(parseOctal('640')).toEqual(boxesOf([0o640]))
  expect(['', '64', '648', '04755', ' 644'].map(parseOctal).filter(Boolean)).toEqual([])
})

test('of many entries, only the boxes that were set change', () => {
  const modes = [0o2755, 0o644, 0o600]
  const boxes = withBox(withBox(boxesOf(modes), 0o004, false), 0o020, true)
  expect(octalOf(boxes)).toBe('')
  expect(modes.map(mode => applied(boxes, mode))).toEqual([0o2771, 0o660, 0o620])
})

test('special bits change only by four digits', () => {
  const modes = [0o2755, 0o1777]
  for (const [digits, changed] of [
    ['750', [0o2750, 0o1750]],
    ['0750', [0o750, 0o750]],
    ['2750', [0o2750, 0o2750]],
  ] as const) {
    const boxes = parseOctal(digits)!
    expect(octalOf(boxes)).toBe(digits)
    expect(modes.map(mode => applied(boxes, mode))).toEqual(changed)
  }
})
