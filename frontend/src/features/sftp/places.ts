import { callCommand, errorText } from '@/bridge'
import { meansLost, meansNoLocalFile, whyNotEditable } from '@/bridge/failure-texts'

/** Where a file lies: on this computer when it names no session. */
export interface Place {
  sessionId?: string
  path: string
}

/**
 * What tells that a file on a server has changed: its time and size. Null when there is no such file, and for local
 * files. When the server can't tell, the question fails: a file that nobody could look at isn't to be overwritten.
 */
export type Stamp = string | null

export const readText = ({ sessionId, path }: Place) =>
  sessionId
    ? callCommand('sftp_read_file', { sessionId, path })
    : callCommand('local_read_text_file', { path })

export const writeText = ({ sessionId, path }: Place, content: string) =>
  sessionId
    ? callCommand('sftp_write_file', { sessionId, path, content })
    : callCommand('local_write_text_file', { path, content })

export async function stampOf({ sessionId, path }: Place): Promise<Stamp> {
  const entry = sessionId && (await callCommand('sftp_check_exists', { sessionId, path }))
  return entry ? `${entry.modified ?? 0} ${entry.size ?? 0}` : null
}

/**
 * The time in a stamp counts whole seconds, so a change right after it can leave it as it was: a program on the server
 * that counts up a number after each save does that. Files up to this size are read to be sure, which takes a moment.
 */
const mostRead = 64 * 1024

function leavesDoubt(stamp: Stamp): boolean {
  const size = Number(stamp?.split(' ')[1])
  return size > 0 && size <= mostRead
}

/**
 * What somebody else has made of the file since it had that stamp. With one of the known contents it holds nothing of
 * theirs: it was touched only, or a save has reached it whose answer was lost with the connection.
 */
export async function changeSince(
  stamp: Stamp,
  place: Place,
  known: readonly string[],
): Promise<'changed' | 'gone' | undefined> {
  let looksSame = false
  if (place.sessionId) {
    const now = await stampOf(place)
    if (now === null) return 'gone'
    looksSame = now === stamp
    if (looksSame && !leavesDoubt(stamp)) return undefined
  }
  return readText(place).then(
    content => (known.includes(content) ? undefined : 'changed'),
    failure => {
      const text = errorText(failure)
      if (meansLost(text)) return undefined
      if (meansNoLocalFile(text)) return 'gone'
      // Without root, root's own file can't be read again. Then the write is to be tried, and fails with the reason.
      return looksSame && !whyNotEditable(text) ? undefined : 'changed'
    },
  )
}
