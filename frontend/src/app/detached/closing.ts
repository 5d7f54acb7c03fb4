// The three ways in which a detached window closes: by its button, with the vault, and for want of a tab.
import {
  callCommand,
  confirm,
  emitEvent,
  errorText,
  isWindowOpen,
  listenWindowEvent,
  mainWindow,
  type Release,
} from '@/bridge'
import { unsavedFiles } from '@/features/editor/store'
import { fileSessionsEnded } from '@/features/files/connect'
import { useSessionStore } from '@/features/session/store'
import { disconnect, keepTabsOpen } from '@/features/session/tab-actions'
import { countUnfinishedOf, unfinishedCount } from '@/features/transfers/store'
import { handedOver, parkedUnsavedCount } from '@/features/windows/hand-over'

import { askAboutTransfers } from '../workspace/close-question'

const sessions = () => useSessionStore.getState()
const ownTabs = () => sessions().getWindowSessionTabs(sessions().currentWindowId)

/** True when the window goes, false when it was kept. */
let closing: Promise<boolean> | undefined

/** A request that comes while another is handled gets the outcome of that one. */
function once(close: () => Promise<boolean>): Promise<boolean> {
  keepTabsOpen(true)
  return (closing ??= close().then(isClosed => {
    if (!isClosed) closing = undefined
    keepTabsOpen(isClosed)
    return isClosed
  }))
}

export async function takeOverClosing(windowId: string): Promise<Release> {
  const close = (mayClose: () => Promise<boolean>) =>
    once(async () => (await mayClose()) && closeWithTabs(windowId))
  let lastWishId: string | undefined
  const releases = await Promise.all([
    listenWindowEvent('window-close-requested', async () => {
      const isClosed = await close(async () => (await mayLoseText(windowId)) && mayEndWork(windowId))
      // Whoever has just kept the last window isn't asked again.
      if (!isClosed && !(await isLastWindow())) void closeWhenEmpty(windowId)
    }),
    listenWindowEvent('window-close-wanted', async ({ payload: { wishId } }) => {
      if (lastWishId === wishId) return
      lastWishId = wishId
      if (!(await close(() => mayLoseText(windowId)))) await emitEvent('window-kept', { windowId })
    }),
  ])
  return async () => void (await Promise.all(releases.map(release => release())))
}

/**
 * Disconnects nothing, and asks only where velith ends with the window. The back end closes the window of the model
 * when this one has gone, and keeps a tab that arrives at the last moment: closing it from here would close that tab
 * too.
 */
export async function closeWhenEmpty(windowId: string) {
  if (ownTabs().length > 0) return
  await Promise.all([handedOver(), fileSessionsEnded()])
  if (ownTabs().length > 0 || parkedUnsavedCount() > 0) return
  await once(async () => (!(await isLastWindow()) || (await mayEndWork(windowId))) && destroy(windowId))
}

const logCleanup = (windowId: string, error: unknown) =>
  console.error('[Detached] Error during window close cleanup', { windowId, error })

async function mayLoseText(windowId: string): Promise<boolean> {
  const count = unsavedFiles().length + parkedUnsavedCount()
  if (count === 0) return true
  const question = `${count} file(s) have unsaved changes. Close anyway?`
  return confirm(question, { title: 'Unsaved changes', kind: 'warning' }).catch(error => {
    logCleanup(windowId, error)
    return false // nobody has been asked
  })
}

async function mayEndWork(windowId: string): Promise<boolean> {
  try {
    if (!(await askAboutTransfers(unfinishedCount() + (await transfersNobodySees())))) return false
    return await callCommand('tunnel_confirm_close')
  } catch (error) {
    logCleanup(windowId, error)
    return true
  }
}

const isLastWindow = async () => sessions().getWindows().length <= 2 && !(await isWindowOpen(mainWindow))

/** Those of a main window that was closed go on until the last window closes. */
async function transfersNobodySees(): Promise<number> {
  if (!(await isLastWindow())) return 0
  const tabs = sessions().getWindowSessionTabs(null)
  return countUnfinishedOf(tabs.flatMap(({ sftpSessionId }) => sftpSessionId ?? []))
}

async function closeWithTabs(windowId: string): Promise<boolean> {
  try {
    disconnect(ownTabs())
    await fileSessionsEnded()
  } catch (error) {
    logCleanup(windowId, error)
  }
  if (sessions().getWindow(windowId))
    await sessions()
      .closeWindow(windowId)
      .catch(error => {
        if (!/not found/i.test(errorText(error)))
          console.error('[Detached] Failed to close window in backend', { windowId, error })
      })
  return destroy(windowId)
}

const destroy = (windowId: string) =>
  callCommand('close_detached_window').then(
    () => true,
    error => {
      console.error('[Detached] Failed to close window', { windowId, error })
      return false
    },
  )
