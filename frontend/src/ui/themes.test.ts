import { expect, test } from 'vitest'

import { contrast, mix, readableOn } from './contrast'
import { coloursOf, houseThemes, palettes } from './themes'

const surfaces = ['background', 'card', 'popover']

test.each([...houseThemes, ...palettes])('$id can be read', theme => {
  const colours = coloursOf(theme)
  const colour = (token: string) => colours[token] ?? ''
  const faults: string[] = []
  const check = (least: number, name: string, front: string, backs: string[]) => {
    for (const back of backs) {
      const ratio = contrast(front, colour(back))
      if (ratio < least) faults.push(`${name} on ${back}: ${ratio.toFixed(2)}`)
    }
  }

  // Text. What stands on an accent is set in its foreground, which is the foreground of the page.
  check(4.5, 'foreground', colour('foreground'), [...surfaces, 'muted', 'accent'])
  check(4.5, 'muted-foreground', colour('muted-foreground'), [...surfaces, 'muted'])
  check(4.5, 'primary-foreground', colour('primary-foreground'), ['primary'])
  for (const state of ['destructive', 'warning', 'success'])
    check(4.5, `${state}-foreground`, readableOn(colour(state)), [state])

  // Marks and focus.
  check(3, 'primary', colour('primary'), [...surfaces, 'accent'])
  for (const state of ['destructive', 'warning', 'success'])
    check(3, `${state}-mark`, mix(colour(state), 0.65, colour('foreground')), [...surfaces, 'accent'])
  for (const surface of [...surfaces, 'accent', 'muted'])
    check(3, 'ring', mix(colour('ring'), 0.5, colour(surface)), [surface])

  expect(faults).toEqual([])
})
