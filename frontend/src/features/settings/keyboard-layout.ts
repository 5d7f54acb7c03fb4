import { create } from 'zustand'

interface Keyboard {
  getLayoutMap(): Promise<Iterable<[code: string, character: string]>>
}

type Layout = Record<string, string>

/** What each place on the keyboard writes; nothing when the web view doesn't tell. */
export const useKeyboardLayout = create<{ layout: Layout | undefined }>(() => ({ layout: undefined }))

let newestRead = 0

export async function readKeyboardLayout() {
  const { keyboard } = navigator as { keyboard?: Keyboard }
  if (!keyboard) return
  const read = ++newestRead
  try {
    const layout = Object.fromEntries(await keyboard.getLayoutMap())
    if (read === newestRead && !isSame(layout, useKeyboardLayout.getState().layout))
      useKeyboardLayout.setState({ layout })
  } catch (failure) {
    if (read === newestRead) console.warn('[KeyboardLayout] Could not read the layout:', failure)
  }
}

const isSame = (a: Layout, b: Layout = {}) =>
  Object.keys(a).length === Object.keys(b).length && Object.keys(a).every(code => a[code] === b[code])
