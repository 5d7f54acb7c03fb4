import { vi } from 'vitest'

import type { Shell } from './shell'

/** Stands in for the window in tests: answers commands, and sends to what the page registered. */
export function fakeShell(answer: (command: string, args: any) => unknown = () => null, label = 'main') {
  const handlers = new Map<number, (message: never) => void>()
  const calls: { command: string; args: unknown }[] = []
  let last = 0
  const shell: Shell = {
    label,
    platform: 'linux',
    async call(command, args = {}) {
      calls.push({ command, args: JSON.parse(JSON.stringify(args)) })
      return answer(command, args)
    },
    register(handler) {
      handlers.set(++last, handler)
      return last
    },
    unregister: id => void handlers.delete(id),
    holdKeys() {},
  }
  vi.stubGlobal('__VELITH_SHELL__', shell)
  return { calls, handlers, send: (id: number, message: unknown) => handlers.get(id)?.(message as never) }
}
