import { act } from 'react'
import { createRoot } from 'react-dom/client'
import { beforeEach, expect, test, vi } from 'vitest'

import { useSettingsStore } from '@/features/settings/settings-store'
import type { ThemeId } from '@/ui/themes'

import { SchemeController, ThemeSync } from './theme'

vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true)

const root = document.documentElement
const desktop = Object.assign(new EventTarget(), { matches: true })
const shown = () => [
  [...root.classList].sort().join(' '),
  root.style.colorScheme,
  localStorage.getItem('velith-theme'),
  localStorage.getItem('theme'),
]

beforeEach(() => {
  localStorage.clear()
  vi.stubGlobal('matchMedia', () => desktop)
  useSettingsStore.setState({ theme: 'dark', _initialized: false })
})

function open(classes: string) {
  root.className = classes
  const window = createRoot(document.createElement('div'))
  act(() =>
    window.render(
      <SchemeController>
        <ThemeSync />
      </SchemeController>,
    ),
  )
  return window
}

test('the window keeps the theme of its first frame until the settings are there, then has theirs alone', () => {
  const window = open('light catppuccin-latte')
  expect(shown()).toEqual(['catppuccin-latte light', 'light', null, null])

  const choose = (theme: ThemeId) => act(() => useSettingsStore.setState({ theme, _initialized: true }))
  choose('nord')
  expect(shown()).toEqual(['dark nord', 'dark', 'nord', 'dark'])
  choose('catppuccin-latte')
  expect(shown()).toEqual(['catppuccin-latte light', 'light', 'catppuccin-latte', 'light'])
  choose('light')
  expect(shown()).toEqual(['light', 'light', 'light', 'light'])

  choose('system')
  expect(shown()).toEqual(['dark', 'dark', 'system', 'system'])
  desktop.matches = false
  act(() => void desktop.dispatchEvent(new Event('change')))
  expect(shown()).toEqual(['light', 'light', 'system', 'system'])
  act(() => window.unmount())
})

test('another window chooses the scheme for this one too', () => {
  const window = open('dark')
  const tell = (newValue: string | null) =>
    act(() => void dispatchEvent(new StorageEvent('storage', { key: 'theme', newValue })))
  tell('light')
  expect(root.className).toBe('light')
  tell(null)
  expect(root.className).toBe('dark')
  act(() => window.unmount())
})

test('a theme can be picked although the settings were never read, and a storage that refuses costs nothing', () => {
  vi.stubGlobal('localStorage', {
    getItem: () => null,
    setItem() {
      throw new Error('denied')
    },
  })
  const window = open('dark')
  act(() => useSettingsStore.setState({ theme: 'nord' }))
  expect([...root.classList].sort()).toEqual(['dark', 'nord'])
  act(() => window.unmount())
})
