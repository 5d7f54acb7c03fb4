import { callCommand, sha256 } from '@/bridge'
import type { Stamp } from '@/bridge/commands.gen'

/** Where a file lies: on this computer when it names no session. */
export interface Place {
  sessionId?: string
  path: string
}

export const readText = ({ sessionId, path }: Place) =>
  sessionId
    ? callCommand('sftp_read_file', { sessionId, path })
    : callCommand('local_read_text_file', { path })

/** Says to a save which text it began with: if the file has another one by now, the save fails. */
export const stampOf = async (text: string): Promise<Stamp> => ({
  size: new TextEncoder().encode(text).length,
  digest: await sha256(text),
})

/** Writes over that text, or over whatever is there. Gives the stamp of the new one. */
export const writeText = async ({ sessionId, path }: Place, content: string, replaces: Stamp | null) =>
  (await (sessionId
    ? callCommand('sftp_write_file', { sessionId, path, content, replaces })
    : callCommand('local_write_text_file', { path, content, replaces }))) ?? (await stampOf(content))
