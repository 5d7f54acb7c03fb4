import { readFileSync } from 'node:fs'

import { beforeEach, expect, test, vi } from 'vitest'

import { fakeShell } from '@/bridge/fake-shell'

import { appliers } from './appliers'
import { previewPlacement, type Dragged } from './pane-tree'
import type { PaneNode, PanePlacement, SessionState, SessionWindow, Tab } from './types'

interface Recording {
  start: SessionState
  changes: {
    events: { event: keyof typeof appliers; payload: object }[]
    windows: Record<string, SessionWindow>
  }[]
  state: SessionState
  placements: { root: PaneNode; dragged: Dragged; placement: PanePlacement; result: PaneNode }[]
}

/** Written by the test of the back end's model, which ctest runs first. */
const path = process.env.VELITH_SESSION_RECORDING
const recording = () => JSON.parse(readFileSync(path!, 'utf8')) as Recording

beforeEach(() => vi.resetModules())

/** A new copy of the model, and the back end that it follows. */
async function follow(answer: (command: string, args: any) => unknown) {
  const handlers = new Map<string, number>()
  const shell = fakeShell((command, args) => {
    if (command === 'plugin:event|listen') return handlers.set(args.event, args.handler).size
    return answer(command, args)
  })
  const { useSessionStore } = await import('./store')
  return {
    ...shell,
    store: useSessionStore.getState,
    send: (event: keyof typeof appliers, payload: object) => shell.send(handlers.get(event)!, { payload }),
  }
}

const tab = (id: string, more?: Partial<Tab>) => ({ id, title: id, panes: null, ...more }) as Tab
const strip = (tabIds: string[], more?: Partial<SessionWindow>) =>
  ({ id: null, label: 'main', tabIds, activeTabId: tabIds[0] ?? null, ...more }) as SessionWindow
const model = (version: number, ...tabs: Tab[]): SessionState => ({
  windows: { main: strip(tabs.map(tab => tab.id)) },
  tabs: Object.fromEntries(tabs.map(tab => [tab.id, tab])),
  version,
})

test.runIf(path)('the copy follows any changes of the model', async () => {
  const { start, changes, state } = recording()
  const { store, send, calls } = await follow(() => start)
  await store().initialize()
  for (const { events, windows } of changes) {
    for (const { event, payload } of events) send(event, payload)
    expect(store().state.windows).toEqual(windows)
  }
  expect(store().state).toEqual(state)
  expect(calls.filter(({ command }) => command === 'session_get_state')).toHaveLength(1)
})

test.runIf(path)('a preview shows what dropping will make', () => {
  for (const { root, dragged, placement, result } of recording().placements)
    expect(previewPlacement(root, dragged, placement)).toEqual(result)
})

test('an old event is ignored; a gap loads the model again, until it holds all that was heard of', async () => {
  const answers: ((state: SessionState) => void)[] = []
  const { store, send } = await follow(() => new Promise(resolve => answers.push(resolve)))
  const answer = (state: SessionState) => {
    answers.shift()!(state)
    return new Promise(resolve => setTimeout(resolve))
  }
  void store().initialize()
  await vi.waitFor(() => expect(answers).toHaveLength(1))
  await answer(model(3, tab('a')))

  send('session-tab-updated', { tab: tab('a', { title: 'old' }), version: 2 })
  expect(store().state.tabs.a!.title).toBe('a')
  send('session-tab-created', { tab: tab('b'), windowId: null, version: 4 })
  send('session-active-tab-changed', { windowId: null, tabId: 'b', version: 4 })
  expect(store().state.windows.main).toMatchObject({ tabIds: ['a', 'b'], activeTabId: 'b' })

  send('session-tab-created', { tab: tab('d'), windowId: null, version: 6 })
  expect(store().state.version).toBe(4)
  send('session-tab-created', { tab: tab('e'), windowId: null, version: 7 })
  expect(answers).toHaveLength(1)
  await answer(model(6, tab('a'), tab('b'), tab('c'), tab('d')))
  expect(store().state.version).toBe(4)
  await answer(model(7, tab('a'), tab('b'), tab('c'), tab('d'), tab('e')))
  expect(Object.keys(store().state.tabs)).toEqual(['a', 'b', 'c', 'd', 'e'])
  expect(answers).toHaveLength(0)
})

test('a closed window takes only the tabs that no other window shows', async () => {
  const state = model(1, tab('a'))
  state.windows.W = strip(['a', 'b'], { id: 'W' })
  state.tabs.b = tab('b')
  const { store, send } = await follow(() => state)
  await store().initialize()
  send('session-window-closed', { windowId: 'W', tabIds: ['a', 'b'], version: 2 })
  expect(store().state).toEqual(model(2, tab('a')))
})

test('changes are sent one after the other, with what the back end expects', async () => {
  const { store, calls } = await follow(command => {
    if (command === 'session_close_tab') throw 'refused'
    return { metadata: { hostname: 'h', port: 22 } }
  })
  store().setWindowId('W')
  const created = store().createTab({ title: 'web', username: '', port: 0, hostname: 'h' })
  const closed = store().closeTab('a')
  const updated = store().updateTab('a', { status: 'connected', metadata: { port: 23 } })
  expect(calls).toHaveLength(0)
  await created
  await expect(closed).rejects.toBe('refused')
  await updated
  const none = { errorMessage: null, remoteHome: null, currentDirectory: null, localCurrentDirectory: null }
  expect(calls).toEqual([
    {
      command: 'session_create_tab',
      args: {
        windowId: 'W',
        config: {
          title: 'web',
          tabType: 'ssh',
          status: 'connecting',
          hostId: null,
          sshSessionId: null,
          sftpSessionId: null,
          metadata: {
            ...none,
            hostname: 'h',
            username: null,
            port: null,
            privilegeMode: null,
            elevatedVia: null,
            remotePath: null,
            fileSessionId: null,
            page: null,
            destination: null,
            knownDestination: null,
          },
        },
      },
    },
    { command: 'session_close_tab', args: { tabId: 'a' } },
    { command: 'session_get_tab', args: { tabId: 'a' } },
    {
      command: 'session_update_tab',
      args: { tabId: 'a', updates: { status: 'connected', metadata: { hostname: 'h', port: 23 } } },
    },
  ])
})

test('queries know panes', async () => {
  const leaf = (tabId: string): PaneNode => ({ kind: 'leaf', tabId })
  const root: PaneNode = {
    kind: 'split',
    id: 's',
    orientation: 'row',
    ratio: 0.5,
    first: leaf('p'),
    second: leaf('b'),
  }
  const state = model(1, tab('a'), tab('b', { panes: { root, broadcast: false, name: null } }), tab('c'))
  state.tabs.p = tab('p')
  const { store } = await follow(() => state)
  await store().initialize()
  expect(store().getActiveTab()?.id).toBe('a')
  expect(
    store()
      .getCurrentWindowTabs()
      .map(tab => tab.id),
  ).toEqual(['a', 'b', 'c'])
  expect(
    store()
      .getWindowSessionTabs(null)
      .map(tab => tab.id),
  ).toEqual(['a', 'b', 'p', 'c'])
  expect(store().getPaneRoot('p')?.id).toBe('b')
  expect(store().getPaneRoot('a')?.id).toBe('a')
  expect(store().getPaneRoot('none')).toBeUndefined()
})

test('a title that is taken gets the next number', async () => {
  const state = model(
    1,
    tab('1', { title: 'web', hostId: 'h' }),
    tab('2', { title: 'web (3)', hostId: 'i' }),
    tab('3', { title: 'webs' }),
    tab('4', { title: `db${' '.repeat(200_000)}.` }), // takes no time, though a teammate may have called a host so
  )
  const { store } = await follow(() => state)
  await store().initialize()
  const { generateUniqueTitle } = store()
  expect(generateUniqueTitle('web')).toBe('web (4)')
  expect(generateUniqueTitle('web', 'h')).toBe('web (1)')
  expect(generateUniqueTitle('db')).toBe('db')
})
