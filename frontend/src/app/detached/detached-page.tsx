import { useEffect, useState } from 'react'

import { callCommand, listenWindowEvent, requestMainWindowHosts, useSubscription } from '@/bridge'
import { useAccount } from '@/features/account/store'
import { findOpenAccount } from '@/features/account/vaults'
import { Prompts } from '@/features/prompts/prompts'
import { titleOf } from '@/features/session/pane-tree'
import { forgetHandedOver } from '@/features/session/agent-tabs'
import { useSessionStore } from '@/features/session/store'
import { useSettingsStore } from '@/features/settings/settings-store'
import { prepareScreens } from '@/features/terminal/screens'
import { TransferPanel } from '@/features/transfers/transfer-panel'
import { RootQuestion } from '@/features/files/root-question'
import { TransferQuestions } from '@/features/transfers/transfer-questions'
import { followTabs } from '@/features/windows/hand-over'
import { reportFailure } from '@/ui/notices'
import { shownText } from '@/ui/shown-text'

import { followTeams, readWhatIsOpen } from '../other-windows'
import { WindowHeader } from '../window-header'
import { CloseQuestion } from '../workspace/close-question'
import { PaneArea } from '../workspace/pane-area'
import { travel } from '../workspace/tab-contents'
import { useWorkspace } from '../workspace/use-workspace'
import { closeWhenEmpty, takeOverClosing } from './closing'
import { watchSession } from './session-watch'

const parameter = (name: string) => new URLSearchParams(location.search).get(name)

/** The page of every window but the main one. It passes no guard: the main window has opened the vault. */
export function DetachedPage() {
  const [isSpare, setSpare] = useState(parameter('spare') === '1')
  return isSpare ? <SparePlaceholder onAdopted={() => setSpare(false)} /> : <DetachedWindowView />
}

/** A spare window knows nothing of any account until it is adopted. */
function SparePlaceholder({ onAdopted }: { onAdopted: () => void }) {
  useEffect(() => {
    let isShown = true
    const listening = listenWindowEvent('spare-adopted', () => {
      const address = new URL(location.href)
      address.searchParams.delete('spare')
      history.replaceState(history.state, '', address)
      onAdopted()
    })
    const reportReady = async () => {
      await prepareScreens().catch(() => {}) // if this fails, the first terminal tries again
      if (isShown) await callCommand('spare_window_ready')
    }
    listening.then(
      () =>
        reportReady().catch(failure =>
          console.error('[Detached] Spare window could not report ready', failure),
        ),
      failure => console.error('[Detached] Spare window cannot hear a takeover', failure),
    )
    return () => {
      isShown = false
      listening.then(release => release()).catch(() => {})
    }
  }, [])
  return <BlankFrame />
}

const BlankFrame = () => (
  <div className="h-screen bg-background">
    <div className="box-content h-(--header-height) border-b border-border" />
  </div>
)

function DetachedWindowView() {
  const windowId = parameter('window')
  const [isReady, setReady] = useState(false)
  useEffect(() => {
    if (windowId) join(windowId).then(() => setReady(true), reportFailure('Could not read the tabs'))
  }, [])
  if (!windowId)
    return (
      <div className="h-screen bg-background">
        <WindowHeader showTabs={false} detachedMode />
      </div>
    )
  return isReady ? <Workspace windowId={windowId} /> : <BlankFrame />
}

let joining: Promise<unknown> | undefined

/**
 * Finds the open account before it follows the tabs. If the account were set later, the features would take that for a
 * change of accounts and drop what they hold.
 */
function join(windowId: string) {
  const { setWindowId, initialize } = useSessionStore.getState()
  setWindowId(windowId)
  const found = () =>
    findOpenAccount().then(
      account => useAccount.setState({ account: account ?? null }),
      failure => console.error('[Detached] Account not found:', failure),
    )
  return (joining ??= Promise.all([initialize(), found()]).then(() => followTabs(travel)))
}

function Workspace({ windowId }: { windowId: string }) {
  const window = useSessionStore(store => store.getCurrentWindow())
  const tab = useSessionStore(store => store.getActiveTab())
  const allowMixedTabs = useSettingsStore(settings => settings.allowMixedTabs)
  const hideNewTab = (window?.windowType ?? parameter('type')) === 'file-editor' && !allowMixedTabs
  const firstTabId = window?.tabIds[0]

  useWorkspace({ toHosts: () => void requestMainWindowHosts(), opensTabs: !hideNewTab })
  useSubscription(followTeams, [])
  useSubscription(forgetHandedOver, [])
  useEffect(() => void readWhatIsOpen(), [])
  useEffect(watchSession, [])
  useSubscription(() => takeOverClosing(windowId), [])
  useEffect(() => {
    const timer = setTimeout(() => dispatchEvent(new Event('resize')), 100)
    return () => clearTimeout(timer)
  }, [])
  useEffect(() => {
    if (!firstTabId) void closeWhenEmpty(windowId)
    else if (!tab)
      useSessionStore
        .getState()
        .setActiveTab(firstTabId)
        .catch(failure => console.error('[Detached] First tab not activated:', failure))
  }, [firstTabId, tab?.id])

  // The desktop lists the windows by their titles.
  const title = tab && titleOf(tab)
  useEffect(() => void (document.title = title ? `${shownText(title)} – velith` : 'velith'), [title])

  return (
    <div className="flex h-screen flex-col bg-background">
      <WindowHeader detachedMode windowId={windowId} hideNewTab={hideNewTab} />
      <main className="flex min-h-0 grow flex-col">{tab && <PaneArea key={tab.id} tab={tab} />}</main>
      <TransferPanel coversWork={tab?.type !== 'sftp' || tab.panes !== null} />
      <TransferQuestions />
      <RootQuestion />
      <CloseQuestion />
      <Prompts />
    </div>
  )
}
