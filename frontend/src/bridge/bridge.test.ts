import { afterEach, expect, test, vi } from 'vitest'

import { fakeShell } from './fake-shell'
import {
  callCommand,
  CommandChannel,
  errorText,
  listenEvent,
  listenEventOnce,
  listenWindowEvent,
  reasonOf,
} from '.'
import { callerIn, forwardConsole } from './console'

afterEach(() => vi.unstubAllGlobals())

test('a call without arguments sends an empty object; a refusal is the plain text of the back end', async () => {
  const { calls } = fakeShell(() => {
    throw 'Command system_os_label not found'
  })
  await expect(callCommand('system_os_label').catch(errorText)).resolves.toBe(
    'Command system_os_label not found',
  )
  expect(calls).toEqual([{ command: 'system_os_label', args: {} }])
})

test.each([
  ['Failed to delete: IO error: Failed to read directory: No: such', 'Failed to read directory: No: such'],
  ['IO error: Permission denied', 'Permission denied'],
  ['Failed to connect: No route to host', 'No route to host'],
  ['Failed to open SFTP session: SSH error: Connection failed: No route to host', 'No route to host'],
  ['SSH error: Connection failed: Failed to create SFTP session: It is full', 'It is full'],
  [new Error('Failed to write a block: No space'), 'Failed to write a block: No space'],
])('below a title, %j reads "%s"', (failure, text) => expect(reasonOf(failure)).toBe(text))

test('subscriptions name their target and end with their number', async () => {
  const { calls, handlers, send } = fakeShell(
    command => (command === 'plugin:event|listen' ? 7 : null),
    'detached-1',
  )
  const heard: unknown[] = []
  const release = await listenEvent('deep-link://new-url', message => heard.push(message.payload))
  await listenEvent('deep-link://new-url', () => {}, 'main')
  await listenWindowEvent('window-moved', () => {})
  send(1, { event: 'deep-link://new-url', id: 7, payload: ['velith://x'] })
  await release()
  send(1, { event: 'deep-link://new-url', id: 7, payload: ['velith://y'] })

  expect(heard).toEqual([['velith://x']])
  expect([...handlers.keys()]).toEqual([2, 3])
  expect(calls).toEqual([
    {
      command: 'plugin:event|listen',
      args: { event: 'deep-link://new-url', target: { kind: 'Any' }, handler: 1 },
    },
    {
      command: 'plugin:event|listen',
      args: { event: 'deep-link://new-url', target: { kind: 'AnyLabel', label: 'main' }, handler: 2 },
    },
    {
      command: 'plugin:event|listen',
      args: { event: 'window-moved', target: { kind: 'Window', label: 'detached-1' }, handler: 3 },
    },
    { command: 'plugin:event|unlisten', args: { event: 'deep-link://new-url', eventId: 7 } },
  ])
})

test('a subscription for one event hears one, also when the second comes before the release', async () => {
  const { send, handlers } = fakeShell(() => 1)
  const heard = vi.fn()
  await listenEventOnce('deep-link://new-url', heard)
  send(1, {})
  send(1, {})
  await vi.waitFor(() => expect(handlers.size).toBe(0))
  expect(heard).toHaveBeenCalledTimes(1)
})

test('a channel puts messages in order and goes after the last one', () => {
  const { handlers, send } = fakeShell()
  const heard: string[] = []
  const channel = new CommandChannel<string>(message => heard.push(message))
  expect(JSON.stringify({ channel })).toBe('{"channel":"__CHANNEL__:1"}')
  send(1, { index: 1, message: 'b' })
  send(1, { index: 0, message: 'a' })
  send(1, { index: 3, end: true })
  expect(handlers.size).toBe(1)
  send(1, { index: 2, message: 'c' })
  expect(heard).toEqual(['a', 'b', 'c'])
  expect(handlers.size).toBe(0)
})

test('the console also writes to the log, with the causes of errors', () => {
  const printed = vi.fn()
  vi.stubGlobal('console', { ...console, error: printed })
  vi.stubGlobal('__velithLoggerInitialized', undefined)
  const { calls } = fakeShell(() => Promise.reject('the log is closed'))
  forwardConsole()
  forwardConsole()

  const cause = new Error('b')
  cause.stack = 'connect@velith-app://localhost/assets/main.js:1:2'
  const error = new Error('a', { cause })
  console.error('x', error, { n: 1 })

  expect(printed).toHaveBeenCalledExactlyOnceWith('x', error, { n: 1 })
  expect(calls).toHaveLength(1)
  expect(calls[0]).toMatchObject({ command: 'plugin:log|log', args: { level: 5 } })
  expect((calls[0]?.args as { message: string }).message).toBe(
    `x ${error.stack}\nCaused by: Error: b\n${cause.stack} {"n":1}`,
  )
})

test('the place of a console line is the frame below the replaced method', () => {
  expect(callerIn('@app://a.js:1:2\nstart@app://a.js:3:4\nrun@app://a.js:5:6')).toBe('start@app://a.js:3:4')
  expect(callerIn(undefined)).toBeUndefined()
})
