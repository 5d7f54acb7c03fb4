import { act } from 'react'
import { createRoot, type Root } from 'react-dom/client'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'

import { fakeShell } from '@/bridge/fake-shell'
import { TooltipProvider } from '@/ui/tooltip'

import { createBrowser, type Browser } from './browser'
import { FilePane } from './file-pane'
import { thisComputer } from './side'

vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true)
let browser: Browser
let root: Root
/** What is asked of a server that answers when it is told to. */
let asked: Record<string, (names: string) => void>

beforeEach(async () => {
  fakeShell()
  asked = {}
  browser = createBrowser({
    ...thisComputer,
    list: path =>
      new Promise(resolve => {
        const entry = (name: string) => ({ name, path: `${path}/${name}`, isDir: true, isHidden: false })
        asked[path] = names => resolve({ path, entries: names.split(' ').filter(Boolean).map(entry) })
      }),
  })
  root = createRoot(document.body.appendChild(document.createElement('div')))
  void browser.go('/home')
  await answer('/home', 'rome tango')
  await act(async () =>
    root.render(
      <TooltipProvider>
        <FilePane browser={browser} other={undefined} title="" toOtherSide={() => {}} />
      </TooltipProvider>,
    ),
  )
  document.querySelector<HTMLElement>('[role=listbox]')!.focus()
})

afterEach(() => {
  act(() => root.unmount())
  browser.close()
})

const answer = (path: string, names: string) => act(async () => asked[path]!(names))

/** Tells which of the keys have gone on to whoever listens around the pane. */
async function press(...keys: string[]) {
  const passed: string[] = []
  const note = ({ key }: KeyboardEvent) => void passed.push(key)
  addEventListener('keydown', note)
  await act(async () => {
    for (const key of keys)
      document.activeElement!.dispatchEvent(
        new KeyboardEvent('keydown', { key, code: key, bubbles: true, cancelable: true }),
      )
  })
  removeEventListener('keydown', note)
  return passed
}

test('letters after another key begin another name, even if all of them had to wait', async () => {
  act(() => void browser.go('/home'))
  await press(...'rom', 'Escape', ...'tan')
  await answer('/home', 'rome tango')
  expect([...browser.getState().selected]).toEqual(['tango'])
})

test('a key finds its row when its turn comes, and is left to others if none can come', async () => {
  const keys = ['Enter', 'F2', 'F4', 'Delete']
  act(() => void browser.go('/empty'))
  await answer('/empty', '')
  expect(await press(...keys)).toEqual(keys)
  act(() => void browser.go('/home'))
  expect(await press('Enter')).toEqual([])
  await answer('/home', 'rome tango')
  await answer('/home/rome', '')
  expect(browser.getState().path).toBe('/home/rome')
})
