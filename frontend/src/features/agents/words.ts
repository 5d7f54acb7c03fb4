import type { ActivityEntry, HostShare } from '@/bridge/commands.gen'
import { counted } from '@/ui/words'

export type Rights = Omit<HostShare, 'label'>

/** From the least right to the greatest, like the levels of files: team limits are compared by this order. */
export const commandLevels: Record<Rights['commands'], string> = {
  ask: 'Ask every time',
  allowlist: 'Ask, except for these',
  full: 'Run freely',
}

export const fileLevels: Record<Rights['files'], string> = {
  none: 'None',
  read: 'Read',
  readWrite: 'Read and write',
}

export function rightsText({ commands, rules, files, filesAsRoot }: Rights): string {
  const level = commands === 'allowlist' && rules.length === 0 ? 'ask' : commands
  const commandText =
    level === 'allowlist' ? `Ask, except for ${counted(rules.length, 'rule')}` : commandLevels[level]
  const root = filesAsRoot && files !== 'none' ? ', also as root' : ''
  return `Commands: ${commandText} · Files: ${fileLevels[files]}${root}`
}

export const actionNames: Record<ActivityEntry['kind'], string> = {
  command: 'Run',
  listDirectory: 'List',
  readFile: 'Read',
  writeFile: 'Write',
  terminalOpen: 'Open terminal',
  terminalInput: 'Type',
  terminalClose: 'Close terminal',
}
