import type { ITerminalOptions, ITheme } from '@xterm/xterm'

import { readThemeToken, toHexColor } from '@/ui/theme-tokens'

import { useSettingsStore } from '../settings/settings-store'

const names = ['black', 'red', 'green', 'yellow', 'blue', 'magenta', 'cyan', 'white'] as const

/** For a token that can't be read. */
const fallback =
  '#060605 #cd3131 #0dbc79 #e5e510 #2472c8 #bc3fbc #11a8cd #e5e5e5 #666666 #f14c4c #23d18b #f5f543 #3b8eea #d670d6 #29b8db #fcfcfb'.split(
    ' ',
  )

const first = (tokens: string[], otherwise: string) =>
  tokens.map(token => toHexColor(readThemeToken(token))).find(Boolean) ?? otherwise

export function terminalTheme(): ITheme {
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

/** Most desktops have another font under the name of "Courier New", with cells of uneven width. */
const withShippedFont = (family: string) =>
  family.replace(', "Courier New"', ', "JetBrains Mono", "Courier New"')

export function terminalOptions(): ITerminalOptions {
  const { fontFamily, fontSize, scrollback, cursorStyle } = useSettingsStore.getState().terminal
  return {
    fontFamily: withShippedFont(fontFamily),
    fontSize,
    scrollback,
    cursorStyle,
    theme: terminalTheme(),
  }
}
