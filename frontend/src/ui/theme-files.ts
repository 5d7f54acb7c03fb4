/** The files that are made from the list of themes. A test checks that they are up to date. */
import { readableOn } from './contrast'
import { coloursOf, houseThemes, palettes, retiredThemes } from './themes'

const rule = (selector: string, lines: string[]) =>
  `${selector} {\n${lines.map(line => `  ${line};\n`).join('')}}\n`

/** The colour tokens of the stylesheet. */
export function themeStyle(): string {
  return [...houseThemes, ...palettes]
    .map(theme => {
      const colours = coloursOf(theme)
      for (const state of ['destructive', 'warning', 'success'])
        colours[`${state}-foreground`] = readableOn(colours[state] ?? '')
      const selector = theme.id === 'light' ? ':root,\n.light' : `.${theme.id}`
      return rule(
        selector,
        Object.entries(colours).map(([token, colour]) => `--${token}: ${colour}`),
      )
    })
    .join('\n')
}

/** The background before any module of the page has loaded. Light and dark have colours of their own for it. */
export function bootStyle(): string {
  const background = (selector: string, colour: string) => rule(selector, [`background-color: ${colour}`])
  return [
    background('html', '#0d0c0b'),
    background('html.light', '#f1f0ef'),
    ...palettes.map(theme => background(`html.${theme.id}`, coloursOf(theme).background ?? '')),
  ].join('')
}

export function bootScript(): string {
  const schemes = Object.fromEntries(palettes.map(({ id, scheme }) => [id, scheme]))
  return `(() => {
  const schemes = ${JSON.stringify(schemes)}
  const retired = ${JSON.stringify(retiredThemes)}
  let theme = 'dark'
  try {
    theme = localStorage.getItem('velith-theme') || localStorage.getItem('theme') || 'dark'
  } catch {}
  if (Object.hasOwn(retired, theme)) theme = retired[theme]
  const isPalette = Object.hasOwn(schemes, theme)
  const isLight = isPalette
    ? schemes[theme] === 'light'
    : theme === 'light' || (theme === 'system' && !matchMedia('(prefers-color-scheme: dark)').matches)
  const root = document.documentElement
  root.classList.add(isLight ? 'light' : 'dark')
  if (isPalette) root.classList.add(theme)
  root.style.colorScheme = isLight ? 'light' : 'dark'
})()
`
}
