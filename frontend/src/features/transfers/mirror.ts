// Keeps the ledger equal to the back end's queue, whose list of jobs is read again and again while some of them move.
import { callCommand } from '@/bridge'
import type { TransferBatch, TransferJob } from '@/bridge/commands.gen'

import { parentOf } from '../sftp/paths'
import { noteFailure, readAgain } from '../sftp/store'
import { announceChange, currentSession, ledger } from './ledger'
import { destinationOf, groupOf, isMoving, type Direction, type Job } from './types'

/** A list of more jobs than this is read less often, as that takes long. */
const shortList = 500
const slowPace = 2000
const quickPace = 200

interface Reader {
  reading?: Promise<void>
  next?: Promise<void>
  /** Set while the list rests until its next reading. */
  timer?: ReturnType<typeof setTimeout> | undefined
}

const readers = new Map<string, Reader>()

export const knownSessions = () => [...readers.keys()]

export function watchSession(sessionId: string) {
  if (readers.has(sessionId)) return
  readers.set(sessionId, {})
  void readList(sessionId)
}

export function forgetSession(sessionId: string) {
  clearTimeout(readers.get(sessionId)?.timer)
  readers.delete(sessionId)
  for (const records of [ledger.jobs, ledger.batches, ledger.requests])
    for (const [id, record] of records) if (record.sessionId === sessionId) records.delete(id)
  announceChange()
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

/** Has the list read again, if it doesn't come anyway. */
function readSoon(sessionId: string) {
  const reader = readers.get(sessionId)
  if (!reader?.reading && !reader?.timer) void readList(sessionId)
}

async function readAndPlan(sessionId: string, reader: Reader) {
  const start = performance.now()
  clearTimeout(reader.timer)
  reader.timer = undefined
  await read(sessionId).catch(failure => console.error('[Transfers] Could not read the list:', failure))
  reader.reading = undefined
  const jobs = [...ledger.jobs.values().filter(job => job.sessionId === sessionId)]
  if (!jobs.some(isMoving)) return
  // The first reading after a page was loaded takes long, however short the list is.
  const tenfold = 9 * (performance.now() - start)
  const pause =
    jobs.length > shortList ? Math.max(slowPace, tenfold) : Math.min(slowPace, Math.max(quickPace, tenfold))
  reader.timer = setTimeout(() => void readList(sessionId), pause)
}

async function read(sessionId: string) {
  const asked = ++ledger.clock
  // The jobs are read first, so that the list of folders has the folder of each.
  const jobs = await callCommand('sftp_list_jobs', { sessionId })
  const batches = await callCommand('sftp_list_transfer_batches', { sessionId })
  if (!readers.has(sessionId)) return
  takeList(sessionId, jobs, batches, asked)
  announceChange()
}

/**
 * Whether the job uploads a file that another program has saved. The panel leaves such a job out, since the list of
 * files that are open in other programs shows how the upload goes. Rescued copies are uploaded by hand, as a folder too.
 */
export const isSaveOfProgram = ({ jobId, localPath, parentBatchId }: TransferJob) =>
  !parentBatchId && localPath.includes('/velith-edit/') && !ledger.jobs.has(jobId)

/** The list leaves out what a job doesn't have any more. */
const leftOut = { errorMessage: undefined, keptBytes: undefined, checkedBytes: undefined }

function takeList(sessionId: string, jobs: TransferJob[], batches: TransferBatch[], asked: number) {
  const listed = new Set([...jobs.map(job => job.jobId), ...batches.map(batch => batch.batchId)])
  for (const [id, job] of ledger.jobs)
    if (job.sessionId === sessionId && !listed.has(id) && job.changedHere < asked) ledger.jobs.delete(id)
  for (const [id, batch] of ledger.batches)
    if (batch.sessionId === sessionId && !listed.has(id)) ledger.batches.delete(id)
  for (const batch of batches)
    ledger.batches.set(batch.batchId, { drop: ledger.drops, ...ledger.batches.get(batch.batchId), ...batch })

  const changed = new Set<string>()
  for (const listedJob of jobs) {
    if (ledger.replaced.has(listedJob.jobId) || isSaveOfProgram(listedJob)) continue
    const job = ledger.jobs.get(listedJob.jobId) ?? enter({ ...listedJob, status: 'queued' }, ledger.drops, 0)
    if (job.changedHere >= asked) continue
    const { status, errorMessage } = job
    Object.assign(job, leftOut, listedJob)
    answerIfKnown(job)
    if (status === job.status && errorMessage === job.errorMessage) continue
    if (job.errorMessage) noteFailure(job.sessionId, job.errorMessage)
    if (job.parentBatchId) changed.add(job.parentBatchId)
    else if (!isMoving(job) && job.status !== 'conflict') folderChanged(job, parentOf(destinationOf(job)))
  }
  readFilledFolders(changed)
}

function enter(listed: TransferJob, drop: number, changedHere: number): Job {
  const job = { ...listed, drop, changedHere }
  ledger.jobs.set(job.jobId, job)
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

/**
 * Answers the job's question if somebody has answered before it came, for the job or for all of its group. But a job that
 * may overwrite its file and asks all the same does so because somebody has changed that meanwhile.
 */
export function answerIfKnown(job: Job) {
  const policy = job.answer ?? ledger.answers.get(groupOf(job))
  if (!policy || job.status !== 'conflict') return
  if (policy === 'overwrite' && job.conflictPolicy === 'overwrite') return
  job.status = 'queued'
  job.changedHere = Infinity // until the answer is given, lists still show the question
  // One after the other: every call that is under way takes a thread, and a folder can ask thousands of times.
  answering = answering
    .then(() => callCommand('sftp_resolve_conflict', { jobId: job.jobId, policy }))
    .catch(failure => console.error('[Transfers] Could not answer a question:', failure))
    .then(() => {
      job.changedHere = ++ledger.clock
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
function readFilledFolders(changed: ReadonlySet<string>) {
  const busy = new Set(ledger.jobs.values().filter(isMoving).map(groupOf))
  for (const id of changed.difference(busy)) {
    const batch = ledger.batches.get(id)
    if (batch)
      folderChanged(
        batch,
        parentOf(batch.direction === 'upload' ? batch.remoteRootPath : batch.localRootPath),
      )
  }
}
