import { afterEach, beforeEach, expect, test, vi } from 'vitest'

import { fakeShell } from '@/bridge/fake-shell'
import { toast } from '@/ui/notices'

import { dropSession, putSession, type FileSession } from '../sftp/store'
import { upload, download, isQueueing, unfinishedCount } from '../transfers/store'
import { giveName } from './actions'
import { createBrowser, type Browser } from './browser'
import { commandFor, folderCommands, rowCommands, transferCommand } from './commands'
import { thisComputer, type Side } from './side'

vi.mock('../transfers/store', async importOriginal => ({
  ...(await importOriginal<object>()),
  upload: vi.fn(),
  download: vi.fn(),
}))

/** Longer than any key waits. */
const long = 8000

let here: Browser
let there: Browser
/** What the server is asked, each question with the function that answers it. */
let asked: Record<string, (failure?: string) => void>

const answer = async (question: string, failure?: string) => {
  asked[question]!(failure)
  await vi.advanceTimersByTimeAsync(0)
}

beforeEach(async () => {
  vi.useFakeTimers()
  vi.clearAllMocks()
  vi.spyOn(toast, 'info')
  fakeShell()
  putSession({ info: { sessionId: 'session' } } as FileSession)
  asked = {}
  const listing = (path: string) => ({
    path,
    entries: ['a', 'b'].map(name => ({ name, path: `${path}/${name}`, isDir: false, isHidden: false })),
  })
  const ask = (question: string) =>
    new Promise<void>((resolve, reject) => {
      asked[question] = failure => (failure ? reject(new Error(failure)) : resolve())
    })
  const server: Partial<Side> = {
    sessionId: 'session',
    list: path => ask(path).then(() => listing(path)),
    rename: (from, to) => ask(`${from} to ${to}`),
  }
  here = createBrowser({ ...thisComputer, list: async path => listing(path) })
  there = createBrowser({ ...thisComputer, ...server })
  void here.go('/here')
  void there.go('/there')
  await answer('/there')
})

afterEach(() => {
  here.close()
  there.close()
  vi.useRealTimers()
})

const send = (browser: Browser, other: Browser) =>
  transferCommand({ browser, other, ask: () => {} })!.onSelect!()

test.each<[string, string, string[], () => unknown]>([
  ['goes there once that shows', '/slow', [], () => answer('/slow')],
  ['is told of when somebody turns away', '', ['a was not uploaded'], () => there.pick(0, 'only')],
  [
    'is told of when somebody goes on elsewhere by a key',
    '',
    ['a was not uploaded'],
    () => there.inTurn(there.goUp),
  ],
  ['is told of when that cannot be opened', '', ['a was not uploaded'], () => answer('/slow', 'Failure')],
  [
    'needs no word when the tab is closed',
    '',
    [],
    () => {
      dropSession('session')
      there.close()
    },
  ],
])('what is sent to a folder that takes long %s', async (_, folder, notices, goOn) => {
  void there.go('/slow')
  there.inTurn(() => {}, there.arrival) // a key that somebody has pressed there before
  here.pick(0, 'only')
  send(here, there)
  here.pick(1, 'only')
  await vi.advanceTimersByTimeAsync(long)
  here.pick(0, 'only')
  send(here, there) // again, as nothing has happened yet
  void here.go('/elsewhere')
  await vi.advanceTimersByTimeAsync(long)
  expect(upload).not.toHaveBeenCalled()
  // So a tab that is closed asks first, and one that is moved to another window stays until then.
  expect([unfinishedCount('session'), isQueueing('session')]).toEqual([1, true])
  await goOn()
  await vi.advanceTimersByTimeAsync(0)
  expect(isQueueing()).toBe(false)
  expect(vi.mocked(upload).mock.calls).toMatchObject(
    folder ? [['session', [{ path: '/here/a' }], folder]] : [],
  )
  expect(vi.mocked(toast.info).mock.calls.flat()).toEqual(notices)
})

test('what is getting a new name is downloaded under that, whatever somebody chooses meanwhile', async () => {
  there.pick(0, 'only')
  there.beginNaming({ kind: 'rename', entry: there.getState().rows[0]! })
  void giveName(there, there.getState().naming!, 'new')
  send(there, here)
  there.pick(1, 'only')
  await vi.advanceTimersByTimeAsync(long)
  expect(download).not.toHaveBeenCalled()
  await answer('/there/a to /there/new')
  await answer('/there')
  expect(vi.mocked(download).mock.calls).toMatchObject([['session', [{ path: '/there/new' }], '/here']])
})

test('a menu sends the rows for which it was opened, whatever is chosen meanwhile', async () => {
  there.pick(0, 'only')
  const menu = rowCommands({ browser: there, other: here, ask: () => {} })
  there.pick(1, 'only')
  commandFor(menu, 'Ctrl+Enter')!()
  await vi.advanceTimersByTimeAsync(0)
  expect(vi.mocked(download).mock.calls).toMatchObject([['session', [{ path: '/there/a' }], '/here']])
})

test('files pasted for a folder that takes long are those that were on the clipboard then', async () => {
  let copied = ['/copied']
  fakeShell((command, { path }) => (command === 'local_get_path_info' ? { name: 'copied', path } : copied))
  void there.go('/slow')
  commandFor(folderCommands({ browser: there, other: here, ask: () => {} }), 'Ctrl+V')!()
  await vi.advanceTimersByTimeAsync(long)
  copied = ['/later']
  expect(upload).not.toHaveBeenCalled()
  await answer('/slow')
  expect(vi.mocked(upload).mock.calls).toMatchObject([['session', [{ path: '/copied' }], '/slow']])
})

test("a new tab's first folder is waited for as well", async () => {
  const first = createBrowser(there.getState().side)
  void first.go('/first')
  here.pick(0, 'only')
  send(here, first)
  await vi.advanceTimersByTimeAsync(long)
  await answer('/first')
  expect(vi.mocked(upload).mock.calls).toMatchObject([['session', [{ path: '/here/a' }], '/first']])
  first.close()
})
