import { expect, test } from 'vitest'

import { chordOf } from './chords'

test.each<[held: string, key: string, code: string, sent: string | undefined]>([
  // A French keyboard.
  ['Ctrl', '_', 'Digit8', '\x1f'],
  ['Ctrl', ']', 'Minus', '\x1d'],
  ['Ctrl', '@', 'Digit0', '\x00'],
  ['Ctrl', '$', 'BracketRight', ''],
  ['Ctrl', '*', 'Backslash', ''],
  ['Alt', '.', 'Comma', '\x1b.'],
  ['Alt', 'é', 'Digit2', '\x1bé'],
  ['Ctrl Alt', '\\', 'Digit8', '\x1b\x1c'],
  // What xterm.js knows as well.
  ['Ctrl', '6', 'Digit6', '\x1e'],
  ['Ctrl', 'c', 'KeyC', undefined],
  ['Ctrl', 'с', 'KeyC', undefined], // a Russian keyboard
  ['Alt', 'ю', 'Period', undefined],
  ['Alt', 'B', 'KeyB', undefined],
  ['Ctrl', ' ', 'Space', undefined],
  ['Alt', 'ArrowLeft', 'ArrowLeft', undefined],
  ['Ctrl', '5', 'Numpad5', undefined],
  ['', '[', 'Digit5', undefined],
])('%s and %s sends %j', (held, key, code, sent) => {
  const modifiers = {
    ctrlKey: held.includes('Ctrl'),
    altKey: held.includes('Alt'),
    metaKey: false,
  }
  expect(chordOf({ key, code, ...modifiers })).toBe(sent)
})
