import { expect, test } from 'vitest'

import { SpeedMeter } from './speed'

/** Looks at the count four times a second, as the panel does. */
function speedAfter(seconds: number, bytesAt: (second: number) => number) {
  const meter = new SpeedMeter()
  let speed: number | undefined
  for (let second = 0; second <= seconds; second += 0.25)
    speed = meter.measure(bytesAt(second), second * 1000)
  return speed
}

test.each<[string, number, (second: number) => number, number | undefined]>([
  ['one look tells nothing', 0, () => 500, undefined],
  ['a steady line', 2, second => second * 1000, 1000],
  ['only the last five seconds count', 15, second => Math.min(second, 10) * 9000 + second * 1000, 1000],
  ['a count that is read every two seconds', 9.5, second => Math.floor(second / 2) * 2000, 1000],
  ['a line that has stalled', 10, second => Math.min(second, 3) * 1000, 0],
  ['a transfer that starts again', 4, second => (second < 3 ? second * 9000 : (second - 3) * 1000), 1000],
])('%s', (_, seconds, bytesAt, speed) => expect(speedAfter(seconds, bytesAt)).toBe(speed))
