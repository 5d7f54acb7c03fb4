import type { Commands, TransferBatch, TransferJob } from '@/bridge/commands.gen'

import { parentOf } from '../sftp/paths'

export type Direction = TransferJob['direction']
export type Status = TransferJob['status']
export type Policy = Commands['sftp_resolve_conflict']['args']['policy']

/** A job of the back end's list, and what only this page knows of it. */
export interface Job extends TransferJob {
  /** The number of the drop or command that brought the job. The panel shows the newest first. */
  drop: number
  /** The answer for when the job asks about an existing file: a download can't be queued with a policy. */
  answer?: Policy
  /** The job's question waits until somebody turns to it. */
  isPutOff?: boolean
  /** Somebody has turned to the job's question, and expects it. */
  isExpected?: boolean
  /** When this page has queued or answered the job, by `ledger.clock`: a list that was asked for earlier is older. */
  changedHere: number
}

export interface Batch extends TransferBatch {
  drop: number
}

/** A file or folder that the back end hasn't taken yet, or has refused. */
export interface Request {
  id: string
  drop: number
  sessionId: string
  direction: Direction
  name: string
  isDir: boolean
  localPath: string
  remotePath: string
  refusal?: string
  /** How many files of the folder were found so far. */
  found?: number
  /** What was asked of it while it had no job. */
  wish?: 'pause' | 'cancel'
}

/** Whether the job runs or waits for its turn, and needs nobody. */
export const isMoving = ({ status }: Pick<Job, 'status'>) => status === 'queued' || status === 'running'

export const isFinished = ({ status }: Pick<Job, 'status'>) =>
  status === 'completed' || status === 'failed' || status === 'cancelled'

export const destinationOf = (work: Pick<Job, 'direction' | 'localPath' | 'remotePath'>) =>
  work.direction === 'upload' ? work.remotePath : work.localPath

/**
 * The group of jobs that share one answer about existing files: those of a folder, or files that were dropped
 * together. The number of the drop alone won't do: all jobs that a page finds when it is loaded again have the same,
 * whatever their server.
 */
export const groupOf = (job: Job) =>
  job.parentBatchId ?? `${job.drop} ${job.sessionId} ${job.direction} ${parentOf(destinationOf(job))}`
