import { expect, test } from 'vitest'

import { applyBoxes, boxesOf, modeOf, octalOf, parseOctal, withBox } from './permissions'

test('letters, boxes and digits say the same', () => {
  expect(octalOf(boxesOf([modeOf('rwxr-x--x')]))).toBe('751')
  expect(octalOf(boxesOf([modeOf('------r--')]))).toBe('004')
  expect(parseOctal('0640')).toEqual(boxesOf([0o640]))
  expect(['', '64', '648', '4755', ' 644'].map(parseOctal).filter(Boolean)).toEqual([])
})

test('of many entries, only the boxes that were set change', () => {
  const modes = [0o755, 0o644, 0o600]
  const boxes = withBox(withBox(boxesOf(modes), 0o004, false), 0o020, true)
  expect(octalOf(boxes)).toBe('')
  expect(modes.map(mode => applyBoxes(boxes, mode))).toEqual([0o771, 0o660, 0o620])
})
