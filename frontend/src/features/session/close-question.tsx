import { create } from 'zustand'

import { callCommand, listenWindowEvent, shell, useSubscription } from '@/bridge'
import { ConfirmDialog } from '@/ui/confirm-dialog'
import { counted } from '@/ui/words'

import { getFile, useFileEditorStore, type EditorFile } from '../editor/store'
import { nameOf } from '../files/paths'
import { cancelUnfinished, unfinishedCount, useHasUnfinished } from '../transfers/store'
import type { Tab } from './types'

/** What closing these tabs and panes would cost, in sentences; nothing when it is harmless. */
export function lossesOf(panes: readonly Tab[]): string {
  const transfers = panes.reduce((sum, { sftpSessionId: id }) => sum + (id ? unfinishedCount(id) : 0), 0)
  return describe(
    transfers,
    panes.flatMap(({ id }) => getFile(id) ?? []),
  )
}

function describe(transfers: number, open: readonly EditorFile[]): string {
  const unsaved = open.filter(file => file.isDirty)
  const files = unsaved.length === 1 ? nameOf(unsaved[0]!.path) : `${unsaved.length} files`
  return [
    transfers > 0 && `${counted(transfers, 'unfinished transfer')} will be cancelled.`,
    unsaved.length > 0 && `The unsaved changes in ${files} will be lost.`,
  ]
    .filter(Boolean)
    .join(' ')
}

interface Question {
  what: string
  losses: string
  close: () => void | Promise<void>
}

const useQuestion = create<{ question?: Question }>(() => ({}))

/** Closes at once where nothing would be lost. */
export function askBeforeLoss(what: string, panes: readonly Tab[], close: () => void) {
  const losses = lossesOf(panes)
  if (losses) useQuestion.setState({ question: { what, losses, close } })
  else close()
}

/** The window waits for the page only while there is something to lose: else it closes even when the page hangs. */
function useWindowGuard() {
  const hasUnsaved = useFileEditorStore(({ files }) => Object.values(files).some(file => file.isDirty))
  const isNeeded = useHasUnfinished() || hasUnsaved
  useSubscription(() => {
    if (!isNeeded) return Promise.resolve(async () => {})
    const close = async () => {
      await cancelUnfinished()
      await listening.then(release => release())
      await callCommand('plugin:window|close', { label: shell().label })
    }
    const listening = listenWindowEvent('window-close-requested', () => {
      const losses = describe(unfinishedCount(), Object.values(useFileEditorStore.getState().files))
      useQuestion.setState({ question: { what: 'the window', losses, close } })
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
      onClose={() => useQuestion.setState({ question: undefined })}
    />
  )
}
