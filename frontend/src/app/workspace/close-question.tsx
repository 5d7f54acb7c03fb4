import type { ReactNode } from 'react'
import { create } from 'zustand'

import { holdKeys } from '@/bridge'
import { ConfirmDialog } from '@/ui/confirm-dialog'

import { saveAll, savesUnderWayIn, unsavedIds } from '@/features/editor/store'
import { useSessionStore } from '@/features/session/store'
import type { Tab } from '@/features/session/types'

import { describePrograms, lossesOf } from './losses'

interface Question {
  title: ReactNode
  description: string
  /** The editors whose changes would be lost. */
  unsaved: readonly string[]
  /** Nobody has called for it, and somebody may be about to press where it appears. */
  isSudden?: boolean
}

/** After "saved" less may be lost, or nothing, so whoever has asked looks again. Nothing means to go on as before. */
type Answer = 'close' | 'saved' | undefined

/** In milliseconds. Nobody can have read a question sooner. */
const readingTime = 1000
let appearedAt = 0

interface Asked extends Question {
  answer: (answer: Answer) => void
}

const useQuestion = create<{ question?: Asked }>(() => ({}))

function show(question?: Asked) {
  const before = useQuestion.getState().question
  before?.answer(undefined)
  appearedAt = performance.now()
  useQuestion.setState({ question: question && { isSudden: before !== undefined, ...question } })
}

export const askToClose = (question: Question) => new Promise<Answer>(answer => show({ ...question, answer }))

/** Asks before it closes `what`, unless nothing would be lost. */
export function askBeforeLoss(what: string, panes: readonly Tab[], close: () => void) {
  const saves = savesUnderWayIn(panes.map(({ id }) => id))
  if (saves) void saves.then(() => (isStillOpen(panes) ? askNow(what, panes, close) : undefined))
  else void askNow(what, panes, close)
}

const isStillOpen = (panes: readonly Tab[]) =>
  panes.every(({ id }) => useSessionStore.getState().getTab(id) !== undefined)

async function askNow(what: string, panes: readonly Tab[], close: () => void) {
  const losses = [describePrograms(panes), await holdKeys(lossesOf(panes))]
  const description = losses.filter(Boolean).join(' ')
  if (!description) return close()
  const title = (
    <>
      Close <bdi>{what}</bdi>?
    </>
  )
  const answer = await askToClose({ title, description, unsaved: unsavedIds(panes.map(({ id }) => id)) })
  if (answer === 'close') close()
  if (answer === 'saved') askBeforeLoss(what, panes, close)
}

export function CloseQuestion() {
  const { question } = useQuestion()
  if (!question) return null
  const { title, description, unsaved, isSudden, answer } = question
  return (
    <ConfirmDialog
      title={title}
      description={description}
      action="Close anyway"
      takesPresses={() => !isSudden || performance.now() - appearedAt > readingTime}
      onConfirm={async () => answer('close')}
      onSave={
        unsaved.length > 0 ? async () => answer((await saveAll(unsaved)) ? 'saved' : undefined) : undefined
      }
      // After a save the next question may be here already.
      onClose={() => useQuestion.getState().question === question && show()}
    />
  )
}
