import { SquareTerminal } from 'lucide-react'

import type { MenuItem } from '@/ui/menu'
import { reportFailure } from '@/ui/notices'

import { useHosts } from '../hosts/store'
import { runInTerminal } from '../session/tab-actions'
import { nameOf, parentOf } from '../sftp/paths'
import { getSession } from '../sftp/store'
import { modeOf } from './permissions'
import type { Entry, Side } from './side'

/**
 * The text as one word for any POSIX shell and for fish. Between single quotes only fish takes some backslashes for more
 * than they are, so they stand outside, as single quotes must.
 */
export const quoted = (text: string) => `'${text.replace(/['\\]/g, "'\\$&'")}'`

/** A control character would be a key to the shell, and Windows' shells know no path such as "/C:/Users". */
const cannotBeTyped = /\p{Cc}|^\/[a-z]:/iu

function typing(
  label: string,
  { sessionId = '' }: Side,
  path: string,
  command: string,
): MenuItem | undefined {
  const { hostId = '' } = getSession(sessionId) ?? {}
  if (!useHosts.getState().hosts.has(hostId) || cannotBeTyped.test(path)) return undefined
  return {
    label,
    icon: SquareTerminal,
    onSelect: () => void runInTerminal(hostId, command).catch(reportFailure('Could not open a terminal')),
  }
}

/** Only on a server's side. */
export const openingTerminal = (side: Side, folder: string) =>
  typing('Open in terminal', side, folder, `cd ${quoted(folder)}`)

/** For a file of a server that may be executed. Scripts often expect to be started in their own folder. */
export function runningInTerminal(side: Side, { path, isDir, isLink, permissions = '' }: Entry) {
  if (isDir || isLink || !(modeOf(permissions) & 0o111)) return undefined
  const command = `cd ${quoted(parentOf(path))} && ${quoted(`./${nameOf(path)}`)}`
  return typing('Run in terminal', side, path, command)
}
