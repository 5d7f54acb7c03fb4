// Keeps the ledger equal to the back end's queue: reads the list of jobs now and then, and hears the events of a few.
import { callCommand, listenEvent, type Release } from '@/bridge'
import type { JobStatusPayload, TransferBatch, TransferJob } from '@/bridge/commands.gen'

import { parentOf } from '../sftp/paths'
import { noteFailure, readAgain } from '../sftp/store'
import { announceChange, currentSession, ledger } from './ledger'
import { destinationOf, groupOf, isFinished, isMoving, type Direction, type Job } from './types'

/** A list of more jobs than this is read less often, as that takes long. */
const shortList = 500
const slowPace = 2000
const quickPace = 200
/** The most single files, and waiting files of folders, whose events this page hears: each takes two subscriptions. */
const heardSingles = 100
const heardOfFolders = 8

interface Reader {
  reading?: Promise<void>
  next?: Promise<void>
  timer?: ReturnType<typeof setTimeout>
  /** The list is to be read as soon as its pause is over, since a job may have changed. */
  isWanted: boolean
  notBefore: number
}

const readers = new Map<string, Reader>()
const subscriptions = new Map<string, Promise<Release[]>>()
/** The ids of folder transfers whose destination is read again once none of their files is queued or running. */
const filling = new Set<string>()
let visible: readonly string[] = []

export const knownSessions = () => [...readers.keys()]

export function watchSession(sessionId: string) {
  if (readers.has(sessionId)) return
  readers.set(sessionId, { isWanted: false, notBefore: 0 })
  void readList(sessionId)
}

export function forgetSession(sessionId: string) {
  clearTimeout(readers.get(sessionId)?.timer)
  readers.delete(sessionId)
  for (const records of [ledger.jobs, ledger.batches, ledger.requests])
    for (const [id, record] of records) if (record.sessionId === sessionId) records.delete(id)
  listenToWanted()
  announceChange()
}

/** The jobs whose rows show. */
export function setVisibleJobs(jobIds: readonly string[]) {
  visible = jobIds
  listenToWanted()
}

/** Ends when the ledger holds a list that was asked for after this call. */
export function readList(sessionId: string): Promise<void> {
  const reader = readers.get(sessionId)
  if (!reader) return Promise.resolve()
  if (!reader.reading) return (reader.reading = readAndPlan(sessionId, reader))
  return (reader.next ??= reader.reading.then(() => {
    reader.next = undefined
    return readList(sessionId)
  }))
}

/** Reads the list as soon as the pause after its last reading is over. That is longer for a long list. */
function readSoon(sessionId: string) {
  const reader = readers.get(sessionId)
  if (!reader || reader.isWanted) return
  reader.isWanted = true
  if (!reader.reading) plan(sessionId, reader)
}

function plan(sessionId: string, reader: Reader) {
  const rest = reader.notBefore - performance.now()
  clearTimeout(reader.timer)
  reader.timer = setTimeout(() => void readList(sessionId), reader.isWanted ? rest : Math.max(rest, slowPace))
}

async function readAndPlan(sessionId: string, reader: Reader) {
  const start = performance.now()
  clearTimeout(reader.timer)
  reader.isWanted = false
  await read(sessionId).catch(failure => console.error('[Transfers] Could not read the list:', failure))
  const now = performance.now()
  const jobs = [...ledger.jobs.values().filter(job => job.sessionId === sessionId)]
  reader.notBefore = now + Math.max(jobs.length > shortList ? slowPace : quickPace, 9 * (now - start))
  reader.reading = undefined
  if (reader.isWanted || jobs.some(isMoving)) plan(sessionId, reader)
}

async function read(sessionId: string) {
  const asked = ++ledger.clock
  // The jobs are read first, so that the list of folders has the folder of each.
  const jobs = await callCommand('sftp_list_jobs', { sessionId })
  const batches = await callCommand('sftp_list_transfer_batches', { sessionId })
  if (!readers.has(sessionId)) return
  takeList(sessionId, jobs, batches, asked)
  listenToWanted()
  readFilledFolders()
  announceChange()
}

/**
 * Whether the job uploads a file that another program has saved. The panel leaves such a job out, since the list of
 * files that are open in other programs shows how the upload goes.
 */
export const isSaveOfProgram = ({ jobId, localPath }: TransferJob) =>
  localPath.includes('/velith-edit/') && !ledger.jobs.has(jobId)

function takeList(sessionId: string, jobs: TransferJob[], batches: TransferBatch[], asked: number) {
  const listed = new Set([...jobs.map(job => job.jobId), ...batches.map(batch => batch.batchId)])
  for (const [id, job] of ledger.jobs)
    if (job.sessionId === sessionId && !listed.has(id) && job.statusHeard < asked) ledger.jobs.delete(id)
  for (const [id, batch] of ledger.batches)
    if (batch.sessionId === sessionId && !listed.has(id)) ledger.batches.delete(id)
  for (const batch of batches)
    ledger.batches.set(batch.batchId, { drop: ledger.drops, ...ledger.batches.get(batch.batchId), ...batch })

  for (const listedJob of jobs) {
    if (ledger.replaced.has(listedJob.jobId) || isSaveOfProgram(listedJob)) continue
    const { status, errorMessage, transferredBytes, keptBytes, ...rest } = listedJob
    const job = ledger.jobs.get(listedJob.jobId) ?? enter({ ...listedJob, status: 'queued' }, ledger.drops, 0)
    Object.assign(job, rest)
    if (job.bytesHeard < asked) Object.assign(job, { transferredBytes, keptBytes })
    if (job.statusHeard < asked) setStatus(job, { status, errorMessage })
  }
}

function enter(listed: TransferJob, drop: number, statusHeard: number): Job {
  const job = { ...listed, drop, statusHeard, bytesHeard: 0 }
  ledger.jobs.set(job.jobId, job)
  if (job.parentBatchId) filling.add(job.parentBatchId)
  return job
}

/** Adds a job that was queued just now. The list may have brought it already. */
export function addJob(queued: TransferJob, drop: number): Job {
  const job = ledger.jobs.get(queued.jobId) ?? enter(queued, drop, ++ledger.clock)
  job.drop = drop
  readSoon(job.sessionId)
  announceChange()
  return job
}

function setStatus(job: Job, { status, errorMessage }: JobStatusPayload) {
  const hasChanged = status !== job.status || errorMessage !== job.errorMessage
  job.status = status
  job.errorMessage = errorMessage
  if (status === 'conflict') answerIfKnown(job)
  if (!hasChanged) return
  if (errorMessage) noteFailure(job.sessionId, errorMessage)
  if (job.parentBatchId) filling.add(job.parentBatchId)
  else if (!isMoving(job) && status !== 'conflict') folderChanged(job, parentOf(destinationOf(job)))
}

/** Answers the job's question if somebody has answered before it came, for the job or for all of its group. */
export function answerIfKnown(job: Job) {
  const policy = job.answer ?? ledger.answers.get(groupOf(job))
  if (!policy || job.status !== 'conflict') return
  job.status = 'queued'
  job.statusHeard = Infinity // until the answer is given, lists still show the question
  // One after the other: every call that is under way takes a thread, and a folder can ask thousands of times.
  answering = answering
    .then(() => callCommand('sftp_resolve_conflict', { jobId: job.jobId, policy }))
    .catch(failure => console.error('[Transfers] Could not answer a question:', failure))
    .then(() => {
      job.statusHeard = ++ledger.clock
      readSoon(job.sessionId)
    })
}

let answering = Promise.resolve()

export function folderChanged(
  { sessionId, direction }: { sessionId: string; direction: Direction },
  folder: string,
) {
  readAgain(
    direction === 'upload' ? { sessionId: currentSession(sessionId), folder } : { local: true, folder },
  )
}

/** A folder is read again when its last file has come, not after each. */
function readFilledFolders() {
  const busy = new Set(ledger.jobs.values().filter(isMoving).map(groupOf))
  for (const batchId of filling) {
    if (busy.has(batchId)) continue
    filling.delete(batchId)
    const batch = ledger.batches.get(batchId)
    if (!batch) continue
    folderChanged(batch, parentOf(batch.direction === 'upload' ? batch.remoteRootPath : batch.localRootPath))
  }
}

function wantedJobs(): Set<Job> {
  const unfinished = [...ledger.jobs.values().filter(job => !isFinished(job))]
  const waiting = unfinished.filter(job => job.status === 'queued')
  return new Set([
    ...unfinished.filter(job => job.status === 'running'),
    ...unfinished.filter(job => !job.parentBatchId).slice(0, heardSingles),
    ...waiting.filter(job => job.parentBatchId).slice(0, heardOfFolders),
    ...visible.flatMap(id => ledger.jobs.get(id) ?? []).filter(job => !isFinished(job)),
  ])
}

function listenToWanted() {
  const wanted = wantedJobs()
  for (const [id, releases] of subscriptions) {
    if (wanted.has(ledger.jobs.get(id)!)) continue
    subscriptions.delete(id)
    releases.then(all => Promise.all(all.map(release => release()))).catch(() => {})
  }
  for (const job of wanted) {
    if (subscriptions.has(job.jobId)) continue
    const releases = listenTo(job)
    subscriptions.set(job.jobId, releases)
    releases
      // The list tells what the job did before this page listened.
      .then(() => isMoving(job) && readSoon(job.sessionId))
      .catch(failure => console.error('[Transfers] Could not listen to a job:', failure))
  }
}

const listenTo = (job: Job) =>
  Promise.all([
    listenEvent(`sftp-job-progress-${job.jobId}`, ({ payload }) => {
      job.bytesHeard = ++ledger.clock
      job.transferredBytes = payload.transferredBytes
      job.checkedBytes = payload.checkedBytes
      job.keptBytes = payload.keptBytes
      announceChange()
    }),
    listenEvent(`sftp-job-status-${job.jobId}`, ({ payload }) => {
      readSoon(job.sessionId)
      // The job was skipped, or has moved its bytes before this page listened. Only the list tells which.
      if (payload.status === 'completed' && job.transferredBytes < (job.totalBytes ?? 1)) return
      job.statusHeard = ++ledger.clock
      setStatus(job, payload)
      announceChange()
    }),
  ])
