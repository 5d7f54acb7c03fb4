// The types of commands and events that the generated file doesn't have yet. Goes when it has them.
import * as bridge from '@/bridge'
import type { EventHandler, Release } from '@/bridge'

type Status = 'queued' | 'running' | 'paused' | 'completed' | 'failed' | 'cancelled' | 'conflict'
type Policy = 'overwrite' | 'overwriteIfNewer' | 'skip' | 'rename' | 'ask'
type Direction = 'upload' | 'download'
type Paths = { sessionId: string; localPath: string; remotePath: string }
type File = { sessionId: string; path: string }
type OfJob = { args: { jobId: string }; answer: null }

export interface TransferJob extends Paths {
  jobId: string
  direction: Direction
  status: Status
  totalBytes?: number
  transferredBytes: number
  errorMessage?: string
  conflictPolicy?: Policy
  parentBatchId?: string
}
export interface TransferBatch {
  batchId: string
  sessionId: string
  direction: Direction
  displayName: string
  localRootPath: string
  remoteRootPath: string
  totalFiles: number
}
export type JobStatusPayload = { status: Status; errorMessage?: string }
export type ConflictFileInfo = { name: string; path: string; size: number; modified?: number }
export type JobConflictPayload = { jobId: string; source: ConflictFileInfo; target: ConflictFileInfo }

export interface Commands {
  sftp_read_file: { args: File; answer: string }
  sftp_write_file: { args: File & { content: string }; answer: null }
  sftp_check_exists: { args: File; answer: { modified?: number; size?: number } | null }
  sftp_list_jobs: { args: { sessionId: string }; answer: TransferJob[] }
  sftp_list_transfer_batches: { args: { sessionId: string }; answer: TransferBatch[] }
  sftp_clear_finished_jobs: { args: { sessionId: string }; answer: null }
  sftp_enqueue_upload: { args: Paths & { conflictPolicy?: Policy }; answer: string }
  sftp_enqueue_download: { args: Paths; answer: string }
  sftp_enqueue_directory_upload: { args: Paths; answer: TransferBatch }
  sftp_enqueue_directory_download: { args: Paths; answer: TransferBatch }
  sftp_get_job_conflict: { args: { jobId: string }; answer: JobConflictPayload | null }
  sftp_resolve_conflict: { args: { jobId: string; policy: Policy }; answer: null }
  sftp_pause_job: OfJob
  sftp_resume_job: OfJob
  sftp_cancel_job: OfJob
  sftp_retry_job: OfJob
}

interface Events {
  [event: `sftp-job-progress-${string}`]: { transferredBytes: number }
  [event: `sftp-job-status-${string}`]: JobStatusPayload
  [event: `sftp-job-conflict-${string}`]: JobConflictPayload
}

type All = Commands & Omit<bridge.Commands, keyof Commands>

export const callCommand = bridge.callCommand as unknown as <K extends keyof All>(
  command: K,
  args: All[K]['args'],
) => Promise<All[K]['answer']>

export const listenEvent = bridge.listenEvent as unknown as <K extends keyof Events>(
  event: K,
  handler: EventHandler<Events[K]>,
) => Promise<Release>
