import { create } from 'zustand'

import { emitEvent, errorText, listenEvent } from '@/bridge'
import { reportFailure, toast } from '@/ui/notices'

import { useAccount } from '../account/store'
import { nameOf, parentOf } from '../files/paths'
import { getSession, noteFailure, readAgain } from '../files/store'
import { useSessionStore } from '../session/store'
import type { Tab } from '../session/types'
import { changeSince, readText, stampOf, writeText, type Place, type Stamp } from './places'
import type { Sheet } from './sheet'

export interface EditorFile extends Place {
  /** Once the file was read. */
  sheet?: Sheet
  stamp: Stamp
  isDirty: boolean
  busy?: 'loading' | 'saving'
  failure?: { of: 'loading' | 'saving'; text: string }
  /** What a save found on the server; it waits for an answer. */
  question?: 'changed' | 'gone'
  /** Another editor has saved the file while this one held changes. */
  isBehind?: boolean
}

/** The open files of this window, by their tabs. */
export const useFileEditorStore = create<{ files: Readonly<Record<string, EditorFile>> }>(() => ({
  files: {},
}))

/** In place of a tab's id: a local file opens in a dialog, as a tab could leave for a window that may not write it. */
export const localFileId = 'local'

const sessions = () => useSessionStore.getState()
const openFiles = () => Object.entries(useFileEditorStore.getState().files)

export const getFile = (id: string): EditorFile | undefined => useFileEditorStore.getState().files[id]

/** Opens a tab for a file of a server, or shows the one that it has. */
export function openFile({ sessionId, remotePath }: { sessionId: string; remotePath: string }) {
  const wanted = `${sessionId} ${remotePath}`
  if (opening.has(wanted)) return
  opening.add(wanted)
  void showTab(sessionId, remotePath)
    .catch(reportFailure('Could not open the file'))
    .finally(() => opening.delete(wanted))
}

const opening = new Set<string>()

async function showTab(sessionId: string, remotePath: string) {
  const session = getSession(sessionId)
  const known = sessions()
    .getCurrentWindowTabs()
    .find(({ metadata }) => metadata.fileSessionId === sessionId && metadata.remotePath === remotePath)
  const tab =
    known ??
    (await sessions().createTab({
      title: nameOf(remotePath),
      type: 'file-editor',
      status: 'connected',
      hostId: session?.hostId,
      hostname: session?.info.hostname,
      username: session?.info.username,
      port: session?.info.port,
      fileSessionId: sessionId,
      remotePath,
    }))
  await sessions().setActiveTab(tab.id)
}

/** Reads the file of a tab when that first shows, also in a page that was loaded again. */
export function openTab({ id, metadata: { fileSessionId, remotePath } }: Tab) {
  if (fileSessionId && remotePath) open(id, { sessionId: fileSessionId, path: remotePath })
}

export const openLocalFile = (path: string) => open(localFileId, { path })

function open(id: string, place: Place) {
  if (getFile(id)) return
  const file = { ...place, stamp: null, isDirty: false }
  useFileEditorStore.setState(({ files }) => ({ files: { ...files, [id]: file } }))
  void load(id)
}

export function closeFile(id: string) {
  getFile(id)?.sheet?.view.destroy()
  useFileEditorStore.setState(({ files: { [id]: _, ...files } }) => ({ files }))
}

function change(id: string, part: Partial<EditorFile>) {
  const file = getFile(id)
  if (file) useFileEditorStore.setState(({ files }) => ({ files: { ...files, [id]: { ...file, ...part } } }))
}

function fail(id: string, { sessionId }: Place, of: 'loading' | 'saving', failure: unknown) {
  const text = errorText(failure)
  change(id, { busy: undefined, failure: { of, text } })
  if (sessionId) noteFailure(sessionId, text)
}

/** Reads the file, in place of the text that the editor holds. */
export async function load(id: string) {
  const file = getFile(id)
  if (!file || file.busy) return
  change(id, { busy: 'loading', failure: undefined, question: undefined })
  const before = file.sheet?.view.state.doc
  const isStillOpen = () => getFile(id)?.path === file.path && getFile(id)?.busy === 'loading'
  try {
    // The stamp comes first: a change between the two then leads to a question, not to a loss.
    const stamp = await stampOf(file)
    const [content, { Sheet }] = await Promise.all([readText(file), import('./sheet')])
    if (!isStillOpen()) return
    // Somebody has typed while it was on its way.
    if (file.sheet?.view.state.doc !== before) return change(id, { busy: undefined, isBehind: true })

    const onDirty = (isDirty: boolean) => isDirty !== getFile(id)?.isDirty && change(id, { isDirty })
    file.sheet?.load(content)
    const sheet = file.sheet ?? new Sheet(file.path, content, onDirty)
    change(id, { sheet, stamp, busy: undefined, isBehind: false })
  } catch (failure) {
    if (isStillOpen()) fail(id, file, 'loading', failure)
  }
}

/** Saves that were asked for while another one was on its way. */
const savesToCome = new Set<string>()

/** A file without changes isn't written. Unless told to overwrite, it stops at a file that has changed. */
export async function save(id: string, { overwrite = false } = {}) {
  const file = getFile(id)
  if (file?.busy === 'saving') savesToCome.add(id)
  if (!file?.sheet || file.busy || !(file.isDirty || overwrite)) return
  const { sheet, sessionId, path } = file
  const version = sheet.version()
  const user = useAccount.getState().account?.userId
  change(id, { busy: 'saving', failure: undefined, question: undefined })
  try {
    const question = overwrite ? undefined : await changeSince(file.stamp, file)
    if (question) return change(id, { busy: undefined, question })
    await writeText(file, version.content)
    const stamp = await stampOf(file).catch(() => null)
    if (getFile(id)?.sheet === sheet) {
      sheet.markSaved(version)
      change(id, { stamp, busy: undefined, isBehind: false })
    }
    readAgain({ folder: parentOf(path), ...(sessionId ? { sessionId } : { local: true }) })
    if (sessionId) announceSave({ sessionId, remotePath: path, originTabId: id })
    if (savesToCome.delete(id)) void save(id)
  } catch (failure) {
    if (getFile(id)?.sheet === sheet) fail(id, file, 'saving', failure)
    else if (useAccount.getState().account?.userId === user)
      reportFailure(`Could not save ${nameOf(path)}`)(failure)
    // Its name is not for whoever sees the window after the account was locked.
    else toast.error('Could not save a file')
  } finally {
    savesToCome.delete(id)
  }
}

export const dropQuestion = (id: string) => change(id, { question: undefined })

interface SavedFile {
  sessionId: string
  remotePath: string
  originTabId: string
}

function announceSave(saved: SavedFile) {
  emitEvent('sftp://file-saved', saved).catch(failure =>
    console.error('[Editor] Could not announce the save:', failure),
  )
}

function onFileSaved({ sessionId, remotePath, originTabId }: SavedFile) {
  const hostId = sessions().getTab(originTabId)?.hostId
  for (const [id, file] of openFiles()) {
    const isSameHost = file.sessionId === sessionId || (hostId && sessions().getTab(id)?.hostId === hostId)
    if (id === originTabId || file.path !== remotePath || !isSameHost) continue
    if (file.isDirty) change(id, { isBehind: true })
    else void load(id)
  }
}

let isListening = false

/** Once a page, also when it is called again. */
export function initFileSavedListener() {
  if (isListening) return
  isListening = true
  listenEvent('sftp://file-saved', ({ payload }) => onFileSaved(payload)).catch(failure =>
    console.error('[Editor] Could not listen for saved files:', failure),
  )
  useSessionStore.subscribe(({ state }) => {
    for (const [id] of openFiles()) if (id !== localFileId && !state.tabs[id]) closeFile(id)
  })
  useAccount.subscribe(({ account }, before) => {
    if (account?.userId !== before.account?.userId) for (const [id] of openFiles()) closeFile(id)
  })
}

/** The editors of a session that has ended go on with the one that took its place. Their texts stay. */
export function followSession(oldId: string, newId: string) {
  for (const { id, metadata } of sessions().getTabs()) {
    if (metadata.fileSessionId !== oldId) continue
    change(id, { sessionId: newId, failure: undefined })
    if (!getFile(id)?.sheet) void load(id)
    sessions()
      .updateTab(id, { metadata: { fileSessionId: newId } })
      .catch(reportFailure('Could not reconnect the editor'))
  }
}
