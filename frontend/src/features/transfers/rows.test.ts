import { expect, test } from 'vitest'

import { filesByUrgency, innerRow, rowsOf, statusText, tallyOf, timeLeft } from './rows'
import type { Batch, Job, Request } from './types'

const job = (part: Partial<Job>): Job => ({
  jobId: crypto.randomUUID(),
  sessionId: 's',
  direction: 'upload',
  localPath: '/home/a',
  remotePath: '/srv/a',
  status: 'queued',
  totalBytes: 2048,
  transferredBytes: 0,
  drop: 0,
  changedHere: 0,
  ...part,
})

const site = { batchId: 'b', direction: 'upload', displayName: 'site', remoteRootPath: '/srv/site', drop: 1 }

function folderOf(parts: Partial<Job>[]) {
  const jobs = parts.map(part => job({ parentBatchId: 'b', ...part }))
  return rowsOf(jobs, new Map([['b', { ...site, totalFiles: jobs.length } as Batch]]), [])[0]!
}

const done = { status: 'completed', transferredBytes: 2048 } as const
const skipped = { status: 'completed' } as const

test.each<[Partial<Job>, string]>([
  [{ transferredBytes: 1024 }, 'Waiting'],
  [{ status: 'running', transferredBytes: 1024 }, '1.0 KB of 2.0 KB'],
  [{ status: 'running', transferredBytes: 1024, totalBytes: undefined }, '1.0 KB'],
  [{ status: 'running', transferredBytes: 2048 }, 'Checking the copy'],
  [{ status: 'running', transferredBytes: 2048, checkedBytes: 512 }, 'Checking the copy, 25%'],
  [{ status: 'running', transferredBytes: 2048, direction: 'download' }, '2.0 KB of 2.0 KB'],
  [{ status: 'paused' }, 'Paused'],
  [{ status: 'conflict' }, 'Exists already'],
  [{ status: 'failed', errorMessage: 'No space left on device' }, 'No space left on device'],
  [
    { status: 'failed', errorMessage: 'IO error: Failed to write the file: Permission denied' },
    'Failed to write the file: Permission denied',
  ],
  [done, 'Done'],
  [skipped, 'Skipped'],
  [{ status: 'completed', totalBytes: 0 }, 'Done'],
  [{ status: 'cancelled' }, 'Cancelled'],
])('a file with %j says "%s"', (part, text) =>
  expect(statusText(rowsOf([job(part)], new Map(), [])[0]!)).toBe(text),
)

test.each<[Partial<Job>[], string]>([
  [[], 'Done'],
  [[{}, {}], 'Waiting, 0 of 2'],
  [[done, { status: 'running' }, {}], '1 of 3'],
  [[done, { status: 'running', transferredBytes: 2048 }], 'Checking the copy'],
  [[done, { status: 'paused' }], 'Paused, 1 of 2'],
  [[done, { status: 'failed' }], '1 of 2'],
  [[done, { status: 'cancelled' }], 'Cancelled, 1 of 2'],
  [[done, done], 'Done'],
  [[done, skipped], 'Done, 1 skipped'],
  [[skipped, skipped], 'Skipped'],
])('a folder with %j says "%s"', (parts, text) => expect(statusText(folderOf(parts))).toBe(text))

test.each([
  [{ links: 1, others: 0, names: ['a'] }, 'Done, without 1 symbolic link: a'],
  [
    { links: 1200, others: 1, names: ['a', 'b', 'c', 'd'] },
    'Done, without 1,200 symbolic links and 1 special file: a, b, c and 1,198 more',
  ],
  [{ links: 0, others: 2, names: ['a', 'b'] }, 'Done, without 2 special files: a and b'],
])('a folder that came without %j says "%s"', (leftOut, text) => {
  const batch = { ...site, totalFiles: 0, leftOut } as unknown as Batch
  expect(statusText(rowsOf([], new Map([['b', batch]]), [])[0]!)).toBe(text)
})

test('an open folder begins with the files that need somebody', () => {
  const statuses = ['completed', 'queued', 'running', 'conflict', 'failed'] as const
  const folder = folderOf(statuses.map(status => ({ status, remotePath: `/srv/site/css/${status}` })))
  expect(filesByUrgency(folder).map(file => innerRow(folder, file).name)).toEqual(
    statuses.toReversed().map(status => `css/${status}`),
  )
})

test('bytes count as done while they are there, and as moved where this run has sent them', () => {
  const half = { transferredBytes: 1024 }
  const parts: Partial<Job>[] = [
    done,
    skipped,
    half,
    { ...half, status: 'running' },
    { ...half, status: 'failed' },
    { ...half, status: 'running', keptBytes: 1000 },
  ]
  expect(tallyOf(parts.map(job))).toMatchObject({ total: 12288, done: 6144, left: 4096, moved: 3096 })
})

test.each([
  [0.2, '1 s left'],
  [59.6, '1 min left'],
  [3590, '1 h 0 min left'],
  [7500, '2 h 5 min left'],
])('%d seconds are "%s"', (seconds, text) => expect(timeLeft(seconds)).toBe(text))

test('a folder that is still being read says how far that has come', () => {
  const request = { id: 'r', drop: 1, isDir: true, direction: 'upload', remotePath: '/srv/www' } as Request
  const said = (found?: number) =>
    statusText(rowsOf([], new Map(), [{ ...request, ...(found && { found }) }])[0]!)
  expect([said(), said(1), said(4000)]).toEqual([
    'Reading the folder…',
    'Reading the folder, 1 file',
    'Reading the folder, 4,000 files',
  ])
})
