import { create } from 'zustand'

import { callCommand, emitEvent, errorText, listenEvent, until } from '@/bridge'
import type { SftpSessionInfo } from '@/bridge/commands.gen'
import { changeMeanwhile, hasWrittenPart, meansUnanswered } from '@/bridge/failure-texts'
import { reportFailure, toast } from '@/ui/notices'

import { openUserId, useAccount } from '../account/store'
import { writeToCopies } from '../programs/copies'
import { nameOf, parentOf } from '../sftp/paths'
import { getSession, noteFailure, readAgain, useFileSessions } from '../sftp/store'
import { sessionCommands } from '../session/commands'
import { bringForward } from '../session/moving'
import { useSessionStore } from '../session/store'
import type { Tab } from '../session/types'
import { useSettingsStore } from '../settings/settings-store'
import { readText, stampOf, writeText, type Place } from '../sftp/places'
import { editorWindowId } from './separation'
import type { PackedText, TextBuffer, Version } from './text-buffer'

export interface EditorFile extends Place {
  /** Once the file was read. */
  buffer?: TextBuffer
  isDirty: boolean
  busy?: 'loading' | 'saving'
  /** A save that has failed is made again with the text of that time, and not with what was typed since. */
  failure?: { of: 'loading' | 'saving'; text: string; unsent?: Version }
  /** What has happened to the file elsewhere, as a save found: the save waits for the person's answer. */
  question?: 'changed' | 'gone'
  /** Another editor has saved the file while this one held changes. */
  isBehind?: boolean
  /** Whether its session was root when the file was read or saved last. */
  wasRoot?: boolean
}

/** The open files of this window, by their tabs. */
export const useFileEditorStore = create<{ files: Readonly<Record<string, EditorFile>> }>(() => ({
  files: {},
}))

/** The id of a local file, which opens in a dialog: a tab could be moved to a window that may not write the file. */
export const localFileId = 'local'

const sessions = () => useSessionStore.getState()
const openFiles = () => Object.entries(useFileEditorStore.getState().files)

export const getFile = (id: string): EditorFile | undefined => useFileEditorStore.getState().files[id]

export const unsavedFiles = () => openFiles().flatMap(([, file]) => (file.isDirty ? file : []))

/** The ids of the files with changes, among these or of this window. */
export const unsavedIds = (among = openFiles().map(([id]) => id)) => among.filter(id => getFile(id)?.isDirty)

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

/** Whether a file of the session is on its way to a tab: its editor keeps the session open, as it does with one. */
export const isOpening = (sessionId: string) =>
  [...opening].some(wanted => wanted.startsWith(`${sessionId} `))

async function showTab(sessionId: string, path: string) {
  const session = getSession(sessionId)
  const remotePath = await callCommand('sftp_resolve_link', { sessionId, path })
  const { allowMixedTabs } = useSettingsStore.getState()
  const known = sessions()
    .getTabs()
    .find(({ metadata }) => metadata.fileSessionId === sessionId && metadata.remotePath === remotePath)
  if (!known && allowMixedTabs && sessions().getCurrentWindow()?.windowType === 'connection')
    await sessions().setWindowType('mixed')
  const tab =
    known ??
    (await sessions().createTab({
      windowId: allowMixedTabs ? undefined : editorWindowId(),
      title: nameOf(path), // as the person has seen it; the server chooses the other one
      type: 'file-editor',
      status: 'connected',
      hostId: session?.hostId,
      hostname: session?.info.hostname,
      username: session?.info.username,
      port: session?.info.port,
      privilegeMode: session?.info.privilegeMode,
      fileSessionId: sessionId,
      remotePath,
    }))
  const window = sessions().getWindowOf(tab.id)
  const isHere = window?.id === sessions().currentWindowId
  // A new editor that may not stand beside terminals is on its way to a window of its own.
  if (!window || (isHere && !known && !allowMixedTabs)) return
  await sessionCommands.setActiveTab(window.id, tab.id)
  // This fails for a window that is still being built, which gets the focus anyway.
  if (!isHere) await bringForward(window.id).catch(() => {})
}

/** Reads the file of a tab when that first shows, also in a page that was loaded again. */
export function openTab({ id, metadata: { fileSessionId, remotePath } }: Tab) {
  if (fileSessionId && remotePath) open(id, { sessionId: fileSessionId, path: remotePath })
}

export const openLocalFile = (path: string) => open(localFileId, { path })

function open(id: string, place: Place) {
  if (getFile(id)) return
  const file = { ...place, isDirty: false }
  useFileEditorStore.setState(({ files }) => ({ files: { ...files, [id]: file } }))
  void load(id)
}

/** An editor on its way to another window. */
export interface PackedFile extends Pick<EditorFile, 'isBehind' | 'failure'> {
  text: PackedText
}

/** Gives nothing while the file hasn't been read yet. */
export function packFile(id: string): PackedFile | undefined {
  const { buffer, isBehind, failure } = getFile(id) ?? {}
  return buffer && { text: buffer.pack(), isBehind, failure }
}

export async function unpackFile({ id }: Tab, { text, ...packed }: PackedFile, isWanted: () => boolean) {
  const { TextBuffer } = await import('./text-buffer')
  const { fileSessionId: sessionId, remotePath: path } = sessions().getTab(id)?.metadata ?? {}
  if (!isWanted() || !sessionId || !path) return
  const { buffer: typedInto, isDirty, busy } = getFile(id) ?? {}
  // When the text comes late, somebody may have typed here already. Undoing brings that back.
  const kept = isDirty && busy !== 'saving' ? typedInto : undefined
  if (kept) kept.load(text.content)
  else closeFile(id)
  const buffer = kept ?? new TextBuffer(path, text.content, isDirty => setDirty(id, isDirty))
  const file = { ...packed, sessionId, path, buffer, isDirty: false }
  useFileEditorStore.setState(({ files }) => ({ files: { ...files, [id]: file } }))
  buffer.unpack(text)
}

const setDirty = (id: string, isDirty: boolean) => isDirty !== getFile(id)?.isDirty && change(id, { isDirty })

export function closeFile(id: string) {
  getFile(id)?.buffer?.view.destroy()
  useFileEditorStore.setState(({ files: { [id]: _, ...files } }) => ({ files }))
}

function change(id: string, part: Partial<EditorFile>) {
  const file = getFile(id)
  if (file) useFileEditorStore.setState(({ files }) => ({ files: { ...files, [id]: { ...file, ...part } } }))
}

function fail(
  id: string,
  { sessionId, buffer }: EditorFile,
  of: 'loading' | 'saving',
  failure: unknown,
  unsent?: Version,
) {
  const text = errorText(failure)
  change(id, { busy: undefined, failure: { of, text, unsent } })
  if (hasWrittenPart(text) && unsent) buffer?.noteWritten(unsent, null) // half a save may be replaced unasked
  if (sessionId) noteFailure(sessionId, text)
}

/** Where a file lies now: it can have been replaced by a link since it was opened, as deployments do. */
const pathOf = async ({ sessionId, path }: Place) =>
  sessionId ? callCommand('sftp_resolve_link', { sessionId, path }).catch(() => path) : path

/** The editor's text is now that of the file at this path. */
function settle(id: string, part: { path: string; buffer: TextBuffer }) {
  change(id, { ...part, busy: undefined, isBehind: false, wasRoot: isRoot(id) })
  const { path: remotePath } = part
  const before = sessions().getTab(id)?.metadata.remotePath
  if (before && before !== remotePath)
    sessions().updateTab(id, { metadata: { remotePath } }).catch(reportFailure('Could not update the tab'))
}

const isRoot = (id: string) => sessions().getTab(id)?.metadata.privilegeMode === 'elevated'

/** Reads the file, in place of the text that the editor holds. */
export async function load(id: string) {
  const file = getFile(id)
  if (!file || file.busy) return
  change(id, { busy: 'loading', failure: undefined, question: undefined })
  const before = file.buffer?.view.state.doc
  const isStillOpen = () => getFile(id)?.path === file.path && getFile(id)?.busy === 'loading'
  try {
    const [content, path, { TextBuffer }] = await Promise.all([
      readText(file),
      pathOf(file),
      import('./text-buffer'),
    ])
    const stamp = await stampOf(content)
    if (!isStillOpen()) return
    // Somebody has typed while the file was being read. Their text stays, and the editor offers to load the file again.
    if (file.buffer?.view.state.doc !== before) return change(id, { busy: undefined, isBehind: true })

    file.buffer?.load(content)
    const buffer = file.buffer ?? new TextBuffer(file.path, content, isDirty => setDirty(id, isDirty))
    buffer.stamp = stamp
    settle(id, { path, buffer })
  } catch (failure) {
    if (isStillOpen()) fail(id, file, 'loading', failure)
  }
}

/** Saves that were asked for while another one was on its way. */
const savesToCome = new Set<string>()

/** Writes changed text. Unless told to overwrite, it asks when somebody else has changed the file too. */
export async function save(
  id: string,
  { overwrite = false, unsent }: { overwrite?: boolean; unsent?: Version } = {},
) {
  const file = getFile(id)
  if (file?.busy === 'saving') savesToCome.add(id)
  if (!file?.buffer || file.busy || !(file.isDirty || overwrite)) return
  const { buffer, sessionId } = file
  let { path } = file
  const version = unsent ?? buffer.version()
  const user = openUserId()
  change(id, { busy: 'saving', failure: undefined, question: undefined })
  try {
    if (overwrite) path = await pathOf(file)
    const stamp = await writeText({ sessionId, path }, version.content, overwrite ? null : version.stamp)
    if (getFile(id)?.buffer === buffer) {
      buffer.markSaved(version)
      buffer.noteWritten(version, stamp)
      settle(id, { path, buffer })
    }
    if (sessionId) announceSave({ sessionId, remotePath: path, originTabId: id })
    else readAgain({ folder: parentOf(path), local: true })
    if (sessionId)
      writeToCopies(sessionId, path, version.content).catch(
        reportFailure('Could not update the file in the other program'),
      )
    if (savesToCome.delete(id)) void save(id)
  } catch (failure) {
    const question = changeMeanwhile(errorText(failure))
    if (getFile(id)?.buffer === buffer && question) change(id, { busy: undefined, question })
    else if (getFile(id)?.buffer === buffer) fail(id, file, 'saving', failure, version)
    else if (openUserId() === user) reportFailure(`Could not save ${nameOf(path)}`)(failure)
    // The file's name is not for whoever sees the window after the account was locked.
    else toast.error('Could not save a file')
  } finally {
    savesToCome.delete(id)
  }
}

/** False if a text isn't saved. Its editor shows then, and says why. */
export async function saveAll(ids: readonly string[]): Promise<boolean> {
  await Promise.all(ids.map(id => save(id)))
  // A save that was under way already is followed by another one for what was typed since.
  while (isSaving(ids)) await savesUnderWayIn(ids)
  const [unsaved] = unsavedIds([...ids])
  if (unsaved && unsaved !== localFileId) await sessions().setActiveTab(unsaved)
  return !unsaved
}

const isSaving = (ids: readonly string[]) => ids.some(id => getFile(id)?.busy === 'saving')

/** The longest that somebody who closes an editor waits for its save. */
const patience = 3000

/**
 * Waits while these editors save, so that nobody is asked about a text that is about to be safe. Gives nothing when none
 * of them does.
 */
export function savesUnderWayIn(ids: readonly string[]): Promise<void> | undefined {
  if (!isSaving(ids)) return undefined
  return until(useFileEditorStore, () => !isSaving(ids), patience)
}

export const dropQuestion = (id: string) => change(id, { question: undefined })

interface SavedFile {
  sessionId: string
  remotePath: string
  /** Null after a save in another program. */
  originTabId: string | null
}

function announceSave(saved: SavedFile) {
  emitEvent('sftp://file-saved', saved).catch(failure =>
    console.error('[Editor] Could not announce the save:', failure),
  )
}

function onFileSaved({ sessionId, remotePath, originTabId }: SavedFile) {
  const origin = originTabId
    ? sessions().getTab(originTabId)
    : sessions()
        .getTabs()
        .find(tab => tab.sftpSessionId === sessionId)
  const hostId = origin?.hostId
  for (const [id, session] of Object.entries(useFileSessions.getState().sessions))
    if (id === sessionId || session.hostId === hostId)
      readAgain({ sessionId: id, folder: parentOf(remotePath) })
  for (const [id, file] of openFiles()) {
    const isSameHost = file.sessionId === sessionId || (hostId && sessions().getTab(id)?.hostId === hostId)
    if (id === originTabId || file.path !== remotePath || !isSameHost) continue
    if (file.isDirty) change(id, { isBehind: true })
    else void load(id)
  }
}

let isListening = false

/** Further calls in the same page do nothing. */
export function initFileSavedListener() {
  if (isListening) return
  isListening = true
  listenEvent('sftp://file-saved', ({ payload }) => onFileSaved(payload)).catch(failure =>
    console.error('[Editor] Could not listen for saved files:', failure),
  )
  useSessionStore.subscribe(({ state }) => {
    for (const [id, file] of openFiles()) {
      const tab = state.tabs[id]
      if (tab) followRecord(tab, file)
      else if (id !== localFileId) closeFile(id)
    }
  })
  useAccount.subscribe(({ account }, before) => {
    if (account?.userId !== before.account?.userId) for (const [id] of openFiles()) closeFile(id)
  })
}

/**
 * An editor saves through the session that its tab's record names: another editor, a file tab or another window can have
 * connected anew. A save that failed with the last connection is made again.
 */
function followRecord({ id, metadata: { fileSessionId } }: Tab, { sessionId, buffer, failure }: EditorFile) {
  if (!fileSessionId || fileSessionId === sessionId) return
  const isRefusal = failure && !meansUnanswered(failure.text)
  change(id, { sessionId: fileSessionId, failure: isRefusal ? failure : undefined })
  if (!buffer) void load(id)
  else if (failure?.of === 'saving' && !isRefusal) void save(id, { unsent: failure.unsent })
}

/** Editors that used a session that has ended go on with the new one, and keep their texts. */
export function followSession(
  tabs: readonly Tab[],
  oldId: string,
  { sessionId, privilegeMode }: SftpSessionInfo,
) {
  for (const { id, metadata } of tabs)
    if (metadata.fileSessionId === oldId)
      sessions()
        .updateTab(id, { metadata: { fileSessionId: sessionId, privilegeMode } })
        .catch(reportFailure('Could not reconnect the editor'))
}
