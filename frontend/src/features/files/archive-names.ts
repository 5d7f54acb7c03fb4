// What the names of archives say, and what a server's tools allow.
import type { SftpArchiveCapabilities } from '@/bridge/commands.gen'

import { splitEnding } from '../sftp/paths'
import type { Entry } from './side'

export type Format = 'zip' | 'tar.gz'

/** Undefined until the server has told its tools, and always on this computer: everything may be tried then. */
export type Tools = SftpArchiveCapabilities | 'unknown' | undefined

const kinds: [RegExp, keyof SftpArchiveCapabilities, string][] = [
  [/\.(tar\.gz|tgz)$/i, 'canExtractTarGz', 'tar and gzip'],
  [/\.(tar\.bz2|tbz2)$/i, 'canExtractTarBz2', 'tar and bzip2'],
  [/\.(tar\.xz|txz)$/i, 'canExtractTarXz', 'tar and xz'],
  [/\.tar$/i, 'canExtractTar', 'tar'],
  [/\.zip$/i, 'canExtractZip', 'unzip or Python'],
]

const kindOf = (name: string) => kinds.find(([ending]) => ending.test(name))

export const isArchive = ({ name, isDir }: Entry) => !isDir && kindOf(name) !== undefined

/** The folder that an archive is unpacked into, beside it. */
export function folderNameOf(archiveName: string): string {
  const stem = archiveName.replace(kindOf(archiveName)![0], '')
  return ['', '.', '..'].includes(stem) ? `${archiveName}-extracted` : stem
}

/** What a new archive of these entries is called at first, without its ending. */
export function suggestedStem(entries: readonly Entry[]): string {
  const [{ name, isDir }] = entries as [Entry]
  return entries.length > 1 ? 'Archive' : isDir ? name : splitEnding(name)[0]
}

export const withEnding = (name: string, format: Format) =>
  name.toLowerCase().endsWith(`.${format}`) ? name : `${name}.${format}`

function lacking(tools: Tools, capability: keyof SftpArchiveCapabilities, needs: string) {
  if (tools === 'unknown') return 'The server did not tell which tools it has'
  return tools && !tools[capability] ? `Needs ${needs} on the server` : undefined
}

export function whyNotReadable(tools: Tools, archiveName: string): string | undefined {
  const [, capability, needs] = kindOf(archiveName)!
  return lacking(tools, capability, needs)
}

export const whyNotPackable = (tools: Tools, format: Format) =>
  format === 'zip'
    ? lacking(tools, 'canCreateZip', 'zip or Python')
    : lacking(tools, 'canCreateTarGz', 'tar and gzip')
