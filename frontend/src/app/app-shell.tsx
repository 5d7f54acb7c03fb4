import { PanelLeft } from 'lucide-react'
import { Outlet, useNavigate } from 'react-router'

import { listenWindowEvent, useSubscription } from '@/bridge'
import { openSettingsAt } from '@/features/settings/dialog-store'
import { SettingsDialog } from '@/features/settings/settings-dialog'
import { changeSetting, useSettingsStore } from '@/features/settings/settings-store'
import { useShortcutKeys, useShortcuts } from '@/features/settings/shortcut-store'
import { useTerminalTextSize } from '@/features/settings/terminal-text-size'
import { IconButton } from '@/ui/button'
import { useMedia } from '@/ui/use-media'

import { homePath } from './areas'
import { settingsSections } from './settings-sections'
import { Sidebar } from './sidebar'
import { useActiveTab } from './use-active-tab'
import { WindowHeader } from './window-header'

/** What surrounds every page of the open vault. */
export function AppShell() {
  const navigate = useNavigate()
  const { showSidebarToggle, sidebarCollapsed } = useSettingsStore()
  const isCompact = useMedia('(width < 1024px)')
  const hasToggle = showSidebarToggle && !isCompact
  const toHosts = () => void navigate(homePath)

  useShortcutKeys()
  useShortcuts({ hosts: toHosts, settings: () => openSettingsAt() })
  useTerminalTextSize()
  useActiveTab()
  useSubscription(() => listenWindowEvent('main-window:show-hosts', toHosts), [])
  useSubscription(
    () => listenWindowEvent('main-window:open-settings', ({ payload }) => openSettingsAt(payload.section)),
    [],
  )

  return (
    <div className="flex h-screen flex-col bg-background">
      <WindowHeader
        sidebarToggle={
          hasToggle && (
            <IconButton
              label={sidebarCollapsed ? 'Show sidebar' : 'Hide sidebar'}
              icon={PanelLeft}
              onClick={() => changeSetting('sidebarCollapsed', !sidebarCollapsed)}
            />
          )
        }
      />
      <div className="flex min-h-0 grow">
        <Sidebar isRail={isCompact || (hasToggle && sidebarCollapsed)} />
        <main className="flex min-w-0 grow flex-col">
          <Outlet />
        </main>
      </div>
      <SettingsDialog sections={settingsSections} />
    </div>
  )
}
