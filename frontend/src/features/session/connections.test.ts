import { expect, test } from 'vitest'

import { useConnectionStore } from './connections'

test('a tab has details only from its connection on, until it is cleared', () => {
  const store = useConnectionStore.getState()
  const route = [{ hostId: 'h', hostName: 'gate', hostname: 'gate', port: 22, stage: 'verified' as const }]
  store.setJumpRoute('a', route)
  expect(store.getJumpRoute('a')).toBeUndefined()
  store.setConnectionId('a', '1')
  store.setJumpRoute('a', route)
  store.setConnectionId('a', '2')
  expect([store.getConnectionId('a'), store.getJumpRoute('a')]).toEqual(['2', route])
  store.setConnectionId('b', '3')
  store.clearTab('a')
  expect([store.getConnectionId('a'), store.getConnectionId('b')]).toEqual([undefined, '3'])
  store.reset()
  expect(store.getConnectionId('b')).toBeUndefined()
})
