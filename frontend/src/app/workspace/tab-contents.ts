// What the features that live in tabs do when these close or change windows.
import { useLogins } from '@/features/connecting/logins'
import { closeFile, getFile, openTab, packFile, unpackFile, type PackedFile } from '@/features/editor/store'
import { remoteBrowser } from '@/features/files/browsers'
import { editorConnector, filesConnector, leaveFileTab, takeOverFileTab } from '@/features/files/connect'
import { copiesOf, type Copy } from '@/features/programs/copies'
import { useHosts } from '@/features/hosts/store'
import { agentTabs, type AgentTab } from '@/features/session/agent-tabs'
import { useConnectionStore, type Connection } from '@/features/session/connections'
import { focusedPaneOf, focusPane, takeKeysFor } from '@/features/session/focus'
import { paneTabIds } from '@/features/session/pane-tree'
import { useSessionStore } from '@/features/session/store'
import { setTabContents } from '@/features/session/tab-actions'
import type { Tab, TabType } from '@/features/session/types'
import {
  leaveTerminal,
  openTerminals,
  takeOverTerminal,
  terminalConnector,
} from '@/features/terminal/connect'
import type { TerminalSize } from '@/features/terminal/screen'
import { isQueueing } from '@/features/transfers/store'
import type { TabState, Travel } from '@/features/windows/hand-over'
import type { Connector } from '@/features/connecting/connector'

import { askBeforeLoss } from './close-question'

const connectors: Partial<Record<TabType, Connector>> = {
  ssh: terminalConnector,
  sftp: filesConnector,
  'file-editor': editorConnector,
}

const isConnecting = ({ id, status }: Tab) => status === 'connecting' || id in useLogins.getState().asked

/** Another window's page wouldn't know what was saved in another program since the upload under way began. */
const isUploading = ({ save }: Copy) => save?.state === 'uploading'

setTabContents({
  disconnect: tab => connectors[tab.type]?.disconnect(tab),
  reconnect: async tab => connectors[tab.type]?.reconnect(tab),
  isBusyHere: tab =>
    isConnecting(tab) ||
    getFile(tab.id)?.busy === 'saving' ||
    remoteBrowser(tab.id)?.getState().switching !== undefined ||
    (tab.sftpSessionId !== null &&
      (isQueueing(tab.sftpSessionId) || copiesOf(tab.sftpSessionId).some(isUploading))),
  askBeforeLoss,
  async runInTerminal(hostId, command) {
    const host = useHosts.getState().hosts.get(hostId)
    if (host) await openTerminals([host], command)
  },
})

interface State extends TabState {
  hadKeyboard: boolean
  connection: Connection | undefined
  size: TerminalSize | undefined
  file: PackedFile | undefined
  agent: AgentTab | undefined
}

export const travel: Travel<State> = {
  leave(tab, before) {
    const owner = Object.values(before.tabs).find(other => other.panes && paneTabIds(other).includes(tab.id))
    const { connections, clearTab } = useConnectionStore.getState()
    const state = {
      hadKeyboard: !owner || focusedPaneOf(owner) === tab.id,
      connection: connections[tab.id],
      size: tab.type === 'ssh' ? leaveTerminal(tab) : undefined,
      file: packFile(tab.id),
      agent: agentTabs.get(tab.id),
      hasUnsavedText: getFile(tab.id)?.isDirty ?? false,
    }
    clearTab(tab.id)
    closeFile(tab.id)
    if (tab.type === 'sftp') leaveFileTab(tab)
    return state
  },

  async arrive(tab, state, isHere) {
    if (state?.hadKeyboard) focusPane(tab.id)
    takeKeysFor(tab.id).catch(() => {}) // keystrokes that nobody takes are dropped after a while
    if (state?.agent) agentTabs.set(tab.id, state.agent)
    if (state?.connection) useConnectionStore.getState().putConnection(tab.id, state.connection)
    // The attempt to connect belongs to the page that the tab has left, and nobody would answer its questions any more.
    if (tab.status === 'connecting') await connectors[tab.type]?.abandon(tab)
    if (!isHere()) return
    // If an attempt was given up just now, the tab has its earlier session again, so its record is read anew.
    const now = useSessionStore.getState().getTab(tab.id) ?? tab
    if (tab.type === 'ssh') await takeOverTerminal(now, state?.size, isHere)
    if (tab.type === 'sftp') takeOverFileTab(tab)
    if (tab.type === 'file-editor') await (state?.file ? unpackFile(tab, state.file, isHere) : openTab(tab))
  },

  arriveLate: async (tab, { file }) => file && unpackFile(tab, file, () => getFile(tab.id) !== undefined),
}
