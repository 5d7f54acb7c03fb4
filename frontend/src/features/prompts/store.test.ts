import { afterEach, expect, test, vi } from 'vitest'

import { answer, ask, dropPromptsOf, usePrompts } from './store'

const touch = (connectionId: string, hostName: string) =>
  ask(connectionId, { about: 'touch', hostName, touch: { deviceName: '', message: '', sessionId: '' } })
const open = () => usePrompts.getState().prompts.map(prompt => 'hostName' in prompt && prompt.hostName)

vi.useFakeTimers()
afterEach(() => void vi.runAllTimers())

test('the oldest stands first, and a connection has only its newest', () => {
  void touch('a', 'gate')
  void touch('b', 'db')
  void touch('a', 'web')
  expect(open()).toEqual(['db', 'web'])
  dropPromptsOf('b')
  expect(open()).toEqual(['web'])
})

test('each goes after its own minute', () => {
  void touch('a', 'gate')
  vi.advanceTimersByTime(30_000)
  void touch('a', 'web')
  vi.advanceTimersByTime(59_000)
  expect(open()).toEqual(['web'])
  vi.advanceTimersByTime(1000)
  expect(open()).toEqual([])
})

test('only the first answer counts, and a question that has gone has none', async () => {
  const asked = touch('a', 'gate')
  const prompt = usePrompts.getState().prompts[0]!
  answer(prompt, 'first')
  answer(prompt, 'second')
  expect(await asked).toBe('first')
  const dropped = touch('a', 'gate')
  dropPromptsOf('a')
  expect(await dropped).toBeUndefined()
})
