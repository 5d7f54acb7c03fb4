import { create } from 'zustand'

import { callCommand, emitEvent, isMainWindow, listenWindowEvent, shell, useSubscription } from '@/bridge'
import { ConfirmDialog } from '@/ui/confirm-dialog'
import { reportFailure } from '@/ui/notices'
import { counted, listed } from '@/ui/words'

import { getFile, unsavedFiles, useFileEditorStore, type EditorFile } from '@/features/editor/store'
import {
  savesUnderWay,
  unsentCopies,
  useCopies,
  useHasUnsentCopies,
  type Copy,
} from '@/features/programs/copies'
import { isWorking, useIsWorking } from '@/features/records/work'
import { nameOf } from '@/features/sftp/paths'
import { allQueued, cancelUnfinished, unfinishedCount, useHasUnfinished } from '@/features/transfers/store'
import { useSessionStore } from '@/features/session/store'
import { abandonConnecting } from '@/features/session/tab-actions'
import type { Tab } from '@/features/session/types'
import { handedOver, useHasParkedUnsaved } from '@/features/windows/hand-over'

/** What closing these tabs and panes would cost, in sentences; nothing when it is harmless. */
export function lossesOf(panes: readonly Tab[], { isLocking = false } = {}): string {
  const transfers = panes.reduce((sum, { sftpSessionId: id }) => sum + (id ? unfinishedCount(id) : 0), 0)
  return describe(
    transfers,
    panes.flatMap(({ id }) => getFile(id) ?? []),
    describeSaves(
      panes.flatMap(({ sftpSessionId: id }) => (id ? unsentCopies(id) : [])),
      isLocking,
    ),
    isLocking ? describeWork() : '',
  )
}

const describeWork = () => (isWorking() ? 'An import or a backup is not finished yet and may be lost.' : '')

/** Of saves in other programs. Their copies stay on this computer, but not for the next account. */
function describeSaves(copies: readonly Copy[], isLocking = false): string {
  if (copies.length === 0) return ''
  const names = listed(copies.map(({ remotePath }) => nameOf(remotePath)))
  const fate = isLocking
    ? ' and will be lost'
    : `. It stays in ${listed(copies.map(({ localPath }) => localPath))}`
  return `What you saved of ${names} is not on the server${fate}.`
}

function describe(transfers: number, open: readonly EditorFile[], ...others: string[]): string {
  const unsaved = open.filter(file => file.isDirty)
  const files = unsaved.length === 1 ? nameOf(unsaved[0]!.path) : `${unsaved.length} files`
  return [
    transfers > 0 && `${counted(transfers, 'unfinished transfer')} will be cancelled.`,
    unsaved.length > 0 && `The unsaved changes in ${files} will be lost.`,
    ...others,
  ]
    .filter(Boolean)
    .join(' ')
}

interface Question {
  what: string
  losses: string
  close: () => void | Promise<void>
  /** Runs when the dialog goes, also after `close`. */
  onGone?: () => void
}

const useQuestion = create<{ question?: Question }>(() => ({}))

/** Closes at once where nothing would be lost. */
export function askBeforeLoss(what: string, panes: readonly Tab[], close: () => void) {
  const losses = lossesOf(panes)
  if (losses) useQuestion.setState({ question: { what, losses, close } })
  else close()
}

/** For a window that is about to close. True when it may. */
export const askAboutTransfers = (count: number) =>
  new Promise<boolean>(answer => {
    const question = { what: 'the window', losses: describe(count, [], describeSaves(unsentCopies())) }
    if (!question.losses) return answer(true)
    useQuestion.setState({
      question: { ...question, close: () => answer(true), onGone: () => answer(false) },
    })
  })

/** Nobody hears it from a window that has closed. */
const tellKept = () => void emitEvent('window-kept', { windowId: null }).catch(() => {})

type Sessions = ReturnType<typeof useSessionStore.getState>

const hasOtherWindows = ({ getWindows }: Sessions) =>
  getWindows().some(({ id, tabIds }) => id !== null && tabIds.length > 0)

/**
 * The main window waits for the page only while there is something to lose: else it closes even when the page hangs.
 * While another window is open, its tabs, sessions and transfers live on without it.
 */
function useWindowGuard() {
  const hasUnsaved = useFileEditorStore(({ files }) => Object.values(files).some(file => file.isDirty))
  const isConnecting = useSessionStore(
    store =>
      hasOtherWindows(store) && store.getWindowSessionTabs(null).some(tab => tab.status === 'connecting'),
  )
  const hasCopies = useCopies(({ copies }) => Object.keys(copies).length > 0)
  const leavesCopies = useSessionStore(hasOtherWindows) && hasCopies
  const reasons = [
    useHasUnsentCopies(),
    leavesCopies,
    useHasUnfinished(),
    useIsWorking(),
    useHasParkedUnsaved(),
    hasUnsaved,
    isConnecting,
  ]
  const isNeeded = isMainWindow() && reasons.includes(true)
  useSubscription(() => {
    if (!isNeeded) return Promise.resolve(async () => {})
    const close = async () => {
      const sessions = useSessionStore.getState()
      const saves = savesUnderWay()
      if (hasOtherWindows(sessions))
        await Promise.all([abandonConnecting(sessions.getWindowSessionTabs(null)), allQueued(), handedOver()])
      else await cancelUnfinished()
      await saves
      await listening.then(release => release())
      await callCommand('plugin:window|close', { label: shell().label })
    }
    const listening = listenWindowEvent('window-close-requested', () => {
      const livesOn = hasOtherWindows(useSessionStore.getState())
      const isUnwatched = livesOn && Object.keys(useCopies.getState().copies).length > 0
      const saves =
        describeSaves(unsentCopies()) ||
        (isUnwatched ? "What you save in other programs won't reach the server while it is closed." : '')
      const losses = describe(livesOn ? 0 : unfinishedCount(), unsavedFiles(), saves, describeWork())
      if (losses) useQuestion.setState({ question: { what: 'the window', losses, close, onGone: tellKept } })
      else close().catch(reportFailure('Could not close the window')).finally(tellKept)
    })
    return listening
  }, [isNeeded])
}

export function CloseQuestion() {
  useWindowGuard()
  const { question } = useQuestion()
  if (!question) return null
  return (
    <ConfirmDialog
      title={
        <>
          Close <bdi>{question.what}</bdi>?
        </>
      }
      description={question.losses}
      action="Close anyway"
      onConfirm={async () => question.close()}
      onClose={() => {
        useQuestion.setState({ question: undefined })
        question.onGone?.()
      }}
    />
  )
}
