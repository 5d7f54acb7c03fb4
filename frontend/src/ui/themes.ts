/**
 * Every theme of the window. From this list come the choice in the settings, the files of the first frame and the
 * colour tokens of the stylesheet: after a change run `tools/page vitest run --update`.
 */
export type Scheme = 'light' | 'dark'

export interface ThemePalette {
  id: string
  label: string
  description: string
  scheme: Scheme
}

interface Colours {
  surfaces: string
  accents: string
  lines: string
  terminal: string
  terminalColours: string
}

const ansi = ['black', 'red', 'green', 'yellow', 'blue', 'magenta', 'cyan', 'white']

/** The tokens that stand in each line of colours, in their order. */
const tokensOf: Record<keyof Colours, string[]> = {
  surfaces: ['background', 'foreground', 'card', 'popover', 'muted'],
  accents: [
    'primary',
    'primary-foreground',
    'muted-foreground',
    'accent',
    'destructive',
    'warning',
    'success',
  ],
  lines: ['border', 'input', 'ring'],
  terminal: ['terminal-cursor', 'terminal-selection'],
  terminalColours: [...ansi.map(name => `terminal-${name}`), ...ansi.map(name => `terminal-bright-${name}`)],
}

export const houseThemes = [
  {
    id: 'light',
    label: 'Light',
    description: 'Ice grey surfaces with an obsidian accent.',
    scheme: 'light',
    surfaces: '#dfe5eb #111217 #f8fcff #f8fcff #ecf1f6',
    accents: '#111217 #f8fcff #4e4f56 #e7edf3 #c50220 #8a5a00 #1a7f37',
    lines: '#d2d8df #c8cfd5 #111217',
    terminal: '#111217 #b9c4cf',
    terminalColours: `
      #11100f #cd3131 #107c10 #949800 #0451a5 #bc05bc #0598bc #555555
      #666666 #cd3131 #14ce14 #b5ba00 #0451a5 #bc05bc #0598bc #a5a5a5`,
  },
  {
    id: 'dark',
    label: 'Dark',
    description: 'Obsidian surfaces with an ice grey accent.',
    scheme: 'dark',
    surfaces: '#111217 #dfe5eb #1c1d23 #24262c #0c0d11',
    accents: '#dfe5eb #111217 #a8adb2 #313239 #ec5b57 #e3b341 #4cc38a',
    lines: '#25262c #313239 #dfe5eb',
    terminal: '#dfe5eb #3a3d47',
    terminalColours: `
      #060605 #cd3131 #0dbc79 #e5e510 #2472c8 #bc3fbc #11a8cd #e5e5e5
      #666666 #f14c4c #23d18b #f5f543 #3b8eea #d670d6 #29b8db #fcfcfb`,
  },
] as const satisfies readonly (ThemePalette & Colours)[]

export const palettes = [
  {
    id: 'nord',
    label: 'Nord',
    description: 'Arctic blue-grey with frost blue accents.',
    scheme: 'dark',
    surfaces: '#2e3440 #d8dee9 #3b4252 #3b4252 #2a2f3a',
    accents: '#88c0d0 #2e3440 #aab0bb #434c5e #bf616a #ebcb8b #a3be8c',
    lines: '#434c5e #4c566a #c6f1fe',
    terminal: '#d8dee9 #4c566a',
    terminalColours: `
      #3b4252 #bf616a #a3be8c #ebcb8b #81a1c1 #b48ead #88c0d0 #e5e9f0
      #616e88 #bf616a #a3be8c #ebcb8b #81a1c1 #b48ead #8fbcbb #eceff4`,
  },
  {
    id: 'dracula',
    label: 'Dracula',
    description: 'Dark violet-grey with vivid neon accents.',
    scheme: 'dark',
    surfaces: '#282a36 #f8f8f2 #343746 #343746 #21222c',
    accents: '#bd93f9 #282a36 #98a2c0 #44475a #ff5555 #ffb86c #50fa7b',
    lines: '#424450 #44475a #ebe0ff',
    terminal: '#f8f8f2 #44475a',
    terminalColours: `
      #21222c #ff5555 #50fa7b #f1fa8c #bd93f9 #ff79c6 #8be9fd #f8f8f2
      #6272a4 #ff6e6e #69ff94 #ffffa5 #d6acff #ff92df #a4ffff #ffffff`,
  },
  {
    id: 'catppuccin-mocha',
    label: 'Catppuccin Mocha',
    description: 'Soothing pastels on a deep mocha base.',
    scheme: 'dark',
    surfaces: '#1e1e2e #cdd6f4 #313244 #313244 #181825',
    accents: '#cba6f7 #1e1e2e #a6adc8 #45475a #f38ba8 #f9e2af #a6e3a1',
    lines: '#45475a #585b70 #ede0fe',
    terminal: '#f5e0dc #45475a',
    terminalColours: `
      #45475a #f38ba8 #a6e3a1 #f9e2af #89b4fa #f5c2e7 #94e2d5 #bac2de
      #585b70 #f38ba8 #a6e3a1 #f9e2af #89b4fa #f5c2e7 #94e2d5 #a6adc8`,
  },
  {
    id: 'tokyo-night',
    label: 'Tokyo Night',
    description: 'Night blue with the glow of city lights.',
    scheme: 'dark',
    surfaces: '#1a1b26 #c0caf5 #1f2335 #1f2335 #16161e',
    accents: '#7aa2f7 #1a1b26 #a9b1d6 #292e42 #f7768e #e0af68 #9ece6a',
    lines: '#292e42 #3b4261 #a9c5fe',
    terminal: '#c0caf5 #33467c',
    terminalColours: `
      #15161e #f7768e #9ece6a #e0af68 #7aa2f7 #bb9af7 #7dcfff #a9b1d6
      #414868 #f7768e #9ece6a #e0af68 #7aa2f7 #bb9af7 #7dcfff #c0caf5`,
  },
  {
    id: 'gruvbox-dark',
    label: 'Gruvbox Dark',
    description: 'Retro, warm browns with earthy contrast.',
    scheme: 'dark',
    surfaces: '#282828 #ebdbb2 #32302f #32302f #1d2021',
    accents: '#fe8019 #282828 #a89984 #504945 #fb4934 #fabd2f #b8bb26',
    lines: '#3c3836 #504945 #ffe2d2',
    terminal: '#ebdbb2 #504945',
    terminalColours: `
      #282828 #cc241d #98971a #d79921 #458588 #b16286 #689d6a #a89984
      #928374 #fb4934 #b8bb26 #fabd2f #83a598 #d3869b #8ec07c #ebdbb2`,
  },
  {
    id: 'rose-pine',
    label: 'Rosé Pine',
    description: 'Muted dusk with soft rose and pine.',
    scheme: 'dark',
    surfaces: '#191724 #e0def4 #1f1d2e #26233a #13111c',
    accents: '#ebbcba #191724 #908caa #403d52 #eb6f92 #f6c177 #9ccfd8',
    lines: '#403d52 #524f67 #fdcdcb',
    terminal: '#e0def4 #403d52',
    terminalColours: `
      #26233a #eb6f92 #31748f #f6c177 #9ccfd8 #c4a7e7 #ebbcba #e0def4
      #6e6a86 #eb6f92 #31748f #f6c177 #9ccfd8 #c4a7e7 #ebbcba #e0def4`,
  },
  {
    id: 'everforest',
    label: 'Everforest',
    description: 'Calm forest greens on soft grey.',
    scheme: 'dark',
    surfaces: '#2d353b #d3c6aa #343f44 #343f44 #272e33',
    accents: '#a7c080 #2d353b #a2aca1 #475258 #e67e80 #dbbc7f #a7c080',
    lines: '#475258 #4f585e #e0fbb8',
    terminal: '#d3c6aa #475258',
    terminalColours: `
      #475258 #e67e80 #a7c080 #dbbc7f #7fbbb3 #d699b6 #83c092 #d3c6aa
      #859289 #e67e80 #a7c080 #dbbc7f #7fbbb3 #d699b6 #83c092 #d3c6aa`,
  },
  {
    id: 'catppuccin-latte',
    label: 'Catppuccin Latte',
    description: 'Soothing pastels on a creamy latte base.',
    scheme: 'light',
    surfaces: '#eff1f5 #4c4f69 #f7f8fa #f7f8fa #e6e9ef',
    accents: '#8839ef #eff1f5 #5c5f77 #dce0e8 #d20f39 #d08214 #40a02b',
    lines: '#ccd0da #bcc0cc #3e0178',
    terminal: '#dc8a78 #ccd0da',
    terminalColours: `
      #5c5f77 #d20f39 #40a02b #df8e1d #1e66f5 #ea76cb #179299 #acb0be
      #6c6f85 #d20f39 #40a02b #df8e1d #1e66f5 #ea76cb #179299 #bcc0cc`,
  },
  {
    id: 'gruvbox-light',
    label: 'Gruvbox Light',
    description: 'Retro cream paper with earthy contrast.',
    scheme: 'light',
    surfaces: '#fbf1c7 #3c3836 #f9f5d7 #f9f5d7 #f2e5bc',
    accents: '#af3a03 #fbf1c7 #665c54 #ebdbb2 #9d0006 #b57614 #79740e',
    lines: '#ebdbb2 #d5c4a1 #3c0e00',
    terminal: '#3c3836 #ebdbb2',
    terminalColours: `
      #fbf1c7 #cc241d #98971a #d79921 #458588 #b16286 #689d6a #7c6f64
      #928374 #9d0006 #79740e #b57614 #076678 #8f3f71 #427b58 #3c3836`,
  },
  {
    id: 'rose-pine-dawn',
    label: 'Rosé Pine Dawn',
    description: 'Warm morning paper with rose and pine.',
    scheme: 'light',
    surfaces: '#faf4ed #575279 #fffaf3 #fffaf3 #f8f1ea',
    accents: '#286983 #faf4ed #6f6b8c #dfdad9 #9e576b #c47a1b #286983',
    lines: '#dfdad9 #cecacd #011d28',
    terminal: '#575279 #dfdad9',
    terminalColours: `
      #f2e9e1 #b4637a #286983 #ea9d34 #56949f #907aa9 #d7827e #575279
      #9893a5 #b4637a #286983 #ea9d34 #56949f #907aa9 #d7827e #575279`,
  },
] as const satisfies readonly (ThemePalette & Colours)[]

/** Identifiers of earlier versions and what replaced them. */
export const retiredThemes = {
  clay: 'gruvbox-dark',
  grape: 'dracula',
  'icy-blue': 'nord',
  'raspberry-blue': 'tokyo-night',
  celadon: 'everforest',
  cherry: 'rose-pine',
} as const

export type ThemeId = 'light' | 'dark' | 'system' | (typeof palettes)[number]['id']

const themeIds: readonly ThemeId[] = ['light', 'dark', ...palettes.map(({ id }) => id), 'system']

/** The theme that a stored value means, if any. */
export function parseTheme(value: unknown): ThemeId | undefined {
  const isRetired = typeof value === 'string' && Object.hasOwn(retiredThemes, value)
  const id = isRetired ? retiredThemes[value as keyof typeof retiredThemes] : value
  return themeIds.find(theme => theme === id)
}

export function paletteOf(theme: ThemeId): ThemePalette | undefined {
  return palettes.find(({ id }) => id === theme)
}

/** "system" is light or dark as the desktop prefers. */
export function schemeOf(theme: ThemeId): Scheme | 'system' {
  return paletteOf(theme)?.scheme ?? (theme as Scheme | 'system')
}

/** The colours of a theme by the names of their tokens. */
export function coloursOf(theme: Colours): Record<string, string> {
  return Object.fromEntries(
    Object.entries(tokensOf).flatMap(([line, tokens]) => {
      const colours = theme[line as keyof Colours].trim().split(/\s+/)
      return tokens.map((token, i) => [token, colours[i] ?? ''])
    }),
  )
}
