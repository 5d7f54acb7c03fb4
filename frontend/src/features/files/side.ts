import { callCommand, errorText } from '@/bridge'
import type { ArchiveContentEntry, SftpArchiveCapabilities, SftpFileEntry } from '@/bridge/commands.gen'
import { meansLost, meansNoSuchFile } from '@/bridge/failure-texts'

import { askServer, getSession, type FileSession } from '../sftp/store'
import type { Format } from './archive-names'

/** An entry of either side; only servers name an owner. */
export type Entry = SftpFileEntry

/** The files of this computer or of a server, as a pane needs them. */
export interface Side {
  /** None on this computer. */
  sessionId?: string
  /** As it stands in a sentence: "this computer", or the host's name. */
  name: string
  home: () => Promise<string>
  /** The answer's path has no links in it. */
  list: (path: string) => Promise<{ path: string; entries: Entry[] }>
  /** Whether the path is a folder or a link to one: listings show every link as a file. */
  leadsToFolder: (path: string) => Promise<boolean>
  createFile: (path: string) => Promise<unknown>
  createFolder: (path: string) => Promise<unknown>
  rename: (from: string, to: string) => Promise<unknown>
  /** A folder goes with all that is in it, but not if a file was listed there. */
  remove: (entry: Entry) => Promise<unknown>
  /** Which archive tools a server has. Missing for this computer, which lacks none. */
  archiveTools?: () => Promise<SftpArchiveCapabilities>
  listArchive: (path: string) => Promise<ArchiveContentEntry[]>
  /** An archive that holds just one folder, with the new one's name, becomes that folder. */
  extractArchive: (path: string, newFolder: string) => Promise<unknown>
  createArchive: (folder: string, names: string[], name: string, format: Format) => Promise<unknown>
}

const isRoot = (sessionId = '') => getSession(sessionId)?.info.privilegeMode === 'elevated'

/** For texts such as "Delete 2 items from web1 as root?". */
export const asRoot = ({ sessionId }: Side) => (isRoot(sessionId) ? ' as root' : '')

/** `role` is what `asRoot` said when the person agreed: nothing is changed as somebody else, should that change. */
export function requireRole(side: Side, role: string) {
  if (asRoot(side) !== role) throw new Error(`This file tab ${role ? 'is no longer' : 'has become'} root`)
}

export const thisComputer: Side = {
  name: 'this computer',
  home: () => callCommand('local_get_home_dir'),
  async list(wanted) {
    // The links in the path are resolved, as downloads into a folder that is reached through a link are refused.
    const path = await callCommand('local_canonicalize', { path: wanted })
    return { path, entries: await callCommand('local_list_dir', { path }) }
  },
  async leadsToFolder(path) {
    const { isDir, isSymlink } = await callCommand('local_get_path_info', { path })
    if (!isSymlink) return isDir
    return callCommand('local_list_dir', { path }).then(
      () => true,
      () => false,
    )
  },
  createFile: path => callCommand('local_create_file', { path }),
  createFolder: path => callCommand('local_create_dir', { path }),
  rename: (oldPath, newPath) => callCommand('local_rename', { oldPath, newPath }),
  remove: ({ path, isDir }) => callCommand('local_delete', { path, listedAsFile: !isDir }),
  listArchive: archivePath => callCommand('local_list_archive_contents', { archivePath }),
  extractArchive: (archivePath, destinationDir) =>
    callCommand('local_extract_archive', { archivePath, destinationDir, unwraps: true }),
  createArchive: (baseDir, sourceNames, outputName, format) =>
    callCommand('local_create_archive', { baseDir, sourceNames, outputName, format }),
}

/** The entry at the path; for a link, the one to which it leads. */
export const entryAt = (sessionId: string, path: string) =>
  askServer(sessionId, callCommand('sftp_check_exists', { sessionId, path }))

export function serverSide({ info: { sessionId, remoteHome }, hostName }: FileSession): Side {
  const ask = <T>(answer: Promise<T>) => askServer(sessionId, answer)

  /** For work by a script on the server, which goes on to its end when the connection is lost: the failure says so. */
  async function script<T>(answer: Promise<T>) {
    const wasLost = getSession(sessionId)?.isLost
    return ask(answer).catch((failure: unknown) => {
      const text = errorText(failure)
      throw !wasLost && meansLost(text)
        ? new Error(`${text}. ${hostName} may still be working on it.`)
        : failure
    })
  }

  /** A server answers "Failure" for a name that is taken, and some would replace what is there. */
  async function refuseTaken(path: string) {
    if (await entryAt(sessionId, path)) throw new Error(`${path} exists already.`)
  }
  const explainTaken = (path: string) => async (failure: unknown) => {
    const isTaken = await entryAt(sessionId, path).catch(() => null)
    throw isTaken ? new Error(`${path} exists already. ${errorText(failure)}`) : failure
  }

  return {
    sessionId,
    name: hostName,
    home: async () => remoteHome,
    list: path =>
      ask(callCommand('sftp_list_dir', { sessionId, path })).catch(async (failure: unknown) => {
        // Asked to list a file, a server only says "No such file".
        const isFile =
          meansNoSuchFile(errorText(failure)) && (await entryAt(sessionId, path).catch(() => null))
        throw isFile ? new Error(`This is a file, not a folder. ${errorText(failure)}`) : failure
      }),
    leadsToFolder: async path => (await entryAt(sessionId, path))?.isDir ?? false,
    createFile: path => ask(callCommand('sftp_create_file', { sessionId, path })).catch(explainTaken(path)),
    createFolder: path => ask(callCommand('sftp_mkdir', { sessionId, path })).catch(explainTaken(path)),
    async rename(from, to) {
      // On a server that ignores case, renaming "A" to "a" would find "A" in the way.
      if (from.toLowerCase() !== to.toLowerCase()) await refuseTaken(to)
      await ask(callCommand('sftp_rename', { sessionId, from, to }))
    },
    remove: ({ path, isDir }) =>
      (isRoot(sessionId) ? script : ask)(
        callCommand('sftp_delete', { sessionId, path, listedAsFile: !isDir }),
      ),
    archiveTools: () => ask(callCommand('sftp_archive_probe_capabilities', { sessionId })),
    listArchive: archivePath => ask(callCommand('sftp_list_archive_contents', { sessionId, archivePath })),
    extractArchive: (archivePath, destinationDir) =>
      script(callCommand('sftp_extract_archive', { sessionId, archivePath, destinationDir, unwraps: true })),
    createArchive: (baseDir, sourceNames, outputName, format) =>
      script(callCommand('sftp_create_archive', { sessionId, baseDir, sourceNames, outputName, format })),
  }
}
