import { expect, test, vi } from 'vitest'

import { fakeShell } from '@/bridge/fake-shell'

import { markLocked } from '@/features/account/vaults'
import { useFileEditorStore } from '@/features/editor/store'
import { useServerWork } from '@/features/files/server-work'
import { useCopies } from '@/features/programs/copies'
import { whileWorking } from '@/features/records/work'
import { useSessionStore } from '@/features/session/store'
import { useFileSessions } from '@/features/sftp/store'

import { findObstacle } from './safe-point'

markLocked('u', true)
const lockedVault = (remembered: boolean) => ({
  km_get_user_id: null,
  local_vault_list: [{ userId: 'u', hasPassword: true }],
  accounts_list: [{ userId: 'u', remembered }],
})
const terminal = (errorMessage: string) => ({
  type: 'ssh',
  status: 'disconnected',
  metadata: { errorMessage },
})
const editor = { id: 'e', type: 'file-editor', status: 'connected' }

test.each<[string, Record<string, any>, boolean, boolean]>([
  ['file sessions', { running: { activeSftpSessions: 2 } }, false, false],
  ['a file that another program has open', { running: { activeSftpWatchers: 1 } }, true, true],
  [
    'one whose session is lost',
    {
      running: { activeSftpWatchers: 1 },
      copies: { w: { sessionId: 's', save: { state: 'saved' } } },
      sessions: { s: { isLost: true } },
    },
    false,
    false,
  ],
  ['a saved editor', { tabs: [editor], ownTabs: [editor], files: { e: { isDirty: false } } }, false, false],
  ['a terminal', { running: { activeSshSessions: 1 } }, true, true],
  ['a terminal that was cut off', { tabs: [terminal('The connection was lost')] }, true, true],
  ['one whose shell has ended', { tabs: [terminal('Session ended')] }, false, false],
  ['a forward', { running: { activeTunnels: 1 } }, true, true],
  ['a transfer', { running: { activeSftpJobs: 1 } }, true, true],
  ['a tab that connects', { tabs: [{ status: 'connecting' }] }, true, true],
  ['unsaved text', { files: { local: { isDirty: true } } }, true, true],
  ['an export whose dialog was closed', { exports: true }, true, true],
  ['a save in another program', { copies: { w: { save: { state: 'saved' } } } }, false, false],
  ['one that is not on the server', { copies: { w: { save: { state: 'failed' } } } }, true, true],
  ['an editor in another window', { tabs: [editor] }, true, true],
  ['what another window would lose', { device: { 'plugin:window|has_unsaved': true } }, true, true],
  ['files that are being deleted on a server', { serverWork: 1 }, true, true],
  ['those of another window', { device: { 'plugin:window|is_working': true } }, true, true],
  ['a locked vault that opens by itself at the start', { device: lockedVault(true) }, true, true],
  ['one that asks for its password', { device: lockedVault(false) }, false, false],
  ['the recovery', { path: '/recovery/words' }, true, false],
  ['a dialog', { html: '<div role="dialog"></div>' }, true, false],
])(
  '%s',
  async (
    _,
    {
      running = {},
      device = {},
      tabs = [],
      ownTabs = [],
      files = {},
      copies = {},
      sessions = {},
      path = '/hosts',
      html = '',
      exports = false,
      serverWork = 0,
    },
    ...waits
  ) => {
    const answers: Record<string, unknown> = {
      'plugin:window|has_unsaved': false,
      'plugin:window|is_working': false,
      ...device,
    }
    fakeShell(command => (command in answers ? answers[command] : running))
    useCopies.setState({ copies })
    useFileSessions.setState({ sessions })
    useServerWork.setState(serverWork)
    useSessionStore.setState({
      initialize: async () => {},
      getTabs: () => tabs,
      getWindows: () => [{ label: 'detached-1' }] as never,
      getCurrentWindowTabs: () => ownTabs,
    })
    useFileEditorStore.setState({ files })
    vi.stubGlobal('location', { pathname: path })
    document.body.innerHTML = html
    const ask = async () => [await findObstacle(false), await findObstacle(true)].map(Boolean)
    expect(await (exports ? whileWorking(ask) : ask())).toEqual(waits)
    vi.unstubAllGlobals()
  },
)
