import { HardDrive, Minus, Square, X } from 'lucide-react'
import { lazy, Suspense, useEffect, useState, type ReactNode } from 'react'

import { callCommand, guessPlatform, listenWindowEvent, shell, usePlatform, useSubscription } from '@/bridge'
import { useServerStore } from '@/features/account/server-stores'
import { TabBar } from './workspace/tab-bar'
import { openSettingsAt } from '@/features/settings/dialog-store'
import { TunnelsPopover } from '@/features/tunnels/tunnels-popover'
import { BrandMark } from '@/ui/brand-mark'
import { IconButton } from '@/ui/button'
import { keepsFocus } from '@/ui/focus'

// The parts with this attribute move the window. Those with `pointer-events-auto` do so even while an open dialog keeps
// the pointer from the rest of the page.
const drag = { 'data-drag-region': true }

/** The title bar. Its empty places move the window. */
export function WindowHeader({
  showTabs = true,
  showSyncIndicator = true,
  detachedMode = false,
  windowId = null,
  hideNewTab = false,
  sidebarToggle,
}: {
  showTabs?: boolean
  showSyncIndicator?: boolean
  detachedMode?: boolean
  windowId?: string | null
  hideNewTab?: boolean
  sidebarToggle?: ReactNode
}) {
  const { initialized, isMacOS } = usePlatform()
  const hasOwnButtons = initialized ? isMacOS : guessPlatform() === 'macos'
  // The logo of the start-up screen flies onto this one, unless the page has a larger one.
  const mark = <BrandMark className="size-4" {...(showTabs && { 'data-brand-mark': true })} />
  return (
    <header className="sticky top-0 z-50 box-content flex h-(--header-height) w-full shrink-0 items-center border-b border-border bg-background">
      {hasOwnButtons ? (
        <SystemButtonsRoom />
      ) : (
        <div {...drag} className="pointer-events-auto flex h-full shrink-0 items-center px-4">
          {mark}
        </div>
      )}
      {sidebarToggle && <div className="px-1">{sidebarToggle}</div>}
      <div {...drag} className="pointer-events-auto h-full min-w-0 grow">
        {showTabs && <TabBar windowId={windowId} hideNewTab={hideNewTab} detachedMode={detachedMode} />}
      </div>
      <div {...drag} className="flex h-full shrink-0 items-center gap-2 px-2">
        {showSyncIndicator && <TunnelsPopover />}
        {showSyncIndicator && !detachedMode && (
          <div className="contents" {...keepsFocus}>
            <SyncIndicator />
          </div>
        )}
        {hasOwnButtons ? mark : initialized && <WindowButtons />}
      </div>
    </header>
  )
}

/** Leaves room for the buttons that macOS draws over the page, except in full screen. */
function SystemButtonsRoom() {
  const [isFullscreen, setFullscreen] = useState(false)
  const ask = () => void callCommand('plugin:window|is_fullscreen').then(setFullscreen, () => {})
  useEffect(ask, [])
  useSubscription(() => listenWindowEvent('window-resized', ask), [])
  return isFullscreen ? null : <div {...drag} className="h-full w-24 shrink-0" />
}

const ServerIndicator = lazy(() => import('@/features/sync/indicator'))

function SyncIndicator() {
  const isLocal = useServerStore(({ accountKind }) => accountKind === 'local')
  if (!isLocal)
    return (
      <Suspense>
        <ServerIndicator />
      </Suspense>
    )
  return <IconButton label="Only on this device" icon={HardDrive} onClick={() => openSettingsAt('sync')} />
}

function WindowButtons() {
  const tell = (command: 'minimize' | 'toggle_maximize' | 'close') => () =>
    void callCommand(`plugin:window|${command}`, { label: shell().label }).catch(() => {})
  return (
    <div className="pointer-events-auto contents" {...keepsFocus}>
      <IconButton label="Minimize" icon={Minus} onClick={tell('minimize')} />
      <IconButton label="Maximize" icon={Square} onClick={tell('toggle_maximize')} />
      <IconButton label="Close" icon={X} onClick={tell('close')} />
    </div>
  )
}
