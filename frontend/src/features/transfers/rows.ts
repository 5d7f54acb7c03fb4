// Turns the transfers of the ledger into the rows of the panel.
import { reasonOf } from '@/bridge'
import type { LeftOut } from '@/bridge/commands.gen'
import { listed } from '@/ui/words'

import { countOf, formatCount, formatSize } from '../sftp/format'
import { nameOf } from '../sftp/paths'
import type { Work } from './actions'
import {
  destinationOf,
  isMoving,
  type Batch,
  type Direction,
  type Job,
  type Request,
  type Status,
} from './types'

export interface Tally extends Record<Status, number> {
  files: number
  /** How many of the completed jobs have left an existing file as it was. */
  skipped: number
  /** The bytes of all files, those that are done, and those that running and waiting jobs still have to move. */
  total: number
  done: number
  left: number
  /** The bytes that were really transferred. `done` also counts skipped files and what an earlier try has left. */
  moved: number
  /** The number of the oldest drop of files that has a running job, or 0 when no job runs. */
  runningDrop: number
}

export interface Row extends Work {
  key: string
  kind: 'file' | 'folder' | 'request'
  name: string
  direction: Direction
  destination: string
  drop: number
  /** A file of an open folder. */
  isInner?: boolean
  tally: Tally
  /** What the folder's transfer has left out. */
  leftOut?: LeftOut | undefined
}

/** "1 symbolic link: current", "3 symbolic links and 1 special file: a, b, c and 1 more". */
function textOf({ links, others, names }: LeftOut) {
  const counts = [links > 0 && countOf(links, 'symbolic link'), others > 0 && countOf(others, 'special file')]
  return `${counts.filter(Boolean).join(' and ')}: ${someOf(names.slice(0, 3), links + others)}`
}

/** "a, b and 4 more". */
const someOf = (names: readonly string[], count: number) =>
  listed(count > names.length ? [...names, `${formatCount(count - names.length)} more`] : names)

const isSkipped = (job: Job) => job.status === 'completed' && job.transferredBytes === 0 && !!job.totalBytes

export function tallyOf(jobs: Iterable<Job>): Tally {
  const statuses = { queued: 0, running: 0, paused: 0, conflict: 0, failed: 0, completed: 0, cancelled: 0 }
  const tally = { ...statuses, files: 0, skipped: 0, total: 0, done: 0, left: 0, moved: 0, runningDrop: 0 }
  for (const job of jobs) {
    // A job that isn't running may have to start from its first byte, whatever it had moved.
    const moved = job.status === 'running' || job.status === 'completed' ? job.transferredBytes : 0
    const size = Math.max(job.totalBytes ?? 0, moved)
    tally[job.status]++
    tally.files++
    tally.total += size
    tally.moved += Math.max(0, moved - (job.keptBytes ?? 0))
    tally.done += job.status === 'completed' ? size : moved
    if (isMoving(job)) tally.left += size - moved
    if (isSkipped(job)) tally.skipped++
    if (job.status === 'running') tally.runningDrop = Math.min(tally.runningDrop || job.drop, job.drop)
  }
  return tally
}

function fileRow(job: Job, name = nameOf(destinationOf(job))): Row {
  const { jobId: key, direction, drop } = job
  const work = { jobs: [job], requests: [], tally: tallyOf([job]) }
  return { key, kind: 'file', name, direction, destination: destinationOf(job), drop, ...work }
}

function folderRow(batch: Batch, jobs: Job[]): Row {
  const { batchId: key, displayName: name, direction, drop, leftOut } = batch
  const destination = direction === 'upload' ? batch.remoteRootPath : batch.localRootPath
  const work = { jobs, requests: [], tally: tallyOf(jobs) }
  return { key, kind: 'folder', name, direction, destination, drop, leftOut, ...work }
}

function requestRow(request: Request): Row {
  const { id: key, name, direction, drop } = request
  const work = { jobs: [], requests: [request], tally: tallyOf([]) }
  return { key, kind: 'request', name, direction, destination: destinationOf(request), drop, ...work }
}

/** One for each file or folder that was dropped: the newest drop first, and within it in the order of the queue. */
export function rowsOf(
  jobs: Iterable<Job>,
  batches: ReadonlyMap<string, Batch>,
  requests: Iterable<Request>,
) {
  const filesOf = new Map(batches.keys().map(id => [id, [] as Job[]]))
  const singles: Row[] = []
  for (const job of jobs) {
    const files = filesOf.get(job.parentBatchId ?? '')
    if (files) files.push(job)
    else singles.push(fileRow(job))
  }
  const folders = [...batches.values()]
    .map(batch => ({ batch, files: filesOf.get(batch.batchId)! }))
    .filter(({ batch, files }) => files.length > 0 || batch.totalFiles === 0)
    .map(({ batch, files }) => folderRow(batch, files))
  const asked = [...requests].filter(({ wish }) => wish !== 'cancel').map(requestRow)
  return [...folders, ...singles, ...asked].sort((a, b) => b.drop - a.drop)
}

const urgency: Status[] = ['failed', 'conflict', 'running', 'paused', 'queued', 'cancelled', 'completed']

/** The files of a folder: first those that need somebody, last those that are done. */
export const filesByUrgency = (folder: Row) =>
  urgency.flatMap(status => folder.jobs.filter(job => job.status === status))

const nameWithin = (folder: Row, job: Job) =>
  destinationOf(job).slice(folder.destination.length).replace(/^\/+/, '')

export const innerRow = (folder: Row, job: Job): Row => ({
  ...fileRow(job, nameWithin(folder, job)),
  isInner: true,
})

export function failedNames(folder: Row) {
  const failed = folder.jobs.filter(({ status }) => status === 'failed')
  const names = failed.slice(0, failed.length > 3 ? 2 : 3).map(job => nameWithin(folder, job))
  return someOf(names, failed.length)
}

/** All bytes of an upload are sent, and it is being read back. */
const isChecking = (job: Job) =>
  job.status === 'running' &&
  job.direction === 'upload' &&
  job.transferredBytes > 0 &&
  job.transferredBytes >= (job.totalBytes ?? Infinity)

const words = {
  queued: 'Waiting',
  paused: 'Paused',
  conflict: 'Exists already',
  completed: 'Done',
  cancelled: 'Cancelled',
}

/** What a row says below its name. */
export function statusText(row: Row): string {
  const [request] = row.requests
  if (request?.wish === 'pause') return words.paused
  if (request?.refusal) return reasonOf(request.refusal)
  if (request?.found) return `Reading the folder, ${countOf(request.found, 'file')}`
  if (request) return request.isDir ? 'Reading the folder…' : 'Waiting'
  if (row.kind === 'folder') return folderText(row)
  const job = row.jobs[0]!
  if (job.status === 'failed') return reasonOf(job.errorMessage ?? 'Failed')
  if (job.status !== 'running') return isSkipped(job) ? 'Skipped' : words[job.status]
  if (isChecking(job)) {
    const part = (job.checkedBytes ?? 0) / job.totalBytes!
    return part > 0 ? `Checking the copy, ${Math.min(99, Math.floor(part * 100))}%` : 'Checking the copy'
  }
  const moved = formatSize(job.transferredBytes)
  return job.totalBytes ? `${moved} of ${formatSize(row.tally.total)}` : moved
}

const joined = (...parts: (string | false | undefined)[]) => parts.filter(Boolean).join(', ')

function folderText({ tally, jobs, leftOut }: Row): string {
  const { files, completed, skipped } = tally
  const without = leftOut && `without ${textOf(leftOut)}`
  if (completed === files) {
    if (skipped > 0 && skipped === files) return 'Skipped'
    return joined('Done', skipped > 0 && `${formatCount(skipped)} skipped`, without)
  }
  const count = `${formatCount(completed)} of ${formatCount(files)}`
  if (tally.running + tally.queued === 0) {
    if (tally.paused > 0) return `Paused, ${count}`
    return tally.cancelled > 0 ? `Cancelled, ${count}` : joined(count, without)
  }
  if (tally.done === 0 && completed === 0 && tally.running === 0) return `Waiting, ${count}`
  return tally.left === 0 && tally.queued === 0 && jobs.some(isChecking) ? 'Checking the copy' : count
}

/** "8 s left", "12 min left", "1 h 5 min left". */
export function timeLeft(seconds: number): string {
  if (seconds < 59.5) return `${Math.max(1, Math.round(seconds))} s left`
  const minutes = Math.round(seconds / 60)
  return minutes < 60 ? `${minutes} min left` : `${Math.floor(minutes / 60)} h ${minutes % 60} min left`
}
