// The files of servers that are open in other programs. The back end watches their local copies until the session is
// closed, and tells of each save; the window that has the session's tab uploads it.
import { create } from 'zustand'

import { AccountChangedError, callCommand, emitEvent, errorText, listenEvent } from '@/bridge'
import type { ActiveWatcher, FileWatcherChangedPayload } from '@/bridge/commands.gen'
import { changeMeanwhile, meansNoRight, wasSavedMeanwhile } from '@/bridge/failure-texts'
import { reportFailure, toast } from '@/ui/notices'
import { counted, listed } from '@/ui/words'

import { openUserId } from '../account/store'
import { useSessionStore } from '../session/store'
import type { Tab } from '../session/types'
import { nameOf, parentOf } from '../sftp/paths'
import { askForRoot, noLongerRoot, tellOfRoot } from '../sftp/root-wish'
import { askServer, bringBack, closeSession, getSession, readAgain } from '../sftp/store'
import { programName } from './associations'
import { uploadCopy } from './upload'

export interface Copy extends ActiveWatcher {
  /** How its last save stands; nothing before the first. */
  save?: { state: 'uploading' } | { state: 'saved'; at: number } | Failure
  /** Its program has ended: the row stays only for a save that isn't on the server. */
  hasEnded?: boolean
  /** Its program was killed while it saved, and the back end watches it no longer. */
  isCutOff?: boolean
  startedAt?: number
  /** Whether the session was root when the program got the file. */
  wasRoot?: boolean
}

interface Failure {
  state: 'failed'
  reason: string
  /** The save would have replaced what somebody else has changed on the server. */
  isOutdated: boolean
  /** The login may not write the file, but root may. */
  needsRoot: boolean
}

/** The copies by the ids of their watchers. */
export const useCopies = create<{ copies: Readonly<Record<string, Copy>> }>(() => ({ copies: {} }))

export const allCopies = () => Object.values(useCopies.getState().copies)
const getCopy = (watchId: string): Copy | undefined => useCopies.getState().copies[watchId]

export const isUnsent = ({ save }: Copy) => save?.state === 'uploading' || save?.state === 'failed'

/** The copies whose last save isn't on the server, of one session or of all. */
export const unsentCopies = (sessionId?: string) =>
  allCopies().filter(copy => isUnsent(copy) && (!sessionId || copy.sessionId === sessionId))

export const copiesOf = (sessionId: string) => allCopies().filter(copy => copy.sessionId === sessionId)

/**
 * The watch ids of the copies that programs still have which velith has started. Somebody may be typing there, and not
 * have saved yet.
 */
export const copiesInUse = async (): Promise<readonly string[]> =>
  allCopies().length > 0 ? callCommand('sftp_list_copies_in_use').catch(() => []) : []

const told = new WeakSet<object>()

/**
 * Of these copies the ones that their programs are likely to save again: those in use, and those that were saved. Of the
 * latter each save counts once: otherwise a program that hands its files to a window which is always open would have the
 * person told of them at each closing.
 */
export async function takeOpen(copies: readonly Copy[]) {
  const inUse = await copiesInUse()
  const isUntold = ({ save }: Copy) => save?.state === 'saved' && !told.has(save)
  const open = copies.filter(copy => !isUnsent(copy) && (inUse.includes(copy.watchId) || isUntold(copy)))
  for (const { save } of open) if (save) told.add(save)
  return open
}

/** What programs have saved beside these copies, such as a drawing in a format of their own. Nobody uploads that. */
export const savedBeside = async (copies: readonly Copy[]) => {
  const list = ({ watchId }: Copy) => callCommand('sftp_list_files_beside', { watchId }).catch(() => [])
  return (await Promise.all(copies.map(list))).flat()
}

/** Forgets all copies when the vault closes: the back end removes the files itself. */
export const forgetCopies = () => useCopies.setState({ copies: {} })

const isRoot = (sessionId: string) => getSession(sessionId)?.info.privilegeMode === 'elevated'

const put = (copy: Copy) =>
  useCopies.setState(({ copies }) => ({ copies: { ...copies, [copy.watchId]: copy } }))

function change(watchId: string, part: Partial<Copy>) {
  const copy = getCopy(watchId)
  if (copy) put({ ...copy, ...part })
}

function forget({ watchId }: Copy) {
  useCopies.setState(({ copies: { [watchId]: _, ...copies } }) => ({ copies }))
  toast.dismiss(watchId)
}

const opening = new Map<string, Promise<void>>()

/** If the file is being opened already, this only waits for that. */
export function openInProgram(sessionId: string, remotePath: string, programPath: string): Promise<void> {
  const wanted = `${sessionId} ${remotePath}`
  const opened = opening.get(wanted) ?? open(sessionId, remotePath, programPath)
  opening.set(wanted, opened)
  return opened.finally(() => opening.delete(wanted))
}

async function open(sessionId: string, remotePath: string, programPath: string) {
  const user = openUserId()
  try {
    await init()
    const watcher = await askServer(
      sessionId,
      callCommand('sftp_open_with_external', { sessionId, remotePath, programPath }),
    )
    if (openUserId() !== user) return
    const isNow = { hasEnded: false, wasRoot: isRoot(sessionId) }
    put({ startedAt: performance.now(), ...getCopy(watcher.watchId), ...watcher, ...isNow })
  } catch (failure) {
    throw openUserId() === user ? failure : new AccountChangedError('opening a file')
  }
}

/** The uploads that are under way, and which of them must run once more. */
const uploads = new Map<string, Promise<void>>()
const savedAgain = new Set<string>()

/** One upload at a time for a copy: the saves that come meanwhile go up together after it. */
export function send(watchId: string, overwrites = false) {
  if (uploads.has(watchId)) savedAgain.add(watchId)
  else if (getCopy(watchId)) uploads.set(watchId, sendUntilCurrent(watchId, overwrites))
}

/**
 * Uploads a copy again, also over what somebody else has changed on the server, since the person was told of that. A lost
 * session is connected again first, and everything of it that isn't on the server goes up then.
 */
export function retry(watchId: string) {
  const { sessionId = '', save } = getCopy(watchId) ?? {}
  if (getSession(sessionId)?.isLost) bringBack(sessionId).catch(reportFailure('Could not reconnect'))
  else send(watchId, save?.state === 'failed' && save.isOutdated)
}

export async function saveAsRoot(watchId: string) {
  const { sessionId = '' } = getCopy(watchId) ?? {}
  if (!(await askForRoot(sessionId))) return
  send(watchId)
  await uploads.get(watchId)
  const copy = getCopy(watchId) // gone if its program has ended, and the save has arrived
  if (getSession(sessionId) && !(copy && isUnsent(copy))) tellOfRoot(sessionId)
}

async function sendUntilCurrent(watchId: string, overwrites: boolean) {
  change(watchId, { save: { state: 'uploading' } })
  let failure: string | undefined
  let copy = getCopy(watchId)
  do {
    failure = await askServer(copy!.sessionId, uploadCopy(copy!, overwrites)).then(() => undefined, errorText)
    overwrites = false
    copy = getCopy(watchId)
  } while (savedAgain.delete(watchId) && copy)
  uploads.delete(watchId)
  if (!copy) return
  // The back end reports the copy once more as soon as the new save is whole.
  if (failure && wasSavedMeanwhile(failure) && !copy.isCutOff)
    return emitEvent('sftp://file-session-taken-over', copy.sessionId)
  if (failure) return noteUnsent(copy, failure)

  toast.dismiss(watchId)
  if (copy.hasEnded) forget(copy)
  else change(watchId, { save: { state: 'saved', at: Date.now() } })
  readAgain({ sessionId: copy.sessionId, folder: parentOf(copy.remotePath) })
  emitEvent('sftp://file-saved', {
    sessionId: copy.sessionId,
    remotePath: copy.remotePath,
    originTabId: null,
  }).catch(failure => console.error('[Programs] Could not announce the save:', failure))
}

const changes = {
  changed: 'It was changed there meanwhile.',
  gone: 'It was deleted or moved there meanwhile.',
}

/** The person is in another program and takes the file for saved, so the notice stays until they come back. */
function noteUnsent({ watchId, sessionId, remotePath, wasRoot }: Copy, text: string) {
  const changed = changeMeanwhile(text)
  const isOutdated = changed !== undefined
  const needsRoot = meansNoRight(text) && !isRoot(sessionId)
  const remark = needsRoot && wasRoot && noLongerRoot
  const reason = changed ? changes[changed] : remark ? `${text}. ${remark}` : text
  const save: Failure = { state: 'failed', reason, isOutdated, needsRoot }
  change(watchId, { save })
  const title = `Your save of ${nameOf(remotePath)} is not on the server`
  callCommand('call_attention', { title, body: save.reason }).catch(failure =>
    console.warn('[Programs] The desktop did not tell of a save:', failure),
  )
  toast.error(title, {
    id: watchId,
    description: save.reason,
    duration: Infinity,
    action: {
      label: isOutdated ? 'Overwrite' : needsRoot ? 'Save as root' : 'Retry',
      onClick(event) {
        event.preventDefault() // the notice goes when the save has arrived
        if (needsRoot) void saveAsRoot(watchId)
        else retry(watchId)
      },
    },
  })
}

function tellWhereItStays({ remotePath, localPath }: Copy) {
  toast.warning(`Your last save of ${nameOf(remotePath)} is not on the server`, {
    description: `It stays on this computer until you lock the vault or log out: ${localPath}`,
    duration: Infinity,
  })
}

async function tellOfFilesBeside(copy: Copy) {
  const { watchId, remotePath } = copy
  const user = openUserId()
  const paths = await savedBeside([copy])
  if (paths.length === 0 || openUserId() !== user) return
  toast.warning(`${listed(paths.map(nameOf))} ${paths.length === 1 ? 'is' : 'are'} only on this computer`, {
    id: `beside ${watchId}`,
    description: `What was saved beside your copy of ${nameOf(remotePath)} stays until you lock the vault or log out: ${parentOf(paths[0]!)}`,
    duration: Infinity,
  })
}

/**
 * When velith is killed, programs go on saving in their copies, and nobody sends that. The copies can be of another
 * account, so their names aren't told.
 */
export async function tellOfLeftCopies() {
  const paths = await callCommand('sftp_take_left_copies')
  if (paths.length === 0) return
  const folder = parentOf(parentOf(parentOf(paths[0]!)))
  toast.warning('Saves of other programs may be only on this computer', {
    id: 'left copies',
    description: `velith ended while they had ${counted(paths.length, 'file')} of a server open. What they save there reaches no server, and stays only until you log out: ${folder}`,
    duration: Infinity,
  })
}

async function endWatch(copy: Copy) {
  await tellOfFilesBeside(copy)
  await callCommand('sftp_stop_file_watcher', { watchId: copy.watchId })
}

function letGo(copy: Copy) {
  forget(copy)
  if (isUnsent(copy)) tellWhereItStays(copy)
}

/** Ends the watch and removes the copy, unless that alone holds a save. */
export async function stopCopy(watchId: string) {
  const stopped = getCopy(watchId)
  await uploads.get(watchId)
  if (stopped) await endWatch(stopped)
  const copy = getCopy(watchId)
  if (copy) letGo(copy)
}

/**
 * Waits for the uploads, since one that is cut off leaves the server without a whole file. One that hangs is waited for
 * ten seconds.
 */
export async function savesUnderWay(sessionId?: string) {
  const underWay = unsentCopies(sessionId).flatMap(({ watchId }) => uploads.get(watchId) ?? [])
  if (underWay.length > 0)
    await Promise.race([Promise.all(underWay), new Promise(resolve => setTimeout(resolve, 10_000))])
}

/** Ends the session's copies when its file tab closes. */
export async function stopCopiesOf(sessionId: string) {
  await savesUnderWay(sessionId)
  const copies = copiesOf(sessionId)
  copies.forEach(letGo)
  // An editor's tab can keep the session open, but nobody would upload any more, so the watchers end.
  await Promise.allSettled(copies.map(endWatch))
}

/** Gives the copies of a lost session to the one in its place. */
export function handOverCopies(oldId: string, newId: string) {
  const copies = copiesOf(oldId)
  for (const { watchId } of copies) change(watchId, { sessionId: newId })
  closeSession(oldId, newId)
  for (const copy of copies) if (isUnsent(copy)) send(copy.watchId)
}

async function readCopies(sessionId: string) {
  const user = openUserId()
  const watchers = await callCommand('sftp_list_file_watchers', { sessionId })
  if (openUserId() === user) for (const watcher of watchers) put({ ...getCopy(watcher.watchId), ...watcher })
}

/** Learns which files are open through a session that began before this page was loaded, or in another window. */
export async function takeCopies(sessionId: string) {
  await init()
  await readCopies(sessionId)
  // On this event the back end reports the saves again that aren't on the server.
  await emitEvent('sftp://file-session-taken-over', sessionId)
}

/** Lets the programs that have the file open see what the built-in editor has saved. */
export async function writeToCopies(sessionId: string, path: string, content: string) {
  // The back end also lists those of other windows.
  for (const { watchId, remotePath } of await callCommand('sftp_list_file_watchers', { sessionId }))
    if (remotePath === path) await callCommand('sftp_write_watched_file', { watchId, content })
}

/** Which window has the session's tab. */
function placeOf(sessionId: string): 'here' | 'elsewhere' | undefined {
  const { getTabs, getWindowSessionTabs, currentWindowId } = useSessionStore.getState()
  const hasIt = (tab: Tab) => tab.sftpSessionId === sessionId
  if (getWindowSessionTabs(currentWindowId).some(hasIt)) return 'here'
  return getTabs().some(hasIt) ? 'elsewhere' : undefined
}

/** Forgets the copies whose file tab is in another window now. That window learns of them from the back end. */
function leaveToOtherWindows() {
  for (const copy of allCopies()) if (!copy.isCutOff && placeOf(copy.sessionId) === 'elsewhere') forget(copy)
}

async function onChanged({ watchId, sessionId }: FileWatcherChangedPayload) {
  // The program that was started has ended, but another one has the file open too.
  if (!getCopy(watchId) && placeOf(sessionId) === 'here') await readCopies(sessionId)
  send(watchId)
}

/** A program that has ended so soon can't have shown the file. One that passes it on to another isn't told as ended. */
const atOnce = 3000

async function onStopped(watchId: string, isCutOff = false) {
  // A program can end before `openInProgram` has the answer with its copy's id.
  if (!getCopy(watchId)) await Promise.allSettled(opening.values())
  const copy = getCopy(watchId)
  if (!copy) return
  void tellOfFilesBeside(copy)
  if (isCutOff || isUnsent(copy)) change(watchId, { hasEnded: true, isCutOff })
  // An upload that is under way tells at its end.
  if (isUnsent(copy) && (!isCutOff || uploads.has(watchId))) return
  if (isCutOff) return noteUnsent(copy, 'The program broke off while it saved. Its text may not be whole.')
  forget(copy)
  if (copy.save || copy.startedAt === undefined || performance.now() - copy.startedAt > atOnce) return
  toast.warning(
    `${programName(copy.programPath)} ended at once. It may not have opened ${nameOf(copy.remotePath)}.`,
  )
}

let listening: Promise<unknown> | undefined

/** Begins to listen, once for each page. */
function init() {
  if (!listening) useSessionStore.subscribe(leaveToOtherWindows)
  return (listening ??= Promise.all([
    listenEvent('sftp://file-watcher-changed', ({ payload }) => void onChanged(payload)),
    listenEvent('sftp://file-save-cut-off', ({ payload }) => void onStopped(payload, true)),
    listenEvent('sftp://file-watcher-stopped', ({ payload }) => void onStopped(payload)),
  ]))
}
