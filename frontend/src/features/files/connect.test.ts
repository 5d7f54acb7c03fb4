import { expect, test, vi } from 'vitest'

import { useSessionStore } from '../session/store'
import type { Tab } from '../session/types'
import { filesConnector, reconnectFiles } from './connect'

const tabs: Record<string, Tab | undefined> = {}

test.each([
  ['shows, as somebody has to sign in there', () => {}, [['files']]],
  [
    'stays behind the terminal into which somebody types by then',
    () => dispatchEvent(new KeyboardEvent('keydown', { key: 's' })),
    [],
  ],
  ['was closed meanwhile, and leaves the tab beside it in sight', () => delete tabs.files, []],
])('a file tab that cannot be reconnected %s', async (_, meanwhile, shown) => {
  tabs.files = { id: 'files', title: 'web', status: 'connecting' } as Tab
  const setActiveTab = vi.fn()
  const getTab = (id: string) => tabs[id]
  useSessionStore.setState({
    getTab,
    getPaneRoot: getTab,
    getActiveTab: () => ({ id: 'terminal' }) as Tab,
    setActiveTab,
  })
  vi.spyOn(filesConnector, 'reconnect').mockImplementation(async () => void meanwhile())
  await reconnectFiles('files')
  expect(setActiveTab.mock.calls).toEqual(shown)
})
