// Closes every detached window before the vault closes.
import { callCommand, emitEventTo, isWindowOpen, listenEvent, until } from '@/bridge'

import { useSessionStore } from '../session/store'
import type { SessionWindow } from '../session/types'

const sessions = () => useSessionStore.getState()

/** A page that is still loading hears nothing, so it is asked again and again. */
const pause = 500
/**
 * After so many tries a window without editors is closed though its page hasn't answered, which loses nothing. The
 * tries take longer than the ten seconds for which a page waits for its uploads.
 */
const mostTries = 24

/**
 * Closes all detached windows: first those that can hold unsaved text, one after the other. Gives the id of a window
 * that the person has kept for such text.
 */
export async function closeOtherWindows(): Promise<string | undefined> {
  const others = () =>
    sessions()
      .getWindows()
      .filter(({ id }) => id !== null)
  for (let next; (next = others().find(hasEditor));) if (!(await close(next))) return next.id!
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
      if (tries >= mostTries && !(hasEditor(window) && (await isWindowOpen(label)))) {
        // The page hangs. Once it goes on, it finds no such window in the session model, and closes itself.
        await callCommand('hide_detached_window', { windowId }).catch(() => {})
        await sessions().closeWindow(windowId)
        break
      }
      const woken = new Promise<void>(resolve => setTimeout((wake = resolve), pause))
      await Promise.all([emitEventTo(label, 'window-close-wanted', { wishId }), woken])
    }
    return !isKept
  } finally {
    stopWatching()
    await release()
  }
}
