import { expect, test, vi } from 'vitest'

import { fakeShell } from '@/bridge/fake-shell'
import type { AgentsSnapshot } from '@/bridge/commands.gen'
import { toast } from '@/ui/notices'

import { tellOwnChange } from '../hosts/own-changes'
import { useHosts } from '../hosts/store'
import type { Folder, Host, Unreadable } from '../hosts/types'
import { readInOrder } from '../records/changes'
import { useVault, type Entry } from '../records/vault-store'
import { shareOf } from './shares'
import { useAgents } from './store'
import { followTree, tellTree } from './tree'

const remembered = vi.hoisted(() => new Map<string, string>())
vi.mock('../hosts/remembered-logins', async original => ({
  ...(await original<object>()),
  rememberedLogins: async () => remembered,
}))

const state = { folders: { f: {} }, hosts: {}, blockedHosts: [], treeLoaded: true }
useVault.setState({ status: 'ready' })

test('a host that was placed in another window is confirmed once this one has read it', async () => {
  let handler = 0
  const shell = fakeShell((command, args) => {
    if (args.event === 'hosts-placed') handler = args.handler
    return ['agents_acknowledge_hosts', 'agents_newly_waiting'].includes(command) ? [] : 1
  })
  useAgents.setState({ state: state as unknown as AgentsSnapshot })
  useHosts.setState({ status: 'ready', folders: new Map([['f', { id: 'f' } as Folder]]) })
  const stop = followTree()
  let read = () => {}
  void readInOrder(() => new Promise<void>(resolve => (read = resolve)))
  shell.send(handler, { payload: ['h'] })
  await Promise.resolve()
  useHosts.setState({ hosts: new Map([['h', { id: 'h', folderId: 'f', port: 22 } as Host]]) })
  read()
  await vi.waitFor(
    () =>
      expect(shell.calls).toContainEqual({ command: 'agents_acknowledge_hosts', args: { hostIds: ['h'] } }),
    5000,
  )
  stop()
})

test('moving a folder confirms nothing that somebody else has done to its servers', async () => {
  const shell = fakeShell(command => (command === 'agents_acknowledge_hosts' ? [] : 1))
  const resolved = { came: { provisional: true }, taken: { provisional: true } }
  useAgents.setState({ state: { ...state, resolved } as unknown as AgentsSnapshot })
  const folders = [
    { id: 'f', parentId: null },
    { id: 'g', parentId: 'f' },
  ] as Folder[]
  const hosts = ['came', 'taken', 'new'].map(id => ({ id, folderId: 'g', port: 22 }) as Host)
  useHosts.setState({
    status: 'ready',
    folders: new Map(folders.map(folder => [folder.id, folder])),
    hosts: new Map(hosts.map(host => [host.id, host])),
  })
  const stop = followTree()
  tellOwnChange('placed', ['g', 'taken'])
  await tellTree()
  const confirmed = shell.calls.filter(({ command }) => command === 'agents_acknowledge_hosts')
  expect(confirmed.map(({ args }) => args)).toEqual([{ hostIds: ['taken', 'new'] }])
  stop()
})

test.each([
  [['web'], 'web waits for your word before AI agents may use it'],
  [['web', 'db'], 'web and db wait for your word before AI agents may use them'],
])('it is told once that %s wait', async (ids, notice) => {
  const shell = fakeShell(command => (command === 'agents_newly_waiting' ? ids : 1))
  useAgents.setState({ state: state as unknown as AgentsSnapshot })
  const hosts = ids.map(id => ({ id, name: id, port: 22 }) as Host)
  const stop = followTree()
  useHosts.setState({ status: 'ready', hosts: new Map(hosts.map(host => [host.id, host])) })
  await vi.waitFor(() => expect(toast.getHistory().at(-1)).toMatchObject({ title: notice }), 5000)
  expect(shell.calls.filter(({ command }) => command === 'agents_newly_waiting')).toHaveLength(1)
  stop()
})

test('the tree is told anew when somebody has a remembered login forgotten', async () => {
  let handler = 0
  const shell = fakeShell((command, args) => {
    if (args.event === 'records-changed') handler = args.handler
    return command === 'agents_newly_waiting' ? [] : 1
  })
  useAgents.setState({ state: state as unknown as AgentsSnapshot })
  useHosts.setState({ status: 'ready', hosts: new Map([['web', { id: 'web', port: 22 } as Host]]) })
  useVault.setState({ entries: new Map([['i', { entryId: 'i', username: 'root' } as Entry]]) })
  remembered.set('web', 'i')
  const stop = followTree()
  const told = () => shell.calls.filter(({ command }) => command === 'agents_set_tree').length
  await tellTree()
  expect(told()).toBe(1)
  remembered.clear()
  shell.send(handler, { payload: { type: 'host', ids: ['web'] } })
  await vi.waitFor(() => expect(told()).toBe(2), 5000)
  stop()
})

test('no tree is told while the identities are read anew, without which no remembered login is known', async () => {
  const shell = fakeShell(() => 1)
  useAgents.setState({ state: state as unknown as AgentsSnapshot })
  useHosts.setState({ status: 'ready', hosts: new Map() })
  const stop = followTree()
  const told = () => shell.calls.filter(({ command }) => command === 'agents_set_tree').length
  useVault.setState({ status: 'loading' })
  await tellTree()
  expect(told()).toBe(0)
  useVault.setState({ status: 'ready' })
  await tellTree()
  expect(told()).toBe(1)
  stop()
})

test("a server counts as deleted only when the vault was read and doesn't have it", () => {
  const isGone = () => shareOf(state as unknown as AgentsSnapshot, { kind: 'host', id: 'gone' }).isGone
  const seen = (['loading', 'failed', 'ready'] as const).map(status => {
    useHosts.setState({ status })
    return isGone()
  })
  expect(seen).toEqual([false, false, true])
  useHosts.setState({ unreadable: [{ id: 'gone' } as Unreadable] })
  expect(isGone()).toBe(false)
})
