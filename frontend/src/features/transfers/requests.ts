// Hands files and folders to the back end's queue.
import { callCommand, errorText, listenEvent } from '@/bridge'
import { isFolderAfterAll } from '@/bridge/failure-texts'

import { joinPath, parentOf } from '../sftp/paths'
import { noteFailure } from '../sftp/store'
import { announceChange, announceNow, currentSession, ledger } from './ledger'
import { addJob, folderChanged, knownSessions, readList, watchSession } from './mirror'
import { destinationOf, type Direction, type Job, type Policy, type Request } from './types'

export interface Entry {
  name: string
  path: string
  isDir: boolean
}

/** Pauses or cancels the jobs of a request, if somebody has asked for that before there were jobs. */
export type Fulfil = (wish: 'pause' | 'cancel', jobs: Job[]) => Promise<void>

/** The name comes from the server, and must not lead out of the folder that was chosen. */
const isUnsafe = ({ direction, name }: Request) =>
  direction === 'download' && (name.includes('/') || ['', '.', '..'].includes(name))

/** Each entry lands in the folder under its own name. */
export function requestsFor(
  direction: Direction,
  sessionId: string,
  entries: readonly Entry[],
  folder: string,
) {
  const drop = ++ledger.drops
  return entries.map(({ name, path, isDir }): Request => {
    const target = joinPath(folder, name)
    const [localPath, remotePath] = direction === 'upload' ? [path, target] : [target, path]
    return { id: crypto.randomUUID(), drop, sessionId, direction, name, isDir, localPath, remotePath }
  })
}

/** Queues the requests, whose rows show at once. Files don't wait for the walk through a folder. */
export async function send(requests: Request[], fulfil: Fulfil) {
  for (const request of requests) {
    Object.assign(request, {
      sessionId: currentSession(request.sessionId),
      refusal: undefined,
      found: undefined,
    })
    watchSession(request.sessionId)
    ledger.requests.set(request.id, request)
  }
  announceNow()
  const inTurn = async (requests: Request[]) => {
    for (const request of requests) if (ledger.requests.has(request.id)) await sendOne(request, fulfil)
  }
  await Promise.all([
    inTurn(requests.filter(({ isDir }) => isDir)),
    inTurn(requests.filter(({ isDir }) => !isDir)),
  ])
  // The list was read after each folder, so only files need another reading.
  const files = requests.filter(({ isDir }) => !isDir)
  await Promise.all([...new Set(files.map(({ sessionId }) => sessionId))].map(readList))
}

async function sendOne(request: Request, fulfil: Fulfil): Promise<void> {
  try {
    if (isUnsafe(request)) throw new Error(`"${request.name}" can't be the name of a file.`)
    const jobs = request.wish === 'cancel' ? [] : await (request.isDir ? queueFolder : queueFile)(request)
    ledger.requests.delete(request.id)
    if (request.wish) await fulfil(request.wish, jobs)
  } catch (failure) {
    const refusal = errorText(failure)
    if (!request.isDir && isFolderAfterAll(refusal))
      return sendOne(Object.assign(request, { isDir: true }), fulfil)
    if (request.wish === 'cancel') ledger.requests.delete(request.id)
    Object.assign(request, { refusal, wish: undefined })
    noteFailure(request.sessionId, refusal)
  }
  announceChange()
}

async function queueFolder(request: Request): Promise<Job[]> {
  const { sessionId, direction, localPath, remotePath, drop } = request
  const counting = listenEvent('sftp-folder-read', ({ payload }) => {
    if (payload.localPath !== localPath || payload.remotePath !== remotePath) return
    request.found = payload.files
    announceChange()
  })
  const { batchId } = await callCommand(`sftp_enqueue_directory_${direction}`, {
    sessionId,
    localPath,
    remotePath,
    ...(direction === 'upload' && { leavesOut: true }),
  }).finally(() => {
    void counting.then(release => release()).catch(() => {})
    folderChanged(request, parentOf(destinationOf(request)))
  })
  await readList(sessionId)
  const batch = ledger.batches.get(batchId)
  if (batch) batch.drop = drop
  return [...ledger.jobs.values().filter(job => job.parentBatchId === batchId)]
}

type File = Pick<Job, 'sessionId' | 'direction' | 'localPath' | 'remotePath' | 'drop' | 'parentBatchId'>

async function queueFile(file: File, conflictPolicy?: Policy): Promise<Job[]> {
  const { sessionId, direction, localPath, remotePath, parentBatchId, drop } = file
  const place = { sessionId, localPath, remotePath, parentBatchId }
  const jobId = await (direction === 'upload'
    ? callCommand('sftp_enqueue_upload', { ...place, conflictPolicy })
    : callCommand('sftp_enqueue_download', place))
  // The session's tab was closed meanwhile, or its account is no longer open.
  if (!knownSessions().includes(sessionId)) return []
  const job = addJob({ ...place, jobId, direction, status: 'queued', transferredBytes: 0 }, drop)
  job.answer = conflictPolicy
  return [job]
}

/** Runs a job of a lost session on the one that took its place. */
export async function queueAgain(old: Job) {
  if (ledger.replaced.has(old.jobId)) return
  // The back end knows the unfinished file that the job has left, and asks about no other. Earlier answers are forgotten,
  // as those for a whole group are: see `forgetAnswersFor`.
  const earlier = old.answer ?? old.conflictPolicy
  const policy = earlier === 'rename' ? earlier : undefined
  ledger.replaced.add(old.jobId)
  try {
    const [job] = await queueFile({ ...old, sessionId: currentSession(old.sessionId) }, policy)
    if (job) job.totalBytes ??= old.totalBytes
    ledger.jobs.delete(old.jobId)
  } catch (failure) {
    ledger.replaced.delete(old.jobId)
    noteFailure(currentSession(old.sessionId), errorText(failure))
    throw failure
  }
}
