import { lazy, useEffect } from 'react'

import { callCommand, forwardConsole, insideShell, shell } from '@/bridge'
import { ToastHost } from '@/ui/notices'
import { TooltipProvider } from '@/ui/tooltip'

import { StartPage } from './start-page'

const Gallery = import.meta.env.DEV && lazy(async () => ({ default: (await import('./gallery')).Gallery }))

export function App() {
  useEffect(startWindow, [])
  return (
    <TooltipProvider>
      {Gallery && location.pathname === '/gallery' ? <Gallery /> : <StartPage />}
      <ToastHost />
    </TooltipProvider>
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
