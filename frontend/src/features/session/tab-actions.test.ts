import { expect, test } from 'vitest'

import { focusPane } from './focus'
import { useSessionStore } from './store'
import {
  askToCloseTabs,
  closeAllTabs,
  closeOtherTabs,
  closePane,
  closeTabsToLeft,
  closeTabsToRight,
  disconnect,
  setTabContents,
} from './tab-actions'
import type { Tab } from './types'

test('a session is ended once, by its file tab sooner than by an editor, and every attempt is given up', () => {
  const ended: string[] = []
  setTabContents({ disconnect: ({ id }: Tab) => ended.push(id) } as never)
  const pane = (id: string, type: string, session: object, status = 'connected') =>
    ({ id, type, status, sshSessionId: null, sftpSessionId: null, metadata: {}, ...session }) as Tab
  disconnect([
    pane('editor', 'file-editor', { metadata: { fileSessionId: 'f' } }),
    pane('lone editor', 'file-editor', { metadata: { fileSessionId: 'g' } }),
    pane('terminal', 'ssh', { sshSessionId: 's' }),
    pane('its twin', 'ssh', { sshSessionId: 's' }),
    pane('files', 'sftp', { sftpSessionId: 'f' }),
    pane('reconnecting', 'sftp', { sftpSessionId: 'f' }, 'connecting'),
  ])
  expect(ended).toEqual(['terminal', 'files', 'reconnecting', 'lone editor'])
})

test('the question before a close tells a pane from its tab with all panes', () => {
  const asked: string[] = []
  setTabContents({ askBeforeLoss: (what: string) => asked.push(what) } as never)
  const leaf = (tabId: string) => ({ kind: 'leaf', tabId })
  const root = { kind: 'split', first: leaf('web'), second: leaf('db') }
  const tab = (id: string, more = {}) =>
    ({ id, title: id, metadata: {}, panes: null, ...more }) as unknown as Tab
  const split = tab('web', { panes: { root, name: null } })
  const named = tab('web', { panes: { root, name: 'Shop' } })
  const tabs = { web: split, db: tab('db'), lone: tab('lone') }
  useSessionStore.setState({ state: { windows: {}, tabs, version: 1 } })
  focusPane('db')
  for (const closed of [[split], [named], [tabs.lone], [split, tabs.lone]]) askToCloseTabs(closed)
  closePane(tabs.db)
  expect(asked).toEqual(['db with 2 panes', 'Shop with 2 panes', 'lone', '2 tabs', 'db'])
})

test('closing several tabs asks about just those', () => {
  const asked: string[] = []
  const askBeforeLoss = (_: string, panes: Tab[]) => asked.push(panes.map(({ id }) => id).join(' '))
  setTabContents({ askBeforeLoss } as never)
  const tabIds = ['a', 'b', 'c']
  const tabs = Object.fromEntries(tabIds.map(id => [id, { id, title: id, metadata: {}, panes: null }]))
  const windows = { main: { tabIds, activeTabId: 'a' } }
  useSessionStore.setState({ state: { windows, tabs, version: 1 } as never })
  closeAllTabs()
  closeOtherTabs('b')
  closeTabsToRight('a')
  closeTabsToRight('c')
  closeTabsToRight('none')
  closeTabsToLeft('c')
  closeTabsToLeft('none')
  expect(asked).toEqual(['a b c', 'a c', 'b c', '', '', 'a b', ''])
})
