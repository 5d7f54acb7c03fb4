import { StrictMode } from 'react'
import { createRoot } from 'react-dom/client'

import { App } from './app'
import './style.css'

const root = document.getElementById('root')
if (root && !root.hasChildNodes())
  createRoot(root).render(
    <StrictMode>
      <App />
    </StrictMode>,
  )
