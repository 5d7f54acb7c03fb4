import { afterEach, beforeEach, expect, test, vi } from 'vitest'

import { bootScript, bootStyle, themeStyle } from './theme-files'

const root = document.documentElement

beforeEach(() => {
  localStorage.clear()
  root.removeAttribute('class')
  root.removeAttribute('style')
})
afterEach(() => vi.unstubAllGlobals())

// `tools/page vitest run --update` writes the files anew.
test('the files are those of the theme list', async () => {
  await expect(bootScript()).toMatchFileSnapshot('../../public/theme-boot.js')
  await expect(bootStyle()).toMatchFileSnapshot('../../public/theme-boot.css')
  await expect(themeStyle()).toMatchFileSnapshot('./themes.gen.css')
})

test.each([
  [{}, true, 'dark'],
  [{ theme: 'light' }, true, 'light'],
  [{ 'velith-theme': '', theme: 'light' }, true, 'light'],
  [{ 'velith-theme': 'grape' }, true, 'dark dracula'],
  [{ 'velith-theme': 'nord', theme: 'light' }, false, 'dark nord'],
  [{ 'velith-theme': 'catppuccin-latte' }, true, 'light catppuccin-latte'],
  [{ 'velith-theme': 'system' }, false, 'light'],
  [{ 'velith-theme': 'system' }, true, 'dark'],
  [{ 'velith-theme': 'toString' }, true, 'dark'],
])('with %j stored and a desktop that prefers dark: %s, the classes are "%s"', (stored, dark, classes) => {
  for (const [key, value] of Object.entries(stored)) localStorage.setItem(key, value)
  vi.stubGlobal('matchMedia', () => ({ matches: dark }))
  ;(0, eval)(bootScript())
  expect(root.className).toBe(classes)
  expect(root.style.colorScheme).toBe(classes.split(' ')[0])
})

test('a storage that throws gives the dark scheme', () => {
  vi.stubGlobal('localStorage', {
    getItem() {
      throw new Error('denied')
    },
  })
  ;(0, eval)(bootScript())
  expect(root.className).toBe('dark')
})
