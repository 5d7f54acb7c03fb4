import { callCommand, mayCall, reasonOf } from '@/bridge'
import { reportFailure, toast } from '@/ui/notices'

import { openUserId } from '../account/store'
import { openFile, openLocalFile } from '../editor/store'
import { savedProgram } from '../programs/associations'
import { openInProgram } from '../programs/copies'
import { download } from '../transfers/store'
import { isArchive, whyNotReadable } from './archive-names'
import type { Browser } from './browser'
import type { Naming } from './coming-names'
import type { Pane } from './commands'
import { countOf, formatCount } from '../sftp/format'
import { inOneLine, joinPath, liesIn, nameOf, parentOf } from '../sftp/paths'
import { whileWorkingOn } from './server-work'
import { requireRole, type Entry, type Side } from './side'
import { readAgain } from '../sftp/store'

export async function open(pane: Pane, entry: Entry) {
  const { browser } = pane
  const { name, path, isDir } = entry
  const { side, archive, tools } = browser.getState()
  if (archive && !isDir) return void toast.info(`Extract the archive to open ${name}`, { id: 'member' })
  const findPlace = async () => {
    if (await side.leadsToFolder(path)) return { path }
    if (!isArchive(entry)) return undefined
    const lack = whyNotReadable(tools, name)
    if (lack) throw new Error(lack)
    return { path, archive: path }
  }
  try {
    if (isDir) await browser.go(path)
    else if (!(await browser.follow(path, findPlace()))) await openInItsProgram(pane, entry)
  } catch (failure) {
    reportFailure(`Could not open ${name}`)(failure)
  }
}

async function openInItsProgram(pane: Pane, entry: Entry) {
  const { browser } = pane
  const { path } = entry
  const { sessionId } = browser.getState().side
  const program = sessionId && (await savedProgram(path))
  if (program)
    await browser.showingWork(`Opening ${nameOf(path)}`, () => openInProgram(sessionId, path, program))
  else edit(pane, entry)
}

export const canEdit = ({ sessionId }: Side) => sessionId !== undefined || mayCall('local_write_text_file')

/** The back end reads no larger file of a server for the built-in editor. */
const mostEdited = 5 * 1024 * 1024

export const isTooLargeToEdit = ({ size = 0 }: Entry) => size > mostEdited

export function edit(pane: Pane, entry: Entry) {
  const { side } = pane.browser.getState()
  const { sessionId } = side
  const { path } = entry
  if (sessionId && isTooLargeToEdit(entry)) chooseProgram(pane, entry)
  else if (sessionId) openFile({ sessionId, remotePath: path })
  else if (canEdit(side)) openLocalFile(path)
  else toast.info('Files of this computer can be edited in the main window')
}

export const chooseProgram = ({ ask }: Pane, entry: Entry) =>
  void savedProgram(entry.path)
    .then(saved => ask({ kind: 'program', entry, saved }))
    .catch(reportFailure('Could not read the saved programs'))

/** The name of the action that brings entries from one side to the other. There is none between two servers. */
export function wayBetween(from: Side, to: Side): 'Move' | 'Upload' | 'Download' | undefined {
  if (from.sessionId === to.sessionId) return 'Move'
  if (!from.sessionId) return 'Upload'
  return to.sessionId ? undefined : 'Download'
}

export async function downloadTo(sessionId: string, entries: readonly Entry[]) {
  const defaultPath = await callCommand(
    mayCall('local_get_downloads_dir') ? 'local_get_downloads_dir' : 'local_get_home_dir',
  )
  const options = { title: 'Download to', directory: true, defaultPath }
  const path = await callCommand('plugin:dialog|open', { options })
  if (typeof path === 'string')
    await download(sessionId, entries, await callCommand('local_canonicalize', { path }))
}

/** The files that somebody chooses now; none if they cancel. */
export async function chosenFiles() {
  const chosen = await callCommand('plugin:dialog|open', {
    options: { title: 'Upload files', multiple: true },
  })
  return entriesAt(chosen ? [chosen].flat() : [])
}

/** The files that were copied in a file manager. */
export async function copiedFiles() {
  const paths = await callCommand('plugin:clipboard-manager|read_files')
  if (paths.length === 0) toast.info('There are no files of this computer on the clipboard')
  return entriesAt(paths)
}

export const entriesAt = (paths: readonly string[]) =>
  Promise.all(paths.map(path => callCommand('local_get_path_info', { path })))

export const copyPaths = (entries: readonly Entry[]) =>
  callCommand('plugin:clipboard-manager|write_text', {
    text: entries.map(({ path }) => inOneLine(path)).join('\n'),
  })

/** Creates an entry or renames one, and shows it. */
export const giveName = (browser: Browser, naming: Naming, name: string) =>
  browser.whileNaming(naming, name, async () => {
    const { side, path: folder } = browser.getState()
    const path = joinPath(folder, name)
    if (naming.kind === 'rename') await side.rename(naming.entry.path, path)
    else await (naming.kind === 'file' ? side.createFile(path) : side.createFolder(path))
    await browser.readAgain()
    const { naming: current, view } = browser.getState()
    if (current === naming) browser.setState({ naming: undefined })
    browser.reveal(folder, [name], naming.choice)
    if (name.startsWith('.') && !view.showsHidden)
      toast.info(`${name} is hidden`, {
        description: 'It stays in sight until you leave the folder. Ctrl+H shows all hidden files.',
      })
  })

/** As the user whom the question has named. */
export async function remove(browser: Browser, entries: readonly Entry[], role: string) {
  const { side } = browser.getState()
  const removeOne = async (entry: Entry) => {
    requireRole(side, role)
    await side.remove(entry)
  }
  await whileLeaving(browser, entries, () => forEach('delete', entries, removeOne))
}

/** A folder can't go into itself, and entries that lie in the folder already needn't. */
export const canMove = (entries: readonly Entry[], folder: string) =>
  entries.every(({ path }) => !liesIn(folder, path) && parentOf(path) !== folder)

export async function move(browser: Browser, entries: readonly Entry[], folder: string) {
  const movedPath = ({ name }: Entry) => joinPath(folder, name)
  // By the time that somebody undoes the move, the server's side can have a new session.
  const rename = (from: string, to: string) => browser.getState().side.rename(from, to)
  const tell = (folder: string) => {
    const { sessionId } = browser.getState().side
    readAgain(sessionId ? { sessionId, folder } : { local: true, folder })
  }
  const user = openUserId()
  const tellMoved = (moved: readonly Entry[]) => {
    if (moved.length === 0 || openUserId() !== user) return
    tell(folder)
    const undo = async () => {
      await forEach('move back', moved, entry => rename(movedPath(entry), entry.path))
      tell(folder)
      tell(parentOf(moved[0]!.path))
    }
    const part = moved.length < entries.length ? `${formatCount(moved.length)} of ` : ''
    const what = entries.length === 1 ? moved[0]!.name : part + countOf(entries.length, 'item')
    toast(`Moved ${what} to ${nameOf(folder)}`, {
      duration: 10_000,
      action: { label: 'Undo', onClick: () => void undo() },
    })
  }
  await whileLeaving(browser, entries, () =>
    forEach('move', entries, entry => rename(entry.path, movedPath(entry)), tellMoved),
  )
}

/** The rows are dimmed until a listing shows what is left of them. */
async function whileLeaving(browser: Browser, entries: readonly Entry[], work: () => Promise<void>) {
  const paths = new Set(entries.map(({ path }) => path))
  browser.setState(({ leaving }) => ({ leaving: new Set([...leaving, ...paths]) }))
  await whileWorkingOn(browser.getState().side, work)
  await browser.readAgain()
  browser.setState(({ leaving }) => ({ leaving: new Set([...leaving].filter(path => !paths.has(path))) }))
}

const atOnce = 16
const failuresListed = 5

/**
 * Does the work for each entry, many at a time. `tellDone` gets those where it succeeded, and then one notice lists the
 * others: the newest lies over the rest.
 */
export async function forEach(
  verb: string,
  entries: readonly Entry[],
  work: (entry: Entry) => Promise<unknown>,
  tellDone = (_: readonly Entry[]) => {},
) {
  const user = openUserId()
  const done: Entry[] = []
  const failures: string[] = []
  let mayBeHalfDone = false
  const waiting = entries.values()
  const worker = async () => {
    for (const entry of waiting)
      await work(entry).then(
        () => done.push(entry),
        failure => {
          failures.push(`${entry.name}: ${reasonOf(failure)}`)
          mayBeHalfDone ||= verb === 'delete' && entry.isDir
        },
      )
  }
  await Promise.all(Array.from({ length: atOnce }, worker))
  tellDone(done)
  if (failures.length > 0) {
    const lines = failures.slice(0, failuresListed)
    if (failures.length > lines.length) lines.push(`and ${formatCount(failures.length - lines.length)} more`)
    // The others are done: nobody is to think that all failed.
    const part = done.length > 0 ? `${formatCount(failures.length)} of ` : ''
    toast.error(`Could not ${verb} ${part}${countOf(entries.length, 'item')}`, {
      // Locking the vault ends the work half-way. The notice then tells how many entries failed, but not their names.
      description: openUserId() === user ? lines.join('\n') : undefined,
      descriptionClassName: 'whitespace-pre-line',
      // The notice covers rows, so it goes by itself: the entries that are still listed tell of the failure too. But
      // only the notice tells that a folder has lost a part of what was in it.
      duration: mayBeHalfDone ? Infinity : 15_000,
    })
  }
}
