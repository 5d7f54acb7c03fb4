import { afterEach, expect, test, vi } from 'vitest'

import { toast } from '@/ui/notices'

import { useAccount, type Account } from '../account/store'
import { putSession, type FileSession } from '../sftp/store'
import { forEach, move, remove } from './actions'
import type { Browser } from './browser'

afterEach(() => void vi.restoreAllMocks())

test.each([
  ['stays open', 'secret.txt: Failure', () => {}],
  ['is locked meanwhile', undefined, () => useAccount.setState({ account: null })],
])('when the account %s, the notice of a failed delete says %j', async (_, description, meanwhile) => {
  const notice = vi.spyOn(toast, 'error')
  useAccount.setState({ account: { userId: 'anna' } as Account })
  const entry = { name: 'secret.txt', path: '/srv/secret.txt', isDir: false, isHidden: false }
  await forEach('delete', [entry], async () => {
    meanwhile()
    throw new Error('Failure')
  })
  expect(notice.mock.calls).toMatchObject([['Could not delete 1 item', { description }]])
})

test.each([
  ['', 'standard', 1],
  ['', 'elevated', 0],
  [' as root', 'elevated', 1],
  [' as root', 'standard', 0],
] as const)(
  'a deletion%s that was agreed to, when the session is %s by now',
  async (role, privilegeMode, times) => {
    putSession({ info: { sessionId: 'session', privilegeMode } } as FileSession)
    const side = { sessionId: 'session', remove: vi.fn(async () => {}) }
    const browser = { getState: () => ({ side }), setState() {}, async readAgain() {} } as unknown as Browser
    await remove(browser, [{ name: 'a', path: '/a', isDir: false, isHidden: false }], role)
    expect(side.remove).toHaveBeenCalledTimes(times)
  },
)

test('what could not be moved is told last, over the notice about the rest', async () => {
  const entries = ['a', 'b'].map(name => ({ name, path: `/srv/${name}`, isDir: false, isHidden: false }))
  const side = { rename: async (from: string) => (from === '/srv/a' ? Promise.reject('Failure') : undefined) }
  const browser = { getState: () => ({ side }), setState() {}, async readAgain() {} } as unknown as Browser
  await move(browser, entries, '/srv/old')
  expect(toast.getToasts().slice(-2)).toMatchObject([
    { title: 'Moved 1 of 2 items to old' },
    { title: 'Could not move 1 of 2 items', description: 'a: Failure' },
  ])
})
