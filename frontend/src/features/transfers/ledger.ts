import { create } from 'zustand'

import type { Batch, Job, Policy, Request } from './types'

/**
 * The transfers of this window. A job reports a thousand times a second and a folder has thousands of jobs, so all
 * of it is changed in place, and React only hears a few times a second that something did.
 */
export const ledger = {
  /** In the order of the queue. */
  jobs: new Map<string, Job>(),
  batches: new Map<string, Batch>(),
  requests: new Map<string, Request>(),
  /** The sessions of what waits for the folder to which it is to go. */
  waiting: new Map<string, string>(),
  /** Jobs of a lost session that were queued anew; the back end goes on listing them until they are cleared. */
  replaced: new Set<string>(),
  /** What was chosen with "Do the same for the rest", by the group of jobs (`groupOf`). */
  answers: new Map<string, Policy>(),
  /** The groups whose questions about existing files wait until somebody turns to them. */
  putOff: new Set<string>(),
  /** The session that took a lost one's place, by the id of the lost one. */
  successors: new Map<string, string>(),
  drops: 0,
  clock: 0,
}

/** The session that does the work of this one by now, if this one was lost. */
export function currentSession(sessionId: string): string {
  const successor = ledger.successors.get(sessionId)
  return successor ? currentSession(successor) : sessionId
}

/** Counts up when the ledger has changed. */
export const useRevision = create(() => 0)

const drawingPause = 250
let timer: ReturnType<typeof setTimeout> | undefined
let isWaiting = false

/** The first change shows at once, those that follow it closely show together. */
export function announceChange() {
  if (timer) return void (isWaiting = true)
  timer = setTimeout(() => {
    timer = undefined
    if (isWaiting) announceChange()
  }, drawingPause)
  announceNow()
}

/** Shows changes at once, for what a person has just done. */
export function announceNow() {
  isWaiting = false
  queueMicrotask(() => useRevision.setState(revision => revision + 1))
}
