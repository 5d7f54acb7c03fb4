import { PanelLeft } from 'lucide-react'
import { useEffect } from 'react'
import { Outlet, useLocation, useNavigate } from 'react-router'

import { listenWindowEvent, useSubscription } from '@/bridge'
import { LocalEditorDialog } from '@/features/editor/local-editor-dialog'
import { initFileSavedListener } from '@/features/editor/store'
import { followFileSessions } from '@/features/files/connect'
import { openFolder } from '@/features/hosts/store'
import { Prompts } from '@/features/prompts/prompts'
import { TabPages } from '@/features/session/pages'
import { CloseQuestion } from '@/features/session/close-question'
import { PaneArea } from '@/features/session/pane-area'
import { useSessionStore } from '@/features/session/store'
import { closeFocused, goToTab, newTab, stepTab } from '@/features/session/tab-actions'
import { openSettingsAt } from '@/features/settings/dialog-store'
import { SettingsDialog } from '@/features/settings/settings-dialog'
import { changeSetting, useSettingsStore } from '@/features/settings/settings-store'
import { useShortcutKeys, useShortcuts } from '@/features/settings/shortcut-store'
import { useTerminalTextSize } from '@/features/settings/terminal-text-size'
import { followRunningSessions } from '@/features/terminal/connect'
import { ConflictDialog } from '@/features/transfers/conflict-dialog'
import { TransferPanel } from '@/features/transfers/transfer-panel'
import { IconButton } from '@/ui/button'
import { classes } from '@/ui/classes'
import { focusPage } from '@/ui/focus'
import { reportFailure } from '@/ui/notices'
import { useMedia } from '@/ui/use-media'

import { areas, homePath } from './areas'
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
  const toHosts = () => {
    openFolder(null)
    void navigate(homePath)
  }

  useShortcutKeys()
  const tab = useSessionStore(store => store.getActiveTab())
  const showsPanes = tab !== undefined && tab.type !== 'page'
  const hasTabs = useSessionStore(store => (store.getCurrentWindow()?.tabIds.length ?? 0) > 0)

  useShortcuts({
    hosts: toHosts,
    settings: () => openSettingsAt(),
    newTab,
    ...(hasTabs && {
      close: closeFocused,
      nextTab: () => stepTab(1),
      previousTab: () => stepTab(-1),
      goToTab: (key: string) => goToTab(Number(key)),
    }),
  })
  useTerminalTextSize()
  useActiveTab()
  const { key: visit } = useLocation()
  useEffect(() => {
    // A page can come late, and would close a menu or a popover that was opened meanwhile.
    if (!showsPanes && !document.activeElement?.closest('[role=menu], [role=dialog]')) focusPage()
  }, [showsPanes, visit])
  useEffect(initFileSavedListener, [])
  useEffect(() => void followRunningSessions().catch(reportFailure('Could not read the tabs')), [])
  useEffect(() => void followFileSessions().catch(reportFailure('Could not read the tabs')), [])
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
          {/* One thing at a time; the page keeps its place meanwhile. */}
          <div className={classes('min-h-0 grow', showsPanes && 'hidden')}>
            <Outlet />
          </div>
          <TabPages value={areas}>{showsPanes && <PaneArea key={tab.id} tab={tab} />}</TabPages>
        </main>
      </div>
      <SettingsDialog sections={settingsSections} />
      <TransferPanel />
      <ConflictDialog />
      <LocalEditorDialog />
      <CloseQuestion />
      <Prompts />
    </div>
  )
}
