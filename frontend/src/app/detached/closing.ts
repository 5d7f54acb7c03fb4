// The three ways in which a detached window closes: by its button, with the vault, and for want of a tab.
import { callCommand, emitEvent, listenWindowEvent, type Release } from '@/bridge'
import { fileSessionsEnded } from '@/features/files/connect'
import { useSessionStore } from '@/features/session/store'
import { disconnect, keepTabsOpen } from '@/features/session/tab-actions'
import { handedOver, parkedUnsavedCount } from '@/features/windows/hand-over'

import { closeAfterQuestion, isLastWindow, mayLoseUnsaved } from '../workspace/window-closing'

const sessions = () => useSessionStore.getState()
const ownTabs = () => sessions().getWindowSessionTabs(sessions().currentWindowId)

/** The closing that is under way. It gives true when the window goes, and false when the person has kept it. */
let closing: Promise<boolean> | undefined

/** A request that comes while another is handled gets the outcome of that one. */
function once(close: () => Promise<boolean>): Promise<boolean> {
  keepTabsOpen(true)
  return (closing ??= close()
    .catch(failure => {
      console.error('[Detached] Window not closed:', failure)
      return false
    })
    .then(isClosed => {
      if (!isClosed) closing = undefined
      keepTabsOpen(isClosed)
      return isClosed
    }))
}

export async function takeOverClosing(windowId: string): Promise<Release> {
  let lastWishId: string | undefined
  const releases = await Promise.all([
    listenWindowEvent('window-close-requested', async () => {
      const isClosed = await once(() => closeAfterQuestion(() => closeWithTabs(windowId)))
      // The person has kept this window. It still closes if it has no tabs, unless it is the last window: that would
      // ask the same question again.
      if (!isClosed && !(await isLastWindow())) void closeWhenEmpty(windowId)
    }),
    listenWindowEvent('window-close-wanted', async ({ payload: { wishId } }) => {
      if (lastWishId === wishId) return
      lastWishId = wishId
      const isClosed = await once(async () => (await mayLoseUnsaved()) && closeWithTabs(windowId))
      if (!isClosed) await emitEvent('window-kept', { windowId })
    }),
  ])
  return async () => void (await Promise.all(releases.map(release => release())))
}

/**
 * Closes a window that has no tabs. It leaves the window's record in the session model to the back end, which keeps a
 * tab that arrives at the last moment: `closeWindow` would close that tab too.
 */
export async function closeWhenEmpty(windowId: string) {
  if (ownTabs().length > 0) return
  await Promise.all([handedOver(), fileSessionsEnded()])
  if (ownTabs().length > 0 || parkedUnsavedCount() > 0) return
  await once(() => closeAfterQuestion(() => destroy(windowId)))
}

async function closeWithTabs(windowId: string): Promise<boolean> {
  try {
    disconnect(ownTabs())
    await fileSessionsEnded()
  } catch (error) {
    console.error('[Detached] Error during window close cleanup', { windowId, error })
  }
  if (sessions().getWindow(windowId))
    await sessions()
      .closeWindow(windowId)
      .catch(error => {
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
