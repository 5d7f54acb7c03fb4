// How a window asks before it closes. Locking or switching the account asks in the same words.
import { holdKeys, isWindowOpen, mainWindow } from '@/bridge'

import { savesUnderWayIn, unsavedFiles, unsavedIds, useFileEditorStore } from '@/features/editor/store'
import { allCopies, copiesInUse, isUnsent, savedBeside, savesUnderWay } from '@/features/programs/copies'
import { asMoved, bringForward, canLeave } from '@/features/session/moving'
import { useSessionStore } from '@/features/session/store'
import { allQueued, isQueueing, unfinishedCount } from '@/features/transfers/store'
import { parkedUnsavedCount } from '@/features/windows/hand-over'

import { askToClose } from './close-question'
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

/** In milliseconds. Most folders are read by then. */
const patience = 3000

/**
 * What is under way in the main window goes on in another one, for as long as there is one. Only this page knows of a
 * folder that is still being read, so the transfers of its tab end.
 */
async function questionAboutWindow(isLast: boolean): Promise<Question | undefined> {
  const { currentWindowId: id, getTabs, getWindowSessionTabs } = sessions()
  const handsOver = id === null && !isLast
  if (handsOver) await allQueued(patience)
  const panes = getWindowSessionTabs(id)
  const stuck = panes.flatMap(({ sftpSessionId: id }) => (id && isQueueing(id) ? id : []))
  const goOn = panes.filter(pane => handsOver && canLeave(asMoved(pane)))
  const copies = allCopies().filter(
    ({ sessionId }) => !goOn.some(({ sftpSessionId: id }) => id === sessionId),
  )
  const losses = describe(
    {
      transfers: handsOver ? stuck.reduce((sum, id) => sum + unfinishedCount(id), 0) : unfinishedCount(),
      files: unsavedFiles(),
      others: handsOver ? 0 : parkedUnsavedCount(),
    },
    await describeSaves(copies, { beside: await savedBeside(copies) }),
    await describeWork(isLast),
  )
  const tabs = isLast ? getTabs() : getWindowSessionTabs(id)
  return questionAbout(closing, { tabs, forwards: isLast ? forwardCount() : 0, losses })
}

const editorsSaved = () => savesUnderWayIn(Object.keys(useFileEditorStore.getState().files))

/**
 * Asks before the vault closes. The vault's own question doesn't know what only this page does: its unsaved texts, and
 * what other programs have saved that isn't on the server, or still have open.
 */
export async function mayLoseUnsaved(): Promise<boolean> {
  await Promise.all([editorsSaved(), savesUnderWay()])
  const inUse = await copiesInUse()
  const copies = allCopies().filter(copy => isUnsent(copy) || inUse.includes(copy.watchId))
  const description = describe(
    { files: unsavedFiles(), others: parkedUnsavedCount() },
    await describeSaves(copies, { isLocking: true }),
  )
  if (!description) return true
  const answer = await ask({ title: closing.question, description, isSudden: true })
  return answer === 'saved' ? mayLoseUnsaved() : answer === 'close'
}

/** Brings the window forward to ask: it can be minimised, or lie behind others, when the desktop closes it. */
async function ask(question: Question & { isSudden?: boolean }) {
  if (!document.hasFocus())
    await bringForward(sessions().currentWindowId).catch(failure =>
      console.warn('[Windows] Not brought forward for its question:', failure),
    )
  return askToClose({ ...question, unsaved: unsavedIds() })
}

async function findQuestion() {
  await editorsSaved()
  const asksForAll = await isLastWindow()
  return { asksForAll, question: await questionAboutWindow(asksForAll) }
}

/**
 * Asks, then closes. True when the window goes. The desktop can close several windows at once: then they go one after
 * the other, and the last one asks about all that ends with velith.
 *
 * Whoever wants to close a window types for its question, and no longer for what it shows. What is typed when nothing is
 * asked, or after the answer, ends with the window.
 */
export async function closeAfterQuestion(close: (isLast: boolean) => Promise<boolean>): Promise<boolean> {
  for (;;) {
    const { asksForAll, question } = await holdKeys(findQuestion())
    const answer = question ? await ask(question) : 'close'
    if (answer === 'saved') continue
    if (answer !== 'close') return false
    const isClosed = await holdKeys(
      navigator.locks.request('velith.closing', async () => {
        const isLast = await isLastWindow()
        return isLast && !asksForAll ? undefined : close(isLast)
      }),
    )
    if (isClosed !== undefined) return isClosed
  }
}
