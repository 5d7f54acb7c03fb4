import { create } from 'zustand'

import { onAppearanceChange, terminalOptions } from './appearance'
import type { TerminalScreen } from './screen'

/** The one screen of each session in this window, by the session's id. */
export const useScreens = create<{ screens: Record<string, TerminalScreen> }>(() => ({ screens: {} }))

/** Makes the screen of a session. It goes on below the text of the session that its tab had before, if any. */
export async function openScreen(sessionId: string, before = '', hasEnded = false): Promise<TerminalScreen> {
  // The widget is a third of the page's code, so it comes with the first terminal.
  const { TerminalScreen } = await import('./screen')
  const options = await terminalOptions()
  const { [before]: last, ...screens } = useScreens.getState().screens
  const screen = new TerminalScreen(sessionId, options, last)
  screen.hasEnded = hasEnded
  useScreens.setState({ screens: { ...screens, [sessionId]: screen } })
  return screen
}

/** The screen of a session. While a tab still names a session that was replaced, it gets the new one's. */
export const useScreen = (sessionId: string | null) =>
  useScreens(({ screens }) =>
    sessionId === null
      ? undefined
      : (screens[sessionId] ?? Object.values(screens).find(({ replaces }) => replaces === sessionId)),
  )

/** Loads what terminals need, for a page that has time now and must show its first terminal quickly. */
export const prepareScreens = () => Promise.all([import('./screen'), terminalOptions()])

export function closeScreen(sessionId: string) {
  const { [sessionId]: screen, ...screens } = useScreens.getState().screens
  screen?.close()
  useScreens.setState({ screens })
}

onAppearanceChange(async () => {
  if (Object.keys(useScreens.getState().screens).length === 0) return
  const options = await terminalOptions()
  for (const screen of Object.values(useScreens.getState().screens)) {
    // A shorter scrollback is for what comes, and cuts no text that is there.
    const scrollback = Math.max(options.scrollback!, screen.term.buffer.normal.baseY)
    screen.term.options = { ...options, scrollback }
    screen.size.fit()
  }
})

// No ResizeObserver runs in a page that is hidden, so its terminals follow the window's resize event.
addEventListener('resize', () => {
  for (const screen of Object.values(useScreens.getState().screens)) screen.size.fit()
})
