// Orders of events and answers that a real server brings about only by chance, and sizes that it takes long for.
import { afterEach, beforeEach, expect, test, vi } from 'vitest'

import { fakeShell } from '@/bridge/fake-shell'

import type { TransferJob } from '@/bridge/commands.gen'

let listed: TransferJob[]
let onList: () => void
let shell: ReturnType<typeof fakeShell>
let store: typeof import('./store')
let actions: typeof import('./actions')
let mirror: typeof import('./mirror')
let ledger: typeof import('./ledger')

const argsOf = (command: string) =>
  shell.calls.filter(call => call.command === command).map(({ args }) => args as any)
const jobOf = (jobId: string) => ledger.ledger.jobs.get(jobId)!

function list(part: Partial<TransferJob>): string {
  const jobId = `j${listed.length}`
  const paths = { localPath: `/home/${jobId}`, remotePath: `/srv/${jobId}` }
  const start = { status: 'queued', totalBytes: 100, transferredBytes: 0 } as const
  listed.push({ jobId, sessionId: 's', direction: 'upload', ...paths, ...start, ...part })
  return jobId
}

async function watch() {
  mirror.watchSession('s')
  await vi.advanceTimersByTimeAsync(0)
}

beforeEach(async () => {
  listed = []
  onList = () => {}
  shell = fakeShell((command, args) => {
    if (command === 'sftp_list_transfer_batches') return []
    if (command === 'sftp_enqueue_upload') return list(args)
    if (command === 'sftp_enqueue_download') return list({ ...args, direction: 'download' })
    if (command !== 'sftp_list_jobs') return null
    const copy = listed.filter(job => job.sessionId === args.sessionId).map(job => ({ ...job }))
    onList()
    return copy
  })
  vi.resetModules()
  store = await import('./store')
  actions = await import('./actions')
  mirror = await import('./mirror')
  ledger = await import('./ledger')
  vi.useFakeTimers()
})
afterEach(() => void vi.useRealTimers())

test('a list that is older than an answer does not bring the question back', async () => {
  list({ status: 'conflict' })
  await watch()
  const reading = mirror.readList('s')
  await actions.answer(jobOf('j0'), 'skip', false)
  await reading
  expect(actions.nextQuestion()).toBeUndefined()
})

test('a large folder costs few lists and few drawings, and nothing once it is done', async () => {
  for (let i = 0; i < 20_000; i++) list({ parentBatchId: 'b', status: i < 2 ? 'running' : 'queued' })
  await watch()
  const drawn = vi.fn()
  ledger.useRevision.subscribe(drawn)
  for (let time = 0; time < 10_000; time += 10) {
    listed[0]!.transferredBytes = time
    await vi.advanceTimersByTimeAsync(10)
  }
  expect(argsOf('sftp_list_jobs').length).toBeLessThanOrEqual(6)
  expect(drawn.mock.calls.length).toBeLessThanOrEqual(41)

  for (const job of listed) job.status = 'completed'
  await vi.advanceTimersByTimeAsync(5000)
  expect(jobOf('j19999').status).toBe('completed')
  expect(vi.getTimerCount()).toBe(0)
})

test.each([
  [501, 9000],
  [1, 2000],
])('a list of %i jobs that takes a second to read rests for %i ms', async (length, pause) => {
  for (let i = 0; i < length; i++) list({ status: 'running' })
  onList = () => void vi.advanceTimersByTime(1000)
  await watch()
  onList = () => {}
  await vi.advanceTimersByTimeAsync(pause - 100)
  expect(argsOf('sftp_list_jobs')).toHaveLength(1)
  await vi.advanceTimersByTimeAsync(150)
  expect(argsOf('sftp_list_jobs')).toHaveLength(2)
})

test('a folder of rescued copies has its row and its questions, and a save of a program has none', async () => {
  const localPath = '/run/user/1000/velith-edit/s/1/nginx.conf'
  list({ localPath, status: 'conflict' })
  list({ localPath, status: 'conflict', parentBatchId: 'b' })
  await watch()
  expect([...ledger.ledger.jobs.keys()]).toEqual(['j1'])
  expect(actions.nextQuestion()?.jobId).toBe('j1')
})

test.each([
  ['pause', ['j3', 'j2', 'j1']],
  ['cancel', ['j5', 'j4', 'j3', 'j2', 'j1']],
  ['resume', ['j4']],
  ['retry', ['j6', 'j7']],
] as const)('%s for all goes to %j', async (action, jobIds) => {
  const statuses = [
    'completed',
    'running',
    'queued',
    'queued',
    'paused',
    'conflict',
    'failed',
    'cancelled',
  ] as const
  for (const status of statuses) list({ status })
  await watch()
  await actions.act(action, actions.everything())
  expect(argsOf(`sftp_${action}_job`).map(({ jobId }) => jobId)).toEqual(jobIds)
})

test('on a new session none is skipped or overwritten unasked', async () => {
  for (const direction of ['upload', 'download'] as const)
    for (const transferredBytes of [50, 0])
      list({
        direction,
        transferredBytes,
        status: 'failed',
        conflictPolicy: transferredBytes ? 'overwriteIfNewer' : 'overwrite',
        parentBatchId: direction,
      })
  await watch()
  ledger.ledger.answers.set('upload', 'skip').set('download', 'overwrite')
  // A retry on the lost session sets the count back.
  for (const job of listed) job.transferredBytes = 0
  store.followSession('s', 'new')
  await vi.advanceTimersByTimeAsync(0)
  await Promise.all([1, 2].map(() => actions.act('retry', actions.everything())))

  expect([...ledger.ledger.jobs.keys()]).toEqual(['j4', 'j5', 'j6', 'j7'])
  expect(argsOf('sftp_enqueue_upload').map(args => [args.sessionId, args.conflictPolicy])).toEqual([
    ['new', undefined],
    ['new', undefined],
  ])
  for (const job of listed.slice(6)) job.status = 'conflict'
  await mirror.readList('new')
  expect(argsOf('sftp_resolve_conflict')).toEqual([])
  expect(actions.nextQuestion()?.jobId).toBe('j6')
})

test('an answer for the rest of a folder holds for questions to come, and for no other folder', async () => {
  for (const status of ['conflict', 'conflict', 'queued'] as const) list({ status, parentBatchId: 'b' })
  list({ status: 'conflict', parentBatchId: 'other' })
  await watch()
  listed[0]!.status = 'completed'
  await actions.answer(jobOf('j0'), 'skip', true)
  listed[1]!.status = 'completed'
  await vi.advanceTimersByTimeAsync(0)
  listed[2]!.status = 'conflict'
  await vi.advanceTimersByTimeAsync(300)
  expect(argsOf('sftp_resolve_conflict').map(({ jobId }) => jobId)).toEqual(['j0', 'j1', 'j2'])
  expect(actions.nextQuestion()?.jobId).toBe('j3')
})

test('a file that somebody changes after an answer for the rest of its folder is asked about again', async () => {
  for (let i = 0; i < 2; i++) list({ status: 'conflict', parentBatchId: 'b' })
  await watch()
  for (const job of listed) Object.assign(job, { status: 'running', conflictPolicy: 'overwrite' })
  await actions.answer(jobOf('j0'), 'overwrite', true)
  await vi.advanceTimersByTimeAsync(300)
  listed[1]!.status = 'conflict'
  await vi.advanceTimersByTimeAsync(300)
  expect(argsOf('sftp_resolve_conflict').map(({ jobId }) => jobId)).toEqual(['j0', 'j1'])
  expect(actions.nextQuestion()?.jobId).toBe('j1')
})

test('an answer for the rest of the files that a page has found stays with their server and folder', async () => {
  const others = [
    { remotePath: '/etc/j2' },
    { direction: 'download', localPath: '/srv/j3' },
    { sessionId: 'other' },
  ] as const
  for (const part of [{}, {}, ...others]) list({ status: 'conflict', ...part })
  mirror.watchSession('other')
  await watch()
  listed[0]!.status = listed[1]!.status = 'completed'
  await actions.answer(jobOf('j0'), 'overwrite', true)
  await vi.advanceTimersByTimeAsync(0)
  expect(argsOf('sftp_resolve_conflict').map(({ jobId }) => jobId)).toEqual(['j0', 'j1'])
})

test.each(['../x', 'a/.bashrc', '..', ''])(
  'a server that calls a file %j gets nothing written',
  async name => {
    await store.download('s', [{ name, path: `/srv/${name}`, isDir: false }], '/home')
    expect(argsOf('sftp_enqueue_download')).toEqual([])
    expect(actions.everything().requests[0]?.refusal).toContain("can't be the name")
  },
)

test('cancelling also stops the files that were not handed over yet', async () => {
  const entries = ['a', 'b', 'c'].map(name => ({ name, path: `/home/${name}`, isDir: false }))
  const uploading = store.upload('s', entries, '/srv')
  expect(store.unfinishedCount('s')).toBe(3)
  await store.cancelUnfinished('s')
  await uploading
  expect(listed.map(job => job.remotePath)).toEqual(['/srv/a'])
  expect(argsOf('sftp_cancel_job')).toEqual([{ jobId: 'j0' }])
})
