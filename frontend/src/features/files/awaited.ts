// The types of commands that the generated file doesn't have yet. Goes when it has them.
import * as bridge from '@/bridge'
import type { LocalFileEntry } from '@/bridge/commands.gen'

export type SftpFileEntry = LocalFileEntry & { uid?: number }
type File = { sessionId: string; path: string }
type Change = { args: File; answer: null }

interface Commands {
  sftp_list_dir: { args: File; answer: { path: string; entries: SftpFileEntry[] } }
  sftp_check_exists: { args: File; answer: SftpFileEntry | null }
  sftp_rename: { args: { sessionId: string; from: string; to: string }; answer: null }
  sftp_chmod: { args: File & { mode: number; listedUid: number | null }; answer: null }
  sftp_create_file: Change
  sftp_mkdir: Change
  sftp_delete: Change
}

type All = Commands & Omit<bridge.Commands, keyof Commands>

export const callCommand = bridge.callCommand as unknown as <K extends keyof All>(
  command: K,
  args?: All[K]['args'],
) => Promise<All[K]['answer']>
