import { afterEach, expect, test, vi } from 'vitest'

import { fakeShell } from '@/bridge/fake-shell'

import type { SessionState } from '../session/types'

afterEach(() => void vi.useRealTimers())

/** The page of the window w, with the tab t in the main window at first. */
async function page() {
  vi.resetModules()
  vi.useFakeTimers()
  const model = (holder: string) =>
    ({
      windows: Object.fromEntries(['main', 'w'].map(key => [key, { tabIds: key === holder ? ['t'] : [] }])),
      tabs: { t: { id: 't', panes: null } },
      version: 1,
    }) as unknown as SessionState
  const shell = fakeShell(command => (command === 'session_get_state' ? model('main') : 1), 'detached-w')
  const { useSessionStore } = await import('../session/store')
  const handOver = await import('./hand-over')
  const travel = {
    leave: vi.fn(() => ({})),
    arrive: vi.fn(async () => {}),
    arriveLate: vi.fn(async () => {}),
  }
  useSessionStore.getState().setWindowId('w')
  await handOver.followTabs(travel)

  const argsOf = (command: string) =>
    shell.calls.flatMap(call => (call.command === `plugin:event|${command}` ? [call.args as any] : []))
  return {
    ...handOver,
    travel,
    moveTo: (holder: string) => useSessionStore.setState({ state: model(holder) }),
    hear: (event: string, payload: object) =>
      shell.send(argsOf('listen').find(args => args.event === event).handler, {
        payload: { tabId: 't', ...payload },
      }),
    said: () => argsOf('emit').map(({ event }) => event),
    answered: () => argsOf('emit_to').map(({ target, payload }) => [target.label, payload.state]),
  }
}

const unsaved = { hasUnsavedText: true }

test('a page that the tab has only passed leaves its state where it is', async () => {
  const { moveTo, hear, said, travel } = await page()
  moveTo('w')
  moveTo('main')
  hear('tab-state', { state: unsaved })
  await vi.runAllTimersAsync()
  expect(said()).toEqual(['tab-state-wanted'])
  expect(travel.arrive).not.toHaveBeenCalled()
})

test('a state that was taken is passed on, also before the features have it', async () => {
  const { moveTo, hear, said, answered } = await page()
  moveTo('w')
  hear('tab-state', { state: unsaved })
  moveTo('main')
  hear('tab-state-wanted', { label: 'main' })
  await vi.runAllTimersAsync()
  expect(said()).toEqual(['tab-state-wanted', 'tab-state-taken'])
  expect(answered()).toEqual([['main', unsaved]])
})

test('without an answer the tab arrives all the same, and unsaved text still follows it', async () => {
  const { moveTo, hear, travel } = await page()
  moveTo('w')
  await vi.advanceTimersByTimeAsync(499)
  expect(travel.arrive).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(1)
  expect(travel.arrive).toHaveBeenCalledWith(expect.anything(), undefined, expect.anything())
  hear('tab-state', { state: unsaved })
  expect(travel.arriveLate).toHaveBeenCalledWith(expect.anything(), unsaved)
})

test.each([
  [{}, true],
  [unsaved, false],
])('a page that holds %o for nobody may go after a while: %s', async (state, goes) => {
  const { moveTo, hear, travel, handedOver } = await page()
  travel.leave.mockReturnValue(state)
  moveTo('w')
  await vi.runAllTimersAsync()
  moveTo('main')
  const gone = vi.fn()
  void handedOver().then(gone)
  await vi.advanceTimersByTimeAsync(499)
  expect(gone).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(60_000)
  expect(gone).toHaveBeenCalledTimes(Number(goes))
  hear('tab-state-taken', {})
  await vi.runAllTimersAsync()
  expect(gone).toHaveBeenCalledOnce()
})
