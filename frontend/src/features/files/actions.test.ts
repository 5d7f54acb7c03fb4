import { afterEach, expect, test, vi } from 'vitest'

import { toast } from '@/ui/notices'

import { useAccount, type Account } from '../account/store'
import { forEach } from './actions'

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
