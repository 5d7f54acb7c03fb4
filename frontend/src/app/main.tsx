import { StrictMode } from 'react'
import { createRoot } from 'react-dom/client'
import { RouterProvider } from 'react-router/dom'

import { insideShell, isMainWindow } from '@/bridge'
import { applySprings } from '@/ui/springs'

import { isHiddenStart } from './root-layout'
import { router } from './router'
import { startSplash } from './startup-splash'
import './style.css'

applySprings()
if (insideShell() && isMainWindow() && !isHiddenStart()) startSplash()

const root = document.getElementById('root')
if (root && !root.hasChildNodes())
  createRoot(root).render(
    <StrictMode>
      <RouterProvider router={router} />
    </StrictMode>,
  )
