import { create } from 'zustand'

import { ConfirmDialog } from '@/ui/confirm-dialog'
import { counted } from '@/ui/words'

import { getFile } from '../editor/store'
import { unfinishedCount } from '../transfers/store'
import type { Tab } from './types'

/** What closing these tabs and panes would cost, in sentences; nothing when it is harmless. */
export function lossesOf(panes: readonly Tab[]): string {
  const transfers = panes.reduce((sum, { sftpSessionId: id }) => sum + (id ? unfinishedCount(id) : 0), 0)
  const unsaved = panes.filter(({ id }) => getFile(id)?.isDirty)
  const files = unsaved.length === 1 ? unsaved[0]!.title : `${unsaved.length} files`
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
  close: () => void
}

const useQuestion = create<{ question?: Question }>(() => ({}))

/** Closes at once where nothing would be lost. */
export function askBeforeLoss(what: string, panes: readonly Tab[], close: () => void) {
  const losses = lossesOf(panes)
  if (losses) useQuestion.setState({ question: { what, losses, close } })
  else close()
}

export function CloseQuestion() {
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
