import type { ISearchOptions } from '@xterm/addon-search'
import type { ITerminalOptions, ITheme } from '@xterm/xterm'

import { readThemeToken, toHexColor } from '@/ui/theme-tokens'

import { useSettingsStore } from '../settings/settings-store'
import { withShippedFont } from '../settings/terminal-fonts'

const names = ['black', 'red', 'green', 'yellow', 'blue', 'magenta', 'cyan', 'white'] as const

/** The colours in place of theme tokens that can't be read. */
const fallback =
  '#060605 #cd3131 #0dbc79 #e5e510 #2472c8 #bc3fbc #11a8cd #e5e5e5 #666666 #f14c4c #23d18b #f5f543 #3b8eea #d670d6 #29b8db #fcfcfb'.split(
    ' ',
  )

const first = (tokens: string[], otherwise: string) =>
  tokens.map(token => toHexColor(readThemeToken(token))).find(Boolean) ?? otherwise

function terminalTheme(): ITheme {
  const background = first(['--terminal-background', '--background'], '#0d0c0b')
  const foreground = first(['--terminal-foreground', '--foreground'], '#d4d4d4')
  const colours = [...names, ...names.map(name => `bright-${name}`)].map((name, i) => [
    i < 8 ? name : `bright${name[7]!.toUpperCase()}${name.slice(8)}`,
    first([`--terminal-${name}`], fallback[i]!),
  ])
  return {
    background,
    foreground,
    cursor: first(['--terminal-cursor'], foreground),
    cursorAccent: background,
    selectionBackground: first(['--terminal-selection'], '#3a3d47'),
    ...(Object.fromEntries(colours) as ITheme),
  }
}

/** How the matches of a search are marked. Their text keeps its colour, so the marks stay near the background. */
export function findMarks(): ISearchOptions['decorations'] {
  const mark = first(['--warning'], '#e5e510')
  const tint = (part: number) =>
    toHexColor(`color-mix(in srgb, ${mark} ${part}%, ${first(['--background'], '#0d0c0b')})`) ?? mark
  return {
    matchBackground: tint(25),
    matchOverviewRuler: mark,
    activeMatchBackground: tint(40),
    activeMatchBorder: first(['--foreground'], mark),
    activeMatchColorOverviewRuler: mark,
  }
}

/** xterm.js measures its cells with the font, so the options come once that is loaded. */
export async function terminalOptions(): Promise<ITerminalOptions> {
  const { terminal } = useSettingsStore.getState()
  const fontFamily = withShippedFont(terminal.fontFamily)
  await Promise.allSettled(['', 'bold'].map(weight => document.fonts.load(`${weight} 1em ${fontFamily}`)))
  if (terminal !== useSettingsStore.getState().terminal) return terminalOptions()
  // The bright colours of light themes are too pale for the prompts and folders that shells write in bold.
  const isDark = document.documentElement.classList.contains('dark')
  // Light themes have a dark "white", which is readable on their own background but not on the blue of some programs.
  const contrast = { drawBoldTextInBrightColors: isDark, minimumContrastRatio: isDark ? 1 : 3 }
  return { ...terminal, fontFamily, theme: terminalTheme(), ...contrast }
}

/**
 * Runs `restyle` when the look of terminals has changed. The colours come from the root element's classes, which the
 * page sets some time after the setting has changed.
 */
export function onAppearanceChange(restyle: () => void): () => void {
  const stop = useSettingsStore.subscribe((now, before) => now.terminal !== before.terminal && restyle())
  const classes = new MutationObserver(restyle)
  classes.observe(document.documentElement, { attributeFilter: ['class'] })
  return () => {
    stop()
    classes.disconnect()
  }
}
