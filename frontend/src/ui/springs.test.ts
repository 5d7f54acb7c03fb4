import { expect, test } from 'vitest'

import { springCurve, type Spring } from './springs'

test.each(['snappy', 'gentle', 'press', 'bouncy'] as Spring[])(
  '%s swings past its end and settles',
  spring => {
    const { easing, duration } = springCurve(spring)
    const points = easing.slice('linear('.length, -1).split(', ').map(Number)
    expect(points[0]).toBe(0)
    expect(points.at(-1)).toBe(1)
    expect(Math.max(...points)).toBeGreaterThan(1.01)
    expect(Math.max(...points)).toBeLessThan(1.5)
    expect(points.at(-2)).toBeCloseTo(1, 2)
    expect(duration).toBeGreaterThan(0.3)
    expect(duration).toBeLessThan(1)
  },
)
