import { expect, test, vi } from 'vitest'

import { readKeyboardLayout, useKeyboardLayout } from './keyboard-layout'

const layout = () => useKeyboardLayout.getState().layout

test('only the newest read counts, and a failed one changes nothing', async () => {
  vi.spyOn(console, 'warn').mockReturnValue()
  await readKeyboardLayout()
  expect(layout()).toBeUndefined()

  const reads: PromiseWithResolvers<Map<string, string>>[] = []
  Object.assign(navigator, {
    keyboard: { getLayoutMap: () => (reads.push(Promise.withResolvers()), reads.at(-1)!.promise) },
  })
  const both = [readKeyboardLayout(), readKeyboardLayout()]
  reads[1]!.resolve(new Map([['KeyM', ',']]))
  reads[0]!.resolve(new Map([['KeyM', 'm']]))
  await Promise.all(both)
  expect(layout()).toEqual({ KeyM: ',' })

  const third = readKeyboardLayout()
  reads[2]!.reject('gone')
  await third
  expect(layout()).toEqual({ KeyM: ',' })
  expect(console.warn).toHaveBeenCalledWith('[KeyboardLayout] Could not read the layout:', 'gone')
})
