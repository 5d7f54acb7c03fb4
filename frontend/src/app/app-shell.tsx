import { PanelLeft } from 'lucide-react'
import { useEffect } from 'react'
import { Outlet, useLocation, useNavigate } from 'react-router'

import { emitEvent, holdKeys, listenEvent, listenWindowEvent, until, useSubscription } from '@/bridge'
import { Agents } from '@/features/agents/agents'
import { keepBackups } from '@/features/backup/schedule'
import { LocalEditorDialog } from '@/features/editor/local-editor-dialog'
import { noteSeenKey } from '@/features/fingerprints/store'
import { openFolder } from '@/features/hosts/store'
import { tellOfLeftCopies } from '@/features/programs/copies'
import { Prompts } from '@/features/prompts/prompts'
import { TabPages } from '@/features/session/pages'
import { PaneArea } from './workspace/pane-area'
import { useSessionStore } from '@/features/session/store'
import { openSettingsAt } from '@/features/settings/dialog-store'
import { SettingsDialog } from '@/features/settings/settings-dialog'
import { changeSetting, useSettingsStore } from '@/features/settings/settings-store'
import { TransferPanel } from '@/features/transfers/transfer-panel'
import { RootQuestion } from '@/features/files/root-question'
import { TransferQuestions } from '@/features/transfers/transfer-questions'
import { IconButton } from '@/ui/button'
import { classes } from '@/ui/classes'
import { focusPage } from '@/ui/focus'
import { reportFailure } from '@/ui/notices'
import { useMedia } from '@/ui/use-media'

import { areas, homePath } from './areas'
import { useSettingsSections } from './settings-sections'
import { CopyDialog } from './copying'
import { Sidebar } from './sidebar'
import { useActiveTab } from './use-active-tab'
import { WindowHeader } from './window-header'
import { useGoTo } from './go-to'
import { ShareDialogs } from './teams/routes'
import { AuditBanner } from '@/features/transparency/banner'
import { useWorkspace } from './workspace/use-workspace'

/** What surrounds every page of the open vault. */
export function AppShell() {
  const navigate = useNavigate()
  const settingsSections = useSettingsSections()
  const { showSidebarToggle, sidebarCollapsed } = useSettingsStore()
  const isCompact = useMedia('(width < 1024px)')
  const hasToggle = showSidebarToggle && !isCompact
  const toHosts = () => {
    openFolder(null)
    void navigate(homePath)
    void holdKeys(until(useSessionStore, store => [undefined, 'page'].includes(store.getActiveTab()?.type)))
  }

  const tab = useSessionStore(store => store.getActiveTab())
  const showsPanes = tab !== undefined && tab.type !== 'page'

  useWorkspace({ toHosts })
  useActiveTab()
  useGoTo()
  const { key: visit, pathname } = useLocation()
  const showsFiles = showsPanes ? tab.type === 'sftp' && tab.panes === null : pathname === '/sftp'
  useEffect(() => {
    // A page can load late. If it took the focus then, it would close a menu or a popover that was opened meanwhile.
    if (!showsPanes && !document.activeElement?.closest('[role=menu], [role=dialog]')) focusPage()
  }, [showsPanes, visit])
  useEffect(keepBackups, [])
  useEffect(() => {
    const tell = () =>
      void tellOfLeftCopies().catch(reportFailure('Could not look for files of other programs'))
    tell()
    // Somebody who comes back from a program that is still open may have saved there just now.
    addEventListener('focus', tell)
    return () => removeEventListener('focus', tell)
  }, [])
  useSubscription(
    () =>
      listenEvent('ssh-fingerprint-seen', ({ payload }) => {
        noteSeenKey(payload).catch(failure => console.error('[Fingerprints] Key not noted:', failure))
      }),
    [],
  )
  useSubscription(async () => {
    const releases = await Promise.all([
      listenWindowEvent('main-window:show-hosts', toHosts),
      listenWindowEvent('main-window:open-settings', ({ payload }) => openSettingsAt(payload.section)),
    ])
    await emitEvent('main-window:listens', null)
    return async () => void (await Promise.all(releases.map(release => release())))
  }, [])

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
          <AuditBanner />
          {/* While a tab's panes show, the page is only hidden, so that it keeps its place. */}
          <div className={classes('min-h-0 grow', showsPanes && 'hidden')}>
            <Outlet />
          </div>
          <TabPages value={areas}>{showsPanes && <PaneArea key={tab.id} tab={tab} />}</TabPages>
        </main>
      </div>
      <SettingsDialog sections={settingsSections} />
      <TransferPanel coversWork={!showsFiles} />
      <TransferQuestions />
      <RootQuestion />
      <LocalEditorDialog />
      <ShareDialogs />
      <CopyDialog />
      <Prompts />
      <Agents />
    </div>
  )
}
