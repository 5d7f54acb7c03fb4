import { afterEach, beforeEach, expect, test, vi } from 'vitest'

import { fakeShell } from '@/bridge/fake-shell'

import { websocketManager } from './live'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => {
  websocketManager.disconnect()
  vi.useRealTimers()
})

test('a line that answers no ping is closed and opened anew', async () => {
  const { calls, send } = fakeShell(() => 7)
  const onFailure = vi.fn()
  websocketManager.connect('u1', onFailure)
  send(1, { index: 0, message: { type: 'open' } })
  send(1, { index: 1, message: { type: 'message', data: '{"type":"ready","cursor":1}' } })
  await vi.advanceTimersByTimeAsync(30_000)
  send(1, { index: 2, message: { type: 'message', data: '{"type":"pong"}' } })
  await vi.advanceTimersByTimeAsync(39_999)
  expect(onFailure).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(1001)
  expect(calls.map(({ command }) => command.replace('ws_proxy_', ''))).toEqual([
    'open',
    'send',
    'send',
    'close',
    'open',
  ])
})

test('the socket of the page before is closed, and failed tries come ever more slowly', async () => {
  sessionStorage.setItem('velith.liveConnection', '3')
  const { calls } = fakeShell(() => Promise.reject('refused'))
  const start = Date.now()
  const failures: number[] = []
  websocketManager.connect('u1', () => failures.push((Date.now() - start) / 1000))
  await vi.advanceTimersByTimeAsync(91_000)
  expect(calls[0]).toEqual({ command: 'ws_proxy_close', args: { id: 3 } })
  expect(failures).toEqual([0, 1, 3, 7, 15, 31, 61, 91])
})

test('of frames that come without end, each kind is heard twice a second, and the newest always', async () => {
  const { send } = fakeShell(() => 7)
  const cursors: unknown[] = []
  const release = websocketManager.onEvent('changed', ({ cursor }) => cursors.push(cursor))
  websocketManager.connect('u1', () => {})
  send(1, { index: 0, message: { type: 'open' } })
  for (let i = 1; i <= 100; ++i) {
    send(1, { index: i, message: { type: 'message', data: `{"type":"changed","cursor":${i}}` } })
    await vi.advanceTimersByTimeAsync(10)
  }
  await vi.advanceTimersByTimeAsync(1000)
  expect(cursors).toEqual([1, 50, 100])
  release()
})

test('a frame over which the window would stand still is not read', async () => {
  const { send } = fakeShell(() => 7)
  const heard = vi.fn()
  const release = websocketManager.onEvent('other', heard)
  websocketManager.connect('u1', () => {})
  const frames = [[[]], Array(30_000).fill(0)].map(more => JSON.stringify({ type: 'other', more }))
  frames.forEach((data, index) => send(1, { index, message: { type: 'message', data } }))
  await vi.advanceTimersByTimeAsync(1000)
  expect(heard).toHaveBeenCalledTimes(1)
  release()
})
