import {
  createContext,
  useContext,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
  type ReactNode,
} from 'react'

import { useSettingsStore } from '@/features/settings/settings-store'
import { withShippedFont } from '@/features/settings/terminal-fonts'
import { paletteOf, palettes, schemeOf, type Scheme } from '@/ui/themes'
import { useMedia } from '@/ui/use-media'

type ChosenScheme = Scheme | 'system'

const schemeKey = 'theme'
const themeKey = 'velith-theme'
const root = document.documentElement

const SchemeContext = createContext<{ scheme: Scheme; setScheme: (scheme: ChosenScheme) => void }>({
  scheme: 'dark',
  setScheme: () => {},
})

/** Whether the window is light or dark. */
const useScheme = () => useContext(SchemeContext)

/** Keeps the window light or dark: as chosen here or in another window, or as the desktop prefers. */
export function SchemeController({ children }: { children: ReactNode }) {
  const [chosen, setChosen] = useState(() => asScheme(readStored(schemeKey)) ?? schemeOfFirstFrame())
  const prefersDark = useMedia('(prefers-color-scheme: dark)')
  const scheme = chosen !== 'system' ? chosen : prefersDark ? 'dark' : 'light'

  useLayoutEffect(() => {
    for (const name of ['light', 'dark']) root.classList.toggle(name, name === scheme)
    root.style.colorScheme = scheme
  }, [scheme])

  useEffect(() => {
    const adopt = ({ key, newValue }: StorageEvent) => {
      if (key === schemeKey || key === null)
        setChosen(asScheme(newValue) ?? schemeOf(useSettingsStore.getState().theme))
    }
    addEventListener('storage', adopt)
    return () => removeEventListener('storage', adopt)
  }, [])

  const setScheme = (scheme: ChosenScheme) => {
    writeStored(schemeKey, scheme)
    setChosen(scheme)
  }
  return <SchemeContext value={{ scheme, setScheme }}>{children}</SchemeContext>
}

/**
 * Draws the window in the theme and the terminal font of the settings. It also stores the theme outside the settings,
 * for the first frame of the next start.
 */
export function ThemeSync() {
  const { theme, terminal, _initialized: isLoaded } = useSettingsStore()
  const { setScheme } = useScheme()
  const first = useRef(theme)

  useLayoutEffect(() => {
    // Until the settings are there the window keeps the theme it started with.
    if (!isLoaded && theme === first.current) return
    writeStored(themeKey, theme)
    setScheme(schemeOf(theme))
    for (const { id } of palettes) root.classList.toggle(id, id === paletteOf(theme)?.id)
    return () => root.classList.remove(...palettes.map(({ id }) => id))
  }, [theme, isLoaded])

  useLayoutEffect(() => {
    root.style.setProperty('--font-terminal', withShippedFont(terminal.fontFamily))
  }, [terminal.fontFamily])

  return null
}

const asScheme = (value: string | null) =>
  (['light', 'dark', 'system'] as const).find(scheme => scheme === value)

const schemeOfFirstFrame = () => (root.classList.contains('light') ? 'light' : 'dark')

function readStored(key: string) {
  try {
    return localStorage.getItem(key)
  } catch {
    return null
  }
}

/** If the storage refuses, only the first frame of the next start has the wrong colours. */
function writeStored(key: string, value: string) {
  try {
    localStorage.setItem(key, value)
  } catch {}
}
