import { useEffect } from 'react'

import { callCommand, forwardConsole, insideShell, shell } from '@/bridge'
import { ToastHost } from '@/ui/notices'

import { StartPage } from './start-page'

export function App() {
  useEffect(startWindow, [])
  return (
    <>
      <StartPage />
      <ToastHost />
    </>
  )
}

let isStarted = false

/** The development build runs every effect twice. */
function startWindow() {
  if (isStarted || !insideShell()) return
  isStarted = true
  forwardConsole()
  if (new URLSearchParams(location.search).get('startHidden') === '1') return
  // On the next turn the first render is there: the window never shows blank.
  setTimeout(() => {
    callCommand('plugin:window|show', { label: shell().label }).catch(failure =>
      console.error('[RootLayout] Failed to show window:', failure),
    )
  })
}
