import { expect, test, vi } from 'vitest'

import { fakeShell } from '@/bridge/fake-shell'

import { useHosts } from '../hosts/store'
import type { Host } from '../hosts/types'
import { useVault } from '../records/vault-store'
import { useSessionStore } from '../session/store'
import type { Tab } from '../session/types'
import { useScreens } from '../terminal/screens'
import { answerRequests } from './requests'

const abandon = vi.hoisted(() => vi.fn())
vi.mock('../terminal/connect', () => ({ terminalConnector: { connect: async () => {}, abandon } }))
const closeTabs = vi.hoisted(() => vi.fn())
vi.mock('../session/tab-actions', () => ({ activateTab: vi.fn(), closePane: vi.fn(), closeTabs }))

useVault.setState({ status: 'ready' })

test('a team without agents keeps them out, also from behind the jump host of a jump host', async () => {
  let handler = 0
  const shell = fakeShell((_, args) => {
    if (args.event === 'agents://confirm-route') handler = args.handler
    return 1
  })
  const route = [
    { id: 'h', jumpHostIds: ['gate'] },
    { id: 'gate', jumpHostIds: ['outer'] },
    { id: 'outer', teamId: 'ops' },
  ]
  useHosts.setState({ status: 'ready', hosts: new Map(route.map(host => [host.id, host as Host])) })
  await Promise.all(answerRequests())
  shell.send(handler, { payload: { hostId: 'h', agentName: 'Bot', requestId: 'r' } })
  await vi.waitFor(() =>
    expect(shell.calls.at(-1)).toEqual({
      command: 'agents_bridge_answer',
      args: { requestId: 'r', error: 'A team on the way to this server does not allow AI agents.' },
    }),
  )
})

test.each([
  ['goes', 'other', closeTabs, [{ id: 't', status: 'connecting', metadata: {} }]],
  ['stays in sight', 't', abandon, { id: 't', status: 'connecting', metadata: {} }],
])('a tab whose sign-in nobody answers %s when the agent gives up', async (_, activeId, end, ended) => {
  vi.clearAllMocks()
  vi.useFakeTimers()
  const tab = { id: 't', status: 'connecting', metadata: {} }
  let handler = 0
  const shell = fakeShell((_, args) => {
    if (args.event === 'agents://open-terminal') handler = args.handler
    return 1
  })
  useHosts.setState({ status: 'ready', hosts: new Map([['h', { id: 'h', name: 'web' } as Host]]) })
  useSessionStore.setState({
    createTabBehind: async () => tab as never,
    getTab: () => tab as never,
    getActiveTab: () => ({ id: activeId }) as never,
    getPaneRoot: () => undefined,
  })
  await Promise.all(answerRequests())
  shell.send(handler, { payload: { hostId: 'h', agentName: 'Bot', requestId: 'r' } })
  await vi.advanceTimersByTimeAsync(119_000)
  expect(end).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(1000)
  expect([closeTabs, abandon].flatMap(({ mock }) => mock.calls)).toEqual([[ended]])
  expect(shell.calls.at(-1)).toEqual({
    command: 'agents_bridge_answer',
    args: { requestId: 'r', error: 'Nobody signed in to the server in time.' },
  })
})

test('a terminal for which somebody signs in too late stays where they may be typing', async () => {
  vi.clearAllMocks()
  let handler = 0
  const shell = fakeShell((command, args) => {
    if (args.event === 'agents://open-terminal') handler = args.handler
    return command === 'agents_bridge_answer' ? false : 1
  })
  useHosts.setState({ status: 'ready', hosts: new Map([['h', { id: 'h', name: 'web' } as Host]]) })
  useScreens.setState({ screens: { s: { sessionId: 's', sized: Promise.resolve() } as never } })
  const tabs = ['seen', 'other'].map(id => ({ id, status: 'connected', sshSessionId: 's', metadata: {} }))
  let made = 0
  useSessionStore.setState({
    createTabBehind: async () => tabs[made++] as never,
    getTab: id => tabs.find(tab => tab.id === id) as never,
    getActiveTab: () => tabs[0] as never,
    getPaneRoot: () => undefined,
  })
  await Promise.all(answerRequests())
  for (const requestId of ['r1', 'r2']) {
    shell.send(handler, { payload: { hostId: 'h', agentName: 'Late', requestId } })
    await vi.waitFor(() => expect(shell.calls.at(-1)!.args).toMatchObject({ requestId }))
  }
  await vi.waitFor(() => expect(closeTabs.mock.calls).toEqual([[[tabs[1]]]]))
})

test('of the tabs whose terminals agents have closed, the newest twenty stay, and all that a person has used', async () => {
  const handlers: Record<string, number> = {}
  const shell = fakeShell((_, args) => {
    if (args.event) handlers[args.event] = args.handler
    return 1
  })
  useHosts.setState({ status: 'ready', hosts: new Map([['h', { id: 'h', name: 'web' } as Host]]) })
  let made = 0
  const tabs = new Map<string, { id: string; status: string; sshSessionId: string }>()
  closeTabs.mockReset().mockImplementation(closed => closed.forEach(({ id }: Tab) => tabs.delete(id)))
  useSessionStore.setState({
    createTabBehind: async () => {
      const sessionId = `s${++made}`
      useScreens.setState({ screens: { [sessionId]: { sessionId, sized: Promise.resolve() } as never } })
      const tab = { id: `t${made}`, status: 'connected', sshSessionId: sessionId }
      tabs.set(tab.id, tab)
      return tab as never
    },
    getTab: id => tabs.get(id) as never,
    getActiveTab: () => tabs.get('t1') as never,
    getPaneRoot: () => undefined,
  })
  await Promise.all(answerRequests())
  for (let count = 1; count <= 25; ++count) {
    shell.send(handlers['agents://open-terminal']!, {
      payload: { hostId: 'h', agentName: 'Bot', requestId: `r${count}` },
    })
    await vi.waitFor(() => expect(shell.calls.at(-1)!.args).toMatchObject({ requestId: `r${count}` }))
    if (count === 2) shell.send(handlers['agents://terminal-handed-over']!, { payload: 's2' })
    tabs.get(`t${count}`)!.status = 'disconnected'
    if (count === 3) tabs.get('t3')!.sshSessionId = 'connected anew'
  }
  expect(closeTabs.mock.calls.flat(2).map(({ id }) => id)).toEqual(['t4'])
})
