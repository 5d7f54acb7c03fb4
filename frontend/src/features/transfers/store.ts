// What the rest of the page asks of transfers.
import { callCommand, until } from '@/bridge'
import type { TransferJob } from '@/bridge/commands.gen'

import { useAccount } from '../account/store'
import { useSessionStore } from '../session/store'
import { act, everything, queue, type Work } from './actions'
import { currentSession, ledger, useRevision } from './ledger'
import { forgetSession, isSaveOfProgram, knownSessions, readList, watchSession } from './mirror'
import { requestsFor, type Entry } from './requests'
import { isFinished } from './types'

/** Never fails: what the back end refuses stands in the panel with its reason. */
export const upload = (sessionId: string, entries: readonly Entry[], remoteFolder: string) =>
  queue(requestsFor('upload', sessionId, entries, remoteFolder))

export const download = (sessionId: string, entries: readonly Entry[], localFolder: string) =>
  queue(requestsFor('download', sessionId, entries, localFolder))

function unfinished(sessionId: string | undefined): Work {
  const isMeant = (work: { sessionId: string }) => !sessionId || work.sessionId === sessionId
  const { jobs, requests } = everything()
  return {
    jobs: jobs.filter(job => isMeant(job) && !isFinished(job)),
    requests: requests.filter(request => isMeant(request) && !request.refusal),
  }
}

/** As in the panel, a folder counts as one. */
const countOf = (jobs: readonly Pick<TransferJob, 'jobId' | 'parentBatchId'>[]) =>
  new Set(jobs.map(job => job.parentBatchId ?? job.jobId)).size

/** The number of those that wait for the folder to which they are to go. */
const waitingCount = (sessionId?: string) =>
  [...ledger.waiting.values()].filter(waiting => !sessionId || waiting === sessionId).length

/** The number of unfinished transfers, of one session or of all. */
export function unfinishedCount(sessionId?: string): number {
  const { jobs, requests } = unfinished(sessionId)
  return countOf(jobs) + requests.length + waitingCount(sessionId)
}

/** The number of a session's transfers that go on through the one that continues it, some with "Retry". */
export function resumableCount(sessionId: string): number {
  const { jobs, requests } = everything()
  const isMeant = (work: { sessionId: string }) => currentSession(work.sessionId) === sessionId
  const isLeft = ({ status }: TransferJob) => status !== 'completed' && status !== 'cancelled'
  return countOf(jobs.filter(job => isMeant(job) && isLeft(job))) + requests.filter(isMeant).length
}

/** The number of unfinished transfers that only other windows show. */
export async function unfinishedElsewhere(): Promise<number> {
  const { getTabs, getWindowSessionTabs, currentWindowId } = useSessionStore.getState()
  const here = getWindowSessionTabs(currentWindowId).map(({ sftpSessionId }) => sftpSessionId)
  const sessionIds = new Set(
    getTabs().flatMap(({ sftpSessionId: id }) => (id && !here.includes(id) ? id : [])),
  )
  const lists = [...sessionIds].map(sessionId => callCommand('sftp_list_jobs', { sessionId }).catch(() => []))
  return countOf((await Promise.all(lists)).flat().filter(job => !isFinished(job) && !isSaveOfProgram(job)))
}

/** Some of what was asked for isn't in the back end's queue yet, and only this page knows of it. */
export const isQueueing = (sessionId?: string) =>
  unfinished(sessionId).requests.length + waitingCount(sessionId) > 0

/** Resolves once all is queued, or after `patience` ms: a folder on a slow server can take minutes to be read. */
export const allQueued = (patience: number) => until(useRevision, () => !isQueueing(), patience)

/** Cancels, since its session ends, what can be cancelled. */
const end = (work: Work) => act('cancel', work, false)

/** Must run before a session closes: a paused job that was left behind would count as an active transfer for ever. */
export const cancelUnfinished = (sessionId?: string) => end(unfinished(sessionId))

/** From now on "Retry" queues the jobs of the lost session on the new one. */
export function followSession(oldId: string, newId: string) {
  if (oldId === newId || ledger.successors.has(oldId)) return
  ledger.successors.set(oldId, newId)
  watchSession(newId)
  // Jobs that are paused or wait for a decision can't go on in the lost session.
  void readList(oldId).then(() => end({ jobs: unfinished(oldId).jobs, requests: [] }))
}

/** The session that each tab of this window had last. */
const sessionsOfTabs = new Map<string, string>()

function followTabs() {
  const { getWindowSessionTabs, getTab, currentWindowId } = useSessionStore.getState()
  const here = getWindowSessionTabs(currentWindowId)
  for (const { id, sftpSessionId } of here) {
    if (!sftpSessionId) continue
    followSession(sessionsOfTabs.get(id) ?? sftpSessionId, sftpSessionId)
    sessionsOfTabs.set(id, sftpSessionId)
    watchSession(sftpSessionId)
  }
  for (const [tabId, sessionId] of sessionsOfTabs) {
    if (here.some(({ id }) => id === tabId)) continue
    sessionsOfTabs.delete(tabId)
    // The transfers of a tab that is in another window now go on, and that window shows them.
    const letGo = getTab(tabId) ? forgetSession : leave
    for (const known of knownSessions()) if (currentSession(known) === sessionId) void letGo(known)
  }
}

/** Ends and forgets a session's transfers with its tab or its account: nothing can be retried without a session. */
async function leave(sessionId: string) {
  const cancelling = cancelUnfinished(sessionId)
  forgetSession(sessionId)
  await cancelling
  await callCommand('sftp_clear_finished_jobs', { sessionId }).catch(() => {})
}

/**
 * Shows the transfers of this window's tabs, also those from before the page was loaded. Gives a function to stop it.
 */
export function watchTransfers(): () => void {
  followTabs()
  return useSessionStore.subscribe(followTabs)
}

useAccount.subscribe(({ account }, before) => {
  if (account?.userId === before.account?.userId) return
  sessionsOfTabs.clear()
  for (const sessionId of knownSessions()) void leave(sessionId)
})
