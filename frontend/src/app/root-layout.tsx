import { Fragment, useEffect } from 'react'

import { callCommand, detectPlatform, insideShell, isMainWindow, usePlatform } from '@/bridge'
import { readKeyboardLayout } from '@/features/settings/keyboard-layout'
import { loadLocalSettings, useSettingsStore } from '@/features/settings/settings-store'
import { loadShortcuts } from '@/features/settings/shortcut-store'
import { startUpdates } from '@/features/updates/start'
import { EditMenu } from '@/ui/edit-menu'
import { ToastHost } from '@/ui/notices'
import { TooltipProvider } from '@/ui/tooltip'

import { ServerGates } from './account/server-gates'
import { undoInFields } from './field-undo'
import { PageLayers, type Fade } from './page-layers'
import { showWindow } from './show-window'
import { SchemeController, ThemeSync } from './theme'
import { smoothWheel } from './wheel-scroller'
import { CloseQuestion } from './workspace/close-question'
import { useWindowGuard } from './workspace/window-guard'

const slowFade: Fade = { duration: 350 }
const startUpFade: Fade = { duration: 450, delay: 80 }

/** How a page disappears when the person goes to another one. */
export interface PageHandle {
  /** The page fades out in the same time as the start-up screen. */
  lifts?: boolean
  leavesAtOnce?: boolean
}

/** Surrounds every page of every window. */
export function RootLayout() {
  useEffect(startWindow, [])
  const isMain = insideShell() && isMainWindow()
  const Gates = isMain ? ServerGates : Fragment
  return (
    <SchemeController>
      <ThemeSync />
      <TooltipProvider>
        <EditMenu />
        <Gates>
          <PageLayers
            className="h-screen grid-rows-[minmax(0,1fr)]"
            keyOf={matches => matches[1]?.route.id ?? ''}
            exitOf={(matches, state) => {
              const { leavesAtOnce, lifts } = (matches[1]?.route.handle ?? {}) as PageHandle
              if (leavesAtOnce || (state as { switchingToSignIn?: boolean } | null)?.switchingToSignIn) return
              return lifts ? startUpFade : slowFade
            }}
          />
        </Gates>
        {isMain && <WindowGuard />}
        <ToastHost />
      </TooltipProvider>
    </SchemeController>
  )
}

/** Not in the pages of the vault: its terminals and texts are still there while a server's page stands in their place. */
function WindowGuard() {
  useWindowGuard()
  return <CloseQuestion />
}

let isStarted = false

/** Does its work only once, though the development build runs every effect twice. */
function startWindow() {
  if (isStarted) return
  isStarted = true
  detectPlatform()
  smoothWheel(window, () => useSettingsStore.getState().scrolling, usePlatform.getState().isMacOS)
  undoInFields()
  void readKeyboardLayout()
  addEventListener('focus', () => void readKeyboardLayout())
  if (!insideShell()) return

  void loadLocalSettings()
  void loadShortcuts()
  callCommand('update_report_frontend_ready').catch(failure =>
    console.error('[UpdateManager] Failed to report the frontend ready:', failure),
  )
  void startUpdates(async isPressed => (await import('./safe-point')).findObstacle(isPressed))
  setTimeout(showWindow)
}
