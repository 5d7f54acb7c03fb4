import {
  AppWindow,
  ClipboardPaste,
  Copy,
  Download,
  FilePen,
  FilePlus,
  FolderDown,
  FolderOpen,
  FolderPlus,
  PackageOpen,
  PackagePlus,
  RotateCw,
  Shield,
  ShieldAlert,
  ShieldOff,
  TextCursorInput,
  Trash2,
  Upload,
} from 'lucide-react'

import type { MenuEntries, MenuItem } from '@/ui/menu'
import { reportFailure } from '@/ui/notices'

import { copiesOf } from '../programs/copies'
import { changeSetting, useSettingsStore } from '../settings/settings-store'
import {
  canEdit,
  chooseProgram,
  chosenFiles,
  copiedFiles,
  copyPaths,
  downloadTo,
  edit,
  open,
} from './actions'
import { isArchive, whyNotPackable, whyNotReadable } from './archive-names'
import { extract } from './archives'
import { stayingChoice, writableFolder, type Browser } from './browser'
import { openingTerminal, runningInTerminal } from './in-terminal'
import { withTargetModes } from './permissions-dialog'
import { switchOffered, switchPrivilege } from './privilege'
import { send } from './sending'
import { thisComputer, type Entry } from './side'

export type Question =
  | { kind: 'delete' | 'permissions' | 'archive'; entries: readonly Entry[] }
  | { kind: 'program'; entry: Entry; saved: string | undefined }
  | { kind: 'password'; asker: Element | null }
  | { kind: 'copies' }

export interface Pane {
  browser: Browser
  /** The browser of the other side, once there is one. */
  other: Browser | undefined
  ask: (question: Question) => void
}

/** Begins one in the folder that shows, or in the one that is on its way. */
const beginNew = (browser: Browser, kind: 'file' | 'folder') =>
  browser.inTurn(() => {
    if (writableFolder(browser.getState())) browser.beginNaming({ kind })
  }, browser.arrival)

/**
 * Brings the chosen rows into the folder that the other side shows. Single members of an archive can't be extracted, so
 * there is none there.
 */
export function transferCommand(
  { browser, other }: Pane,
  findChosen = browser.chosenAhead,
): MenuItem | undefined {
  const { side, archive } = browser.getState()
  if (!other || archive) return undefined
  const isDownload = side.sessionId !== undefined
  return {
    label: isDownload ? 'Download' : 'Upload',
    icon: isDownload ? Download : Upload,
    shortcut: 'Ctrl+Enter',
    disabled: other.getState().archive !== undefined,
    onSelect: () =>
      browser.inTurn(() => {
        const { entries, areGiven } = findChosen()
        void send(browser.getState().side, entries, { browser: other }, areGiven)
      }, browser.arrival),
  }
}

export function privilegeCommand({ browser, ask }: Pane): MenuItem | undefined {
  const offered = switchOffered(browser.getState().side.sessionId)
  return (
    offered && {
      label: offered === 'drop' ? 'Drop root' : 'Elevate to root',
      icon: offered === 'drop' ? ShieldOff : ShieldAlert,
      shortcut: 'F9',
      onSelect() {
        const asker = document.activeElement
        void switchPrivilege(browser, () => ask({ kind: 'password', asker }))
      },
    }
  )
}

/** Greyed out where the server lacks a tool, and says which. */
const unless = (lack: string | undefined, item: MenuItem): MenuItem => ({
  ...item,
  disabled: !!lack,
  hint: lack,
})

/**
 * The keys of the commands below, and what each waits for. Only then is it known which commands there are. What is sent
 * waits for its name by itself, for longer than keys do.
 */
export const rowKeys: Readonly<Record<string, 'arrival' | 'arrivalOfChosen'>> = {
  Enter: 'arrivalOfChosen',
  F4: 'arrivalOfChosen',
  'Shift+F4': 'arrivalOfChosen',
  'Ctrl+Enter': 'arrival',
  F2: 'arrivalOfChosen',
  Delete: 'arrivalOfChosen',
}

/** What can be done with the chosen rows now. Menu and keys both go by it. */
export function rowCommands(pane: Pane): MenuEntries {
  const { browser, ask } = pane
  const state = browser.getState()
  const { side, focused, archive, tools } = state
  const { sessionId } = side
  const entries = stayingChoice(state)
  const entry = entries.find(({ name }) => name === focused) ?? entries[0]
  if (!entry) return []
  const openIt = {
    label: 'Open',
    icon: FolderOpen,
    shortcut: 'Enter',
    onSelect: () => void open(pane, entry),
  }
  const copyPath = {
    label: 'Copy path',
    icon: Copy,
    onSelect: () => copyPaths(entries).catch(reportFailure('Could not copy to the clipboard')),
  }
  if (archive)
    return [
      openIt,
      copyPath,
      { label: 'Extract archive', icon: PackageOpen, onSelect: () => void extract(browser, [archive]) },
    ]
  const archives = entries.every(isArchive) ? entries : []
  const chosen = browser.chosenAhead()
  return [
    openIt,
    !entry.isDir &&
      canEdit(side) && {
        label: 'Edit',
        icon: FilePen,
        shortcut: 'F4',
        onSelect: () => edit(pane, entry),
      },
    !entry.isDir &&
      sessionId !== undefined && {
        label: 'Open with…',
        icon: AppWindow,
        shortcut: 'Shift+F4',
        onSelect: () => chooseProgram(pane, entry),
      },
    entry.isDir ? openingTerminal(side, entry.path) : runningInTerminal(side, entry),
    'line',
    transferCommand(pane, () => chosen),
    sessionId !== undefined && {
      label: 'Download to…',
      icon: FolderDown,
      onSelect: () => downloadTo(sessionId, entries).catch(reportFailure('Could not download')),
    },
    archives.length > 0 &&
      unless(archives.map(({ name }) => whyNotReadable(tools, name)).find(Boolean), {
        label: 'Extract',
        icon: PackageOpen,
        onSelect: () =>
          void extract(
            browser,
            archives.map(({ path }) => path),
          ),
      }),
    unless(whyNotPackable(tools, 'zip') && whyNotPackable(tools, 'tar.gz'), {
      label: 'New archive…',
      icon: PackagePlus,
      onSelect: () => ask({ kind: 'archive', entries }),
    }),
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
    copyPath,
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
export function folderCommands(pane: Pane): MenuEntries {
  const { browser, ask } = pane
  const { side, path, archive } = browser.getState()
  const { sessionId } = side
  const { showHiddenFiles } = useSettingsStore.getState()
  const disabled = !writableFolder(browser.getState())
  const bring = (files: ReturnType<typeof chosenFiles>) =>
    send(thisComputer, files, { browser }).catch(reportFailure('Could not upload'))
  return [
    {
      label: 'New file',
      icon: FilePlus,
      disabled,
      onSelect: () => beginNew(browser, 'file'),
    },
    {
      label: 'New folder',
      icon: FolderPlus,
      shortcut: 'F7',
      disabled,
      onSelect: () => beginNew(browser, 'folder'),
    },
    sessionId !== undefined && {
      label: 'Upload files…',
      icon: Upload,
      disabled,
      onSelect: () => bring(chosenFiles()),
    },
    sessionId !== undefined && {
      label: 'Paste files',
      icon: ClipboardPaste,
      shortcut: 'Ctrl+V',
      disabled,
      onSelect: () => bring(copiedFiles()),
    },
    'line',
    !archive && openingTerminal(side, path),
    { label: 'Read again', icon: RotateCw, shortcut: 'F5', onSelect: () => void browser.readAgain() },
    {
      label: 'Hidden files',
      shortcut: 'Ctrl+H',
      checked: showHiddenFiles,
      onSelect: () => void changeSetting('showHiddenFiles', !showHiddenFiles),
    },
    'line',
    sessionId !== undefined &&
      copiesOf(sessionId).length > 0 && {
        label: 'Open in other programs',
        icon: AppWindow,
        onSelect: () => ask({ kind: 'copies' }),
      },
    privilegeCommand(pane),
  ]
}

export function commandFor(commands: MenuEntries, keys: string): (() => void) | undefined {
  const items = commands.filter(command => typeof command === 'object' && command !== null)
  return items.find(({ shortcut, disabled }) => shortcut === keys && !disabled)?.onSelect
}
