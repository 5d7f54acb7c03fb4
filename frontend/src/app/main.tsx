import { StrictMode, type ReactNode } from 'react'
import { flushSync } from 'react-dom'
import { createRoot, type Root } from 'react-dom/client'

import { forwardConsole, insideShell, isMainWindow } from '@/bridge'
import { completeKeyCodes } from '@/ui/key-codes'
import { applySprings } from '@/ui/springs'

import { isHiddenStart, showWindow } from './show-window'
import { startSplash, StartupSplash } from './startup-splash'
import './style.css'

/** How long the start waits for the first frame, in milliseconds: a window that nobody sees gets none. */
const longestFirstFrame = 500

/** The first frame needs only the start-up mark: everything else is loaded while that is being drawn. */
async function start(root: Root) {
  const draw = (pages: ReactNode) =>
    root.render(
      <StrictMode>
        {pages}
        <StartupSplash />
      </StrictMode>,
    )
  if (insideShell() && isMainWindow() && !isHiddenStart) {
    startSplash()
    flushSync(() => draw(null))
    showWindow()
    await new Promise(drawn => {
      requestAnimationFrame(() => setTimeout(drawn))
      setTimeout(drawn, longestFirstFrame)
    })
  }
  const { Pages } = await import('./router')
  draw(<Pages />)
}

if (insideShell()) forwardConsole()
applySprings()
completeKeyCodes()
const root = document.getElementById('root')
if (root && !root.hasChildNodes())
  start(createRoot(root)).catch(failure => console.error('[Start] Could not load the pages:', failure))
