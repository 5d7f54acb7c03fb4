/**
 * The files that paint the first frame, before any module of the page has loaded. The window itself has the
 * colours of the two house schemes here until the stylesheet comes.
 */
import { palettes, retiredThemes } from './themes'

const firstFrame = { dark: '#0d0c0b', light: '#f1f0ef' }

export function bootStyle(): string {
  const rule = (selector: string, colour: string) => `${selector} {\n  background-color: ${colour};\n}\n`
  return [
    rule('html', firstFrame.dark),
    rule('html.light', firstFrame.light),
    ...palettes.map(({ id, background }) => rule(`html.${id}`, background)),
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
