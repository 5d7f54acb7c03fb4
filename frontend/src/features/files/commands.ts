import {
  Copy,
  Download,
  FilePen,
  FilePlus,
  FolderDown,
  FolderOpen,
  FolderPlus,
  RotateCw,
  Shield,
  TextCursorInput,
  Trash2,
  Upload,
} from 'lucide-react'

import type { MenuEntries, MenuItem } from '@/ui/menu'
import { reportFailure } from '@/ui/notices'

import { changeSetting, useSettingsStore } from '../settings/settings-store'
import { copyPaths, downloadTo, edit, open, transfer, uploadChosenFiles } from './actions'
import { stayingChoice, type Browser } from './browser'
import { withTargetModes } from './permissions-dialog'
import type { Entry } from './side'

export interface Question {
  kind: 'delete' | 'permissions'
  entries: readonly Entry[]
}

export interface Pane {
  browser: Browser
  /** The side beside it, once there is one. */
  other: Browser | undefined
  ask: (question: Question) => void
}

/** Brings the chosen rows into the folder that the other side shows. */
export function transferCommand({ browser, other }: Pane): MenuItem | undefined {
  if (!other) return undefined
  const isDownload = browser.getState().side.sessionId !== undefined
  return {
    label: isDownload ? 'Download' : 'Upload',
    icon: isDownload ? Download : Upload,
    shortcut: 'Ctrl+Enter',
    onSelect() {
      const [from, to] = [browser.getState(), other.getState()]
      if (to.path && !to.failure) transfer(from.side, stayingChoice(from), to.side, to.path)
    },
  }
}

/** What can be done with the chosen rows now. Menu and keys both go by it. */
export function rowCommands(pane: Pane): MenuEntries {
  const { browser, ask } = pane
  const state = browser.getState()
  const { side, focused } = state
  const { sessionId } = side
  const entries = stayingChoice(state)
  const entry = entries.find(({ name }) => name === focused) ?? entries[0]
  if (!entry) return []
  return [
    { label: 'Open', icon: FolderOpen, shortcut: 'Enter', onSelect: () => void open(browser, entry) },
    !entry.isDir && { label: 'Edit', icon: FilePen, shortcut: 'F4', onSelect: () => edit(side, entry.path) },
    'line',
    transferCommand(pane),
    sessionId !== undefined && {
      label: 'Download to …',
      icon: FolderDown,
      onSelect: () => downloadTo(sessionId, entries).catch(reportFailure('Could not download')),
    },
    'line',
    {
      label: 'Rename',
      icon: TextCursorInput,
      shortcut: 'F2',
      onSelect: () => browser.beginNaming({ kind: 'rename', entry }),
    },
    sessionId !== undefined && {
      label: 'Permissions',
      icon: Shield,
      onSelect: () =>
        withTargetModes(sessionId, entries)
          .then(entries => ask({ kind: 'permissions', entries }))
          .catch(reportFailure('Could not read the permissions')),
    },
    {
      label: 'Copy path',
      icon: Copy,
      onSelect: () => copyPaths(entries).catch(reportFailure('Could not copy to the clipboard')),
    },
    'line',
    {
      label: 'Delete',
      icon: Trash2,
      shortcut: 'Delete',
      danger: true,
      onSelect: () => ask({ kind: 'delete', entries }),
    },
  ]
}

/** What can be done in the folder now. */
export function folderCommands(browser: Browser): MenuEntries {
  const { side, path, failure } = browser.getState()
  const { sessionId } = side
  const { showHiddenFiles } = useSettingsStore.getState()
  const disabled = !path || failure !== undefined
  return [
    { label: 'New file', icon: FilePlus, disabled, onSelect: () => browser.beginNaming({ kind: 'file' }) },
    {
      label: 'New folder',
      icon: FolderPlus,
      shortcut: 'F7',
      disabled,
      onSelect: () => browser.beginNaming({ kind: 'folder' }),
    },
    sessionId !== undefined && {
      label: 'Upload files …',
      icon: Upload,
      disabled,
      onSelect: () => uploadChosenFiles(sessionId, path).catch(reportFailure('Could not upload')),
    },
    'line',
    { label: 'Read again', icon: RotateCw, shortcut: 'F5', onSelect: () => void browser.readAgain() },
    {
      label: 'Hidden files',
      shortcut: 'Ctrl+H',
      checked: showHiddenFiles,
      onSelect: () => void changeSetting('showHiddenFiles', !showHiddenFiles),
    },
  ]
}

export function commandFor(commands: MenuEntries, keys: string): (() => void) | undefined {
  const items = commands.filter(command => typeof command === 'object' && command !== null)
  return items.find(({ shortcut, disabled }) => shortcut === keys && !disabled)?.onSelect
}
