/** Each choice is a list of fonts, and the first one that the computer has is used. These are offered everywhere. */
const usualChoices = [
  'Menlo, Monaco, "Courier New", monospace',
  '"SF Mono", Menlo, monospace',
  '"Fira Code", monospace',
  '"JetBrains Mono", monospace',
  '"Source Code Pro", monospace',
  'Consolas, monospace',
  '"Courier New", monospace',
] as const

export const [usualFont] = usualChoices

/** The choice of one of the computer's own fonts. */
const choiceOf = (font: string) => `"${font}", monospace`

export const readFont = (stored: unknown): string | undefined =>
  usualChoices.find(choice => choice === stored) ?? /^"[^"\\\n]+", monospace$/.exec(String(stored))?.[0]

const shippedFonts = ['JetBrains Mono', 'Fira Code', 'Source Code Pro']

/** Most desktops have another font under the name of "Courier New", with cells of uneven width. */
export const withShippedFont = (choice: string) =>
  choice.replace(', "Courier New"', ', "JetBrains Mono", "Courier New"')

const fontsIn = (choice: string) =>
  withShippedFont(choice)
    .split(', ')
    .map(font => font.replaceAll('"', ''))

/**
 * What there is to choose from, by the name of the font that is used in the end. Of several choices that lead to the
 * same font, the one that was made stands for the others.
 */
export function fontChoices(installed: readonly string[], chosen: string): [font: string, choice: string][] {
  const isThere = new Set([...shippedFonts, ...installed, 'monospace'])
  const usual = usualChoices.filter(choice => choice === usualFont || isThere.has(fontsIn(choice)[0]!))
  return [
    ...new Map(
      [...usual, ...installed.map(choiceOf), chosen].map(choice => [
        fontsIn(choice).find(font => isThere.has(font))!,
        choice,
      ]),
    ),
  ]
}
