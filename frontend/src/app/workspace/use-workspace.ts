import { useEffect } from 'react'

import { listenWindowEvent, useSubscription } from '@/bridge'
import { lostTabs, reconnectAll } from '@/features/connecting/lost-tabs'
import { keepEditorsApart } from '@/features/editor/separation'
import { initFileSavedListener } from '@/features/editor/store'
import { followPrivilege } from '@/features/files/privilege'
import { followArrivingDrags } from '@/features/session/drag-in'
import { focusedPaneOf } from '@/features/session/focus'
import { asMoved, moveToNewWindow, wantsNewWindow } from '@/features/session/moving'
import { useSessionStore } from '@/features/session/store'
import { closeFocused, goToTab, newTab, stepTab } from '@/features/session/tab-actions'
import { followLosses } from '@/features/sftp/store'
import { openSettingsAt } from '@/features/settings/dialog-store'
import { useShortcutKeys, useShortcuts } from '@/features/settings/shortcut-store'
import { useTerminalTextSize } from '@/features/settings/terminal-text-size'
import { followSessionLogs } from '@/features/terminal/session-logs'
import { followTabs } from '@/features/windows/hand-over'
import { reportFailure } from '@/ui/notices'

import { followOtherWindows } from '../other-windows'
import { tellOfUnsaved } from '../unsaved'
import { downloadBesideFileTab } from './editor-tab'
import { travel } from './tab-contents'

/** What every window with tabs does, the main one and the detached ones. */
export function useWorkspace({ toHosts, opensTabs = true }: { toHosts: () => void; opensTabs?: boolean }) {
  const hasTabs = useSessionStore(store => (store.getCurrentWindow()?.tabIds.length ?? 0) > 0)
  useShortcutKeys()
  useShortcuts({
    hosts: toHosts,
    settings: () => openSettingsAt(),
    ...(opensTabs && { newTab }),
    ...(hasTabs && {
      close: closeFocused,
      newWindow: moveFocusedToNewWindow,
      nextTab: () => stepTab(1),
      previousTab: () => stepTab(-1),
      goToTab: (key: string) => goToTab(Number(key)),
      reconnectAll: () => lostTabs().length > 0 && void reconnectAll(),
    }),
  })
  useTerminalTextSize()
  useEffect(initFileSavedListener, [])
  useEffect(tellOfUnsaved, [])
  useEffect(() => void followTabs(travel).catch(reportFailure('Could not read the tabs')), [])
  useEffect(() => void followSessionLogs().catch(reportFailure('Could not read the session logs')), [])
  useEffect(keepEditorsApart, [])
  useSubscription(followOtherWindows, [])
  useSubscription(followArrivingDrags, [])
  useSubscription(followLosses, [])
  useSubscription(followPrivilege, [])
  useSubscription(
    () => listenWindowEvent('sftp://download-wanted', ({ payload }) => downloadBesideFileTab(payload)),
    [],
  )
}

function moveFocusedToNewWindow() {
  const { getActiveTab, getTab } = useSessionStore.getState()
  const tab = getActiveTab()
  const moved = tab && asMoved(getTab(focusedPaneOf(tab)) ?? tab)
  if (moved && wantsNewWindow(moved)) moveToNewWindow(moved)
}
