import { lazy, Suspense, useEffect } from 'react'

import { usePrompts } from '../prompts/store'
import { answerRequests } from './requests'
import { followState, readState, useAgents } from './store'
import { followTree } from './tree'

const Question = lazy(() => import('./question'))
const ShareDialog = lazy(() => import('./share-dialog'))

/** Serves AI agents while an account is open: answers the back end's requests for them, and shows their dialogs. */
export function Agents() {
  useEffect(serveAgents, [])
  const questionId = useAgents(({ state }) => state?.approvals[0]?.id)
  const sharing = useAgents(({ sharing }) => sharing)
  const mustWait = usePrompts(({ prompts }) => prompts.length > 0)
  return (
    <>
      <Suspense>{sharing && <ShareDialog key={sharing.id} target={sharing} />}</Suspense>
      <Suspense>{questionId && !mustWait && <Question key={questionId} id={questionId} />}</Suspense>
    </>
  )
}

function serveAgents() {
  const state = followState()
  const stopTree = followTree()
  const listeners = [...state.listeners, ...answerRequests()]
  // The first reading of the state lets agents connect, so it waits until this window can answer their requests.
  void Promise.allSettled(listeners).then(readState)
  return () => {
    state.stop()
    stopTree()
    for (const listener of listeners) void listener.then(release => release()).catch(() => {})
  }
}
