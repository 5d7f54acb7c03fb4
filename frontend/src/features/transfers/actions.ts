// What a person does with transfers: with one file, with a folder, or with all.
import { callCommand, errorText } from '@/bridge'
import { meansNoSuchJob } from '@/bridge/failure-texts'
import { reportFailure } from '@/ui/notices'

import { bringBack, getSession, isReturning } from '../sftp/store'
import { announceNow, currentSession, ledger } from './ledger'
import { answerIfKnown, knownSessions, readList } from './mirror'
import { queueAgain, send } from './requests'
import { groupOf, isFinished, isMoving, type Job, type Policy, type Request } from './types'

export interface Work {
  jobs: readonly Job[]
  requests: readonly Request[]
}

export type Action = 'pause' | 'resume' | 'cancel' | 'retry'

/** Resuming a job that waits for a decision would overwrite the existing file, so only paused jobs are resumed. */
const applies: Record<Action, (job: Job) => boolean> = {
  pause: isMoving,
  resume: ({ status }) => status === 'paused',
  cancel: job => !isFinished(job),
  retry: ({ status }) => status === 'failed' || status === 'cancelled',
}

const atOnce = 32

export const everything = (): Work => ({
  jobs: [...ledger.jobs.values()],
  requests: [...ledger.requests.values()],
})

/** The actions that would do something. */
export function offers({ jobs, requests }: Work): Record<Action, boolean> {
  const pending = requests.filter(({ refusal, wish }) => !refusal && wish !== 'cancel')
  return {
    pause: jobs.some(applies.pause) || pending.some(({ wish }) => !wish),
    resume: jobs.some(applies.resume) || pending.some(({ wish }) => wish),
    cancel: jobs.some(applies.cancel) || pending.length > 0,
    retry: jobs.some(applies.retry) || requests.some(({ refusal }) => refusal),
  }
}

/** Tells a refusal only if somebody has asked for the action. */
export async function act(action: Action, work: Work, isAskedFor = true) {
  const { jobs, requests } = action === 'retry' ? await withSessions(work) : work
  for (const request of requests) {
    if (request.refusal || action === 'retry' || request.wish === 'cancel') continue
    request.wish = action === 'resume' ? undefined : action
  }
  if (action === 'retry') void queue(requests.filter(({ refusal }) => refusal))
  announceNow()
  await actOnJobs(action, jobs, isAskedFor)
}

/** Reconnects sessions that are lost, and gives the part of the work whose sessions are open then. */
async function withSessions({ jobs, requests }: Work): Promise<Work> {
  const isOpen = ({ sessionId }: Job | Request) => !getSession(currentSession(sessionId))?.isLost
  const lost = [...jobs, ...requests].filter(work => !isOpen(work))
  const comingBack = [...new Set(lost.map(({ sessionId }) => currentSession(sessionId)))].map(bringBack)
  announceNow()
  await Promise.all(comingBack).catch(reportFailure('Could not reconnect'))
  return { jobs: jobs.filter(isOpen), requests: requests.filter(isOpen) }
}

export const isReconnecting = ({ jobs, requests }: Work) =>
  isReturning(currentSession((jobs[0] ?? requests[0])?.sessionId ?? ''))

export const queue = (requests: Request[]) => send(requests, actOnJobs)

/**
 * What was chosen for the rest of a group holds until that has ended. By the next try somebody can have saved newer
 * files, and a job can have emptied one that it would skip. "Keep both" harms none.
 */
function forgetAnswersFor(jobs: readonly Job[]) {
  const unfinished = new Set(ledger.jobs.values().filter(applies.cancel).map(groupOf))
  for (const group of new Set(jobs.map(groupOf)))
    if (!unfinished.has(group) && ledger.answers.get(group) !== 'rename') ledger.answers.delete(group)
}

async function actOnJobs(action: Action, all: readonly Job[], isAskedFor = true) {
  const jobs = all.filter(applies[action])
  if (action === 'retry') forgetAnswersFor(jobs)
  // The last job stops first: otherwise each job that stops would make room for the next one to start.
  const stops = action === 'pause' || action === 'cancel'
  if (stops) jobs.reverse()
  const failures: unknown[] = []
  for (let at = 0; at < jobs.length; at += atOnce) {
    const calls = jobs.slice(at, at + atOnce).map(job => actOnJob(action, job))
    await Promise.all(calls.map(call => call.catch(failure => failures.push(failure))))
  }
  const failure = failures.find(failure => !meansNoSuchJob(errorText(failure)))
  if (failure && isAskedFor) reportFailure(`Could not ${action} the transfer`)(failure)
  const sessionIds = new Set(jobs.flatMap(({ sessionId }) => [sessionId, currentSession(sessionId)]))
  await Promise.all([...sessionIds].map(readList))
}

async function actOnJob(action: Action, job: Job) {
  if (action === 'retry' && ledger.successors.has(job.sessionId)) return queueAgain(job)
  await callCommand(`sftp_${action}_job`, { jobId: job.jobId })
}

/** Clears all that has finished, also what has failed or was cancelled. */
export async function clearFinished() {
  for (const [id, { refusal }] of ledger.requests) if (refusal) ledger.requests.delete(id)
  // The newest session first: the back end lists a lost session's folder as long as newer sessions have jobs of that
  // folder.
  for (const sessionId of knownSessions().reverse()) {
    await callCommand('sftp_clear_finished_jobs', { sessionId }).catch(
      reportFailure('Could not clear the transfers'),
    )
    await readList(sessionId)
  }
  announceNow()
}

/** Whether the job asks about an existing file, and nobody has put the question off. */
export const isAsking = (job: Job) =>
  job.status === 'conflict' && !job.isPutOff && !ledger.putOff.has(groupOf(job)) && ledger.jobs.has(job.jobId)

export const nextQuestion = () => ledger.jobs.values().find(isAsking)

export async function answer(job: Job, policy: Policy, forTheRest: boolean) {
  await callCommand('sftp_resolve_conflict', { jobId: job.jobId, policy })
  if (job.status === 'conflict') Object.assign(job, { status: 'queued', changedHere: ++ledger.clock })
  if (forTheRest) {
    ledger.answers.set(groupOf(job), policy)
    for (const other of ledger.jobs.values()) answerIfKnown(other)
  }
  announceNow()
  void readList(job.sessionId)
}

/** Puts off all questions, also those still to come in the same folders: else closing one would only bring the next. */
export function putOffQuestions() {
  for (const job of ledger.jobs.values()) {
    job.isExpected = false
    if (job.status === 'conflict') ledger.putOff.add(groupOf(job))
  }
  announceNow()
}

/** Brings back the questions of these jobs, and no others of their folder. */
export function turnTo(jobs: readonly Job[]) {
  const chosen = new Set(jobs)
  const groups = new Set(jobs.map(groupOf))
  for (const job of ledger.jobs.values())
    if (groups.has(groupOf(job))) job.isPutOff = job.status === 'conflict' && !chosen.has(job)
  for (const job of jobs) job.isExpected = job.status === 'conflict'
  for (const group of groups) ledger.putOff.delete(group)
  announceNow()
}
