// Closes every detached window before the vault closes.
import { callCommand, emitEventTo, hasUnsaved, isWindowOpen, listenEvent, until } from '@/bridge'
import { toast } from '@/ui/notices'

import { useSessionStore } from '../session/store'
import type { SessionWindow } from '../session/types'

const sessions = () => useSessionStore.getState()

/** A page that is still loading hears nothing, so it is asked again and again. */
const pause = 500
/**
 * After so many tries a window is closed though its page hasn't answered, if that loses nothing. The tries take longer
 * than the ten seconds for which a page waits for its uploads.
 */
const mostTries = 24

/**
 * Closes all detached windows: first those that may ask about something unsaved, one after the other. Gives the id of a
 * window that the person has kept for it.
 */
export async function closeOtherWindows(): Promise<string | undefined> {
  const others = () =>
    sessions()
      .getWindows()
      .filter(({ id }) => id !== null)
  for (let next; (next = others().find(mayAsk));) if (!(await close(next))) return next.id!
  const kept = await Promise.all(others().map(async window => ((await close(window)) ? [] : window.id!)))
  return kept.flat()[0]
}

export const windowCloses = (windowId: string) =>
  until(useSessionStore, ({ getWindow }) => !getWindow(windowId))

/** An empty window may still hold the text of an editor that has left it. */
const hasEditor = ({ id, windowType, tabIds }: SessionWindow) =>
  tabIds.length === 0
    ? windowType !== 'connection'
    : sessions()
        .getWindowTabs(id)
        .some(({ type }) => type === 'file-editor')

/** Other programs can have saved files of a file tab that aren't on the server. */
const mayAsk = (window: SessionWindow) =>
  hasEditor(window) ||
  sessions()
    .getWindowSessionTabs(window.id)
    .some(({ type }) => type === 'sftp')

async function close(window: SessionWindow): Promise<boolean> {
  const { id, label } = window
  const windowId = id!
  const wishId = crypto.randomUUID()
  let wake = () => {}
  let isKept = false
  const stopWatching = useSessionStore.subscribe(() => sessions().getWindow(windowId) || wake())
  const release = await listenEvent('window-kept', ({ payload }) => {
    if (payload.windowId !== windowId) return
    isKept = true
    wake()
  })
  try {
    for (let tries = 0; sessions().getWindow(windowId) && !isKept; ++tries) {
      const mayLose = async () =>
        (await hasUnsaved(label)) || (hasEditor(window) && (await isWindowOpen(label)))
      if (tries >= mostTries && !(await mayLose())) {
        // The page hangs. Once it goes on, it finds no such window in the session model, and closes itself.
        await callCommand('hide_detached_window', { windowId }).catch(() => {})
        await sessions().closeWindow(windowId)
        break
      }
      // Its question lies open, or it hangs.
      if (tries === mostTries)
        toast.info('Another window has to close first', {
          id: wishId,
          description: 'It may hold something that is not saved yet.',
          duration: Infinity,
        })
      const woken = new Promise<void>(resolve => setTimeout((wake = resolve), pause))
      await Promise.all([emitEventTo(label, 'window-close-wanted', { wishId }), woken])
    }
    return !isKept
  } finally {
    stopWatching()
    toast.dismiss(wishId)
    await release()
  }
}
