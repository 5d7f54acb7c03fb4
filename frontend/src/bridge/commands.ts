import type { Commands } from './commands.gen'
import type { ShellCommands } from './shell-commands'
import { shell } from './shell'

type AllCommands = Commands & ShellCommands
type Args<K extends keyof AllCommands> = AllCommands[K]['args']

/** Calls a command of the back end. A failure is the back end's own text, a plain string. */
export function callCommand<K extends keyof AllCommands>(
  command: K,
  ...[args]: {} extends Args<K> ? [args?: Args<K>] : [args: Args<K>]
): Promise<AllCommands[K]['answer']> {
  return shell().call(command, args ?? {}) as Promise<AllCommands[K]['answer']>
}
