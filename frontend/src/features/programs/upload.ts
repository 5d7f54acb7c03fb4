import { callCommand, listenEvent } from '@/bridge'
import type { ActiveWatcher, JobStatusPayload } from '@/bridge/commands.gen'

import { isFinished } from '../transfers/types'

/**
 * Writes a local copy over its file on the server, without showing that in the transfer panel. Fails with the reason,
 * also when somebody else has changed the file, unless it `overwrites`.
 */
export async function uploadCopy(copy: ActiveWatcher, overwrites: boolean) {
  const { sessionId, localPath, remotePath } = copy
  const conflictPolicy = overwrites ? 'overwrite' : null
  const jobId = await callCommand('sftp_enqueue_upload', {
    sessionId,
    localPath,
    remotePath,
    conflictPolicy,
  })
  const end = await endOf(sessionId, jobId)
  // The list of finished jobs was cleared just then, so nobody knows how this one went: it runs again.
  if (!end) return uploadCopy(copy, overwrites)
  if (end.status !== 'completed') throw new Error(end.errorMessage ?? 'The upload was cancelled.')
}

/** How the job has ended. Undefined if the back end no longer lists it. */
async function endOf(sessionId: string, jobId: string): Promise<JobStatusPayload | undefined> {
  let tell: (end: JobStatusPayload) => void
  const heard = new Promise<JobStatusPayload>(resolve => (tell = resolve))
  const release = await listenEvent(
    `sftp-job-status-${jobId}`,
    ({ payload }) => isFinished(payload) && tell(payload),
  )
  try {
    // The job can have ended before the listener was there.
    const job = (await callCommand('sftp_list_jobs', { sessionId })).find(job => job.jobId === jobId)
    return !job || isFinished(job) ? job : await heard
  } finally {
    release().catch(() => {})
  }
}
