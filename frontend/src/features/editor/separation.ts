// Editors get a window of their own, unless the settings keep them beside terminals and file tabs.
import { callCommand, shell } from '@/bridge'
import { reportFailure } from '@/ui/notices'

import { bringForward, keepKeysFromNeighbour, put, windowBackground, withNewWindow } from '../session/moving'
import { useSessionStore } from '../session/store'
import type { Tab } from '../session/types'
import { useSettingsStore } from '../settings/settings-store'

const sessions = () => useSessionStore.getState()
const isEditor = ({ type }: Tab) => type === 'file-editor'

/** The id of another window that is there for editors. One without a tab is about to close. */
export const editorWindowId = () =>
  sessions()
    .getWindows()
    .find(
      ({ id, windowType, tabIds }) =>
        id !== null && id !== sessions().currentWindowId && windowType === 'file-editor' && tabIds.length > 0,
    )?.id

/** The editor tabs for which no window could be opened: they stay here, and aren't tried again. */
const stuck = new Set<string>()
let isSeparating = false

/** Keeps editors out of this window while it has terminals or files. Gives the function that ends this. */
export function keepEditorsApart(): () => void {
  const stops = [useSessionStore.subscribe(check), useSettingsStore.subscribe(check)]
  check()
  return () => stops.forEach(stop => stop())
}

function check() {
  const { _initialized: isLoaded, allowMixedTabs } = useSettingsStore.getState()
  if (!isLoaded || allowMixedTabs || isSeparating) return
  const tabs = sessions().getWindowSessionTabs(sessions().currentWindowId)
  const editors = tabs.filter(tab => isEditor(tab) && !stuck.has(tab.id))
  if (editors.length === 0 || !tabs.some(({ type }) => type === 'ssh' || type === 'sftp')) return
  isSeparating = true
  const moves = separate(editors)
  keepKeysFromNeighbour(moves)
  moves
    .catch(failure => {
      for (const { id } of editors) stuck.add(id)
      reportFailure('Could not open a window for the editor')(failure)
    })
    .finally(() => {
      isSeparating = false
      check()
    })
}

async function separate(editors: Tab[]) {
  const moved = editors.map(tab => ({ tab }))
  const known = editorWindowId()
  if (known) {
    await bringForward(known)
    for (const editor of moved) await put(editor, known)
  } else {
    await withNewWindow('file-editor', moved, openEditorWindow)
  }
  // With any other type, this window would go on taking editors that are dropped on it.
  if (sessions().getCurrentWindow()?.windowType !== 'connection') await sessions().setWindowType('connection')
}

async function openEditorWindow(windowId: string) {
  const { x, y } = await callCommand('plugin:window|outer_position', { label: shell().label })
  const scale = await callCommand('plugin:window|scale_factor', { label: shell().label })
  await callCommand('open_file_editor_window', {
    windowId,
    sourceX: x / scale,
    sourceY: y / scale,
    sourceWidth: innerWidth,
    sourceHeight: innerHeight,
    backgroundColor: windowBackground(),
  })
}
