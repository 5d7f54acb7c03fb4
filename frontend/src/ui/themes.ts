export type Scheme = 'light' | 'dark'

export interface ThemePalette {
  id: string
  label: string
  description: string
  scheme: Scheme
  background: string
}

export const palettes = [
  {
    id: 'nord',
    label: 'Nord',
    description: 'Arctic blue-grey with frost blue accents.',
    scheme: 'dark',
    background: '#2e3440',
  },
  {
    id: 'dracula',
    label: 'Dracula',
    description: 'Dark violet-grey with vivid neon accents.',
    scheme: 'dark',
    background: '#282a36',
  },
  {
    id: 'catppuccin-mocha',
    label: 'Catppuccin Mocha',
    description: 'Soothing pastels on a deep mocha base.',
    scheme: 'dark',
    background: '#1e1e2e',
  },
  {
    id: 'tokyo-night',
    label: 'Tokyo Night',
    description: 'Night blue with the glow of city lights.',
    scheme: 'dark',
    background: '#1a1b26',
  },
  {
    id: 'gruvbox-dark',
    label: 'Gruvbox Dark',
    description: 'Retro, warm browns with earthy contrast.',
    scheme: 'dark',
    background: '#282828',
  },
  {
    id: 'rose-pine',
    label: 'Rosé Pine',
    description: 'Muted dusk with soft rose and pine.',
    scheme: 'dark',
    background: '#191724',
  },
  {
    id: 'everforest',
    label: 'Everforest',
    description: 'Calm forest greens on soft grey.',
    scheme: 'dark',
    background: '#2d353b',
  },
  {
    id: 'catppuccin-latte',
    label: 'Catppuccin Latte',
    description: 'Soothing pastels on a creamy latte base.',
    scheme: 'light',
    background: '#eff1f5',
  },
  {
    id: 'gruvbox-light',
    label: 'Gruvbox Light',
    description: 'Retro cream paper with earthy contrast.',
    scheme: 'light',
    background: '#fbf1c7',
  },
  {
    id: 'rose-pine-dawn',
    label: 'Rosé Pine Dawn',
    description: 'Warm morning paper with rose and pine.',
    scheme: 'light',
    background: '#faf4ed',
  },
] as const satisfies readonly ThemePalette[]

/** Identifiers of earlier versions and what replaced them. */
export const retiredThemes = {
  clay: 'gruvbox-dark',
  grape: 'dracula',
  'icy-blue': 'nord',
  'raspberry-blue': 'tokyo-night',
  celadon: 'everforest',
  cherry: 'rose-pine',
} as const
