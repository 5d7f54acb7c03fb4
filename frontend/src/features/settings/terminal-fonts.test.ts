import { expect, test } from 'vitest'

import { fontChoices, readFont, usualFont } from './terminal-fonts'

const always = ['JetBrains Mono', 'Fira Code', 'Source Code Pro']

test.each<[installed: string[], chosen: string, offered: string[], marked: string]>([
  [['DejaVu Sans Mono'], usualFont, [...always, 'DejaVu Sans Mono'], 'JetBrains Mono'],
  [[], '"JetBrains Mono", monospace', always, 'JetBrains Mono'],
  [[], 'Consolas, monospace', [...always, 'monospace'], 'monospace'],
  [[], '"DejaVu Sans Mono", monospace', [...always, 'monospace'], 'monospace'], // chosen on another computer
  [['Menlo'], usualFont, ['Menlo', 'Fira Code', 'JetBrains Mono', 'Source Code Pro'], 'Menlo'],
])('with %j installed, the choice %s is found in the list', (installed, chosen, offered, marked) => {
  const choices = fontChoices(installed, chosen)
  expect(choices.map(([font]) => font)).toEqual(offered)
  expect(choices.find(([, choice]) => choice === chosen)?.[0]).toBe(marked)
  for (const [, choice] of choices) expect(readFont(choice)).toBe(choice)
})
