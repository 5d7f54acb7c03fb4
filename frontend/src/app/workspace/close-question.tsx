import type { ReactNode } from 'react'
import { create } from 'zustand'

import { ConfirmDialog } from '@/ui/confirm-dialog'

import { savesUnderWayIn } from '@/features/editor/store'
import { useSessionStore } from '@/features/session/store'
import type { Tab } from '@/features/session/types'

import { describePrograms, lossesOf } from './losses'

interface Question {
  title: ReactNode
  description: string
  close: () => void | Promise<void>
  /** Runs when the dialog goes, also after `close`. */
  onGone?: () => void
  /** Nobody has called for it, and somebody may be about to press where it appears. */
  isSudden?: boolean
}

/** In milliseconds. Nobody can have read a question sooner. */
const readingTime = 1000
let appearedAt = 0

const useQuestion = create<{ question?: Question }>(() => ({}))

function show(question?: Question) {
  const before = useQuestion.getState().question
  before?.onGone?.()
  appearedAt = performance.now()
  useQuestion.setState({ question: question && { isSudden: before !== undefined, ...question } })
}

/** Asks before it closes `what`, unless nothing would be lost. */
export function askBeforeLoss(what: string, panes: readonly Tab[], close: () => void) {
  const saves = savesUnderWayIn(panes.map(({ id }) => id))
  if (saves) void saves.then(() => isStillOpen(panes) && askNow(what, panes, close))
  else askNow(what, panes, close)
}

const isStillOpen = (panes: readonly Tab[]) =>
  panes.every(({ id }) => useSessionStore.getState().getTab(id) !== undefined)

function askNow(what: string, panes: readonly Tab[], close: () => void) {
  const description = [describePrograms(panes), lossesOf(panes)].filter(Boolean).join(' ')
  const title = (
    <>
      Close <bdi>{what}</bdi>?
    </>
  )
  if (description) show({ title, description, close })
  else close()
}

/** True when the answer is to close. */
export const mayClose = (question: Pick<Question, 'title' | 'description' | 'isSudden'>) =>
  new Promise<boolean>(answer =>
    show({ ...question, close: () => answer(true), onGone: () => answer(false) }),
  )

export function CloseQuestion() {
  const { question } = useQuestion()
  if (!question) return null
  return (
    <ConfirmDialog
      title={question.title}
      description={question.description}
      action="Close anyway"
      takesPresses={() => !question.isSudden || performance.now() - appearedAt > readingTime}
      onConfirm={async () => question.close()}
      onClose={() => show()}
    />
  )
}
