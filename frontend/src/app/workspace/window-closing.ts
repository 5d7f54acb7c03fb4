// How a window asks before it closes. Locking or switching the account asks in the same words.
import { isWindowOpen, mainWindow } from '@/bridge'

import { unsavedFiles } from '@/features/editor/store'
import { unsentCopies, useCopies } from '@/features/programs/copies'
import { bringForward } from '@/features/session/moving'
import { useSessionStore } from '@/features/session/store'
import { countUnfinishedOf, unfinishedCount } from '@/features/transfers/store'
import { parkedUnsavedCount } from '@/features/windows/hand-over'

import { mayClose } from './close-question'
import { describe, describeSaves, describeWork, forwardCount, questionAbout, type Question } from './losses'

const sessions = () => useSessionStore.getState()

const closing = { question: 'Close the window?', doing: 'Closing the window' }

/**
 * Whether velith ends with this window. When this is the main window, others without tabs don't count: they close by
 * themselves.
 */
export async function isLastWindow(): Promise<boolean> {
  await sessions().syncState()
  const { currentWindowId, getWindows } = sessions()
  const others = getWindows().filter(({ id }) => id !== currentWindowId && id !== null)
  if (currentWindowId === null) return others.every(({ tabIds }) => tabIds.length === 0)
  return others.length === 0 && !(await isWindowOpen(mainWindow))
}

/** Transfers of a main window that was closed. They go on until the last window closes. */
function transfersNobodySees(): Promise<number> {
  const tabs = sessions().getWindowSessionTabs(null)
  return countUnfinishedOf(tabs.flatMap(({ sftpSessionId }) => sftpSessionId ?? [])).catch(failure => {
    console.error('[Windows] Transfers of the main window not counted:', failure)
    return 0
  })
}

/** The tabs of the main window, with all that they hold, live on without it for as long as another one is open. */
async function questionAboutWindow(isLast: boolean): Promise<Question | undefined> {
  const { currentWindowId: id, getTabs, getWindowSessionTabs } = sessions()
  const isMain = id === null
  const endsTabs = isLast || !isMain
  const unseen = isLast && !isMain ? await transfersNobodySees() : 0
  const isUnwatched = !endsTabs && Object.keys(useCopies.getState().copies).length > 0
  const saves =
    describeSaves(unsentCopies()) ||
    (isUnwatched ? "What you save in other programs won't reach the server while it is closed." : '')
  const losses = describe(
    {
      transfers: endsTabs ? unfinishedCount() + unseen : 0,
      files: unsavedFiles(),
      others: endsTabs ? parkedUnsavedCount() : 0,
    },
    saves,
    describeWork(),
  )
  const tabs = isLast ? getTabs() : isMain ? [] : getWindowSessionTabs(id)
  return questionAbout(closing, { tabs, forwards: isLast ? forwardCount() : 0, losses })
}

/** Asks before the vault closes. The vault's own question doesn't know of unsaved texts in windows like this one. */
export async function mayLoseTexts(): Promise<boolean> {
  const description = describe({ files: unsavedFiles(), others: parkedUnsavedCount() })
  return !description || ask({ title: closing.question, description })
}

/** Brings the window forward to ask: it can be minimised, or lie behind others, when the desktop closes it. */
async function ask(question: Question): Promise<boolean> {
  if (!document.hasFocus())
    await bringForward(sessions().currentWindowId).catch(failure =>
      console.warn('[Windows] Not brought forward for its question:', failure),
    )
  return mayClose(question)
}

/**
 * Asks, then closes. True when the window goes. The desktop can close several windows at once: then they go one after
 * the other, and the last one asks about all that ends with velith.
 */
export async function closeAfterQuestion(close: (isLast: boolean) => Promise<boolean>): Promise<boolean> {
  for (;;) {
    const asksForAll = await isLastWindow()
    const question = await questionAboutWindow(asksForAll)
    if (question && !(await ask(question))) return false
    const isClosed = await navigator.locks.request('velith.closing', async () => {
      const isLast = await isLastWindow()
      return isLast && !asksForAll ? undefined : close(isLast)
    })
    if (isClosed !== undefined) return isClosed
  }
}
