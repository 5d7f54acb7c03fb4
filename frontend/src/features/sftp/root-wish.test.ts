import { expect, test, vi } from 'vitest'

import { useAccount, type Account } from '../account/store'
import { askForRoot, useRootWish } from './root-wish'

const asked = (sessionId: string) =>
  vi.waitFor(() => {
    const { wish } = useRootWish.getState()
    expect(wish?.sessionId).toBe(sessionId)
    return wish!
  })

test('each wish for root gets its answer, also one that comes while another waits, and none outlives its vault', async () => {
  useAccount.setState({ account: { userId: 'ada' } as Account })
  const answers = ['first', 'second', 'third'].map(askForRoot)
  const first = await asked('first')
  first.end(true)
  const second = await asked('second')
  first.end(false) // its dialog closes
  expect(useRootWish.getState().wish).toBe(second)
  second.end(false)
  await asked('third')
  useAccount.setState({ account: null })
  expect(await Promise.all(answers)).toEqual([true, false, false])
  expect(useRootWish.getState().wish).toBeUndefined()
})
