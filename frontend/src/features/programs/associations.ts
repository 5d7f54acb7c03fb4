// The program that opens a server's files of each ending, on this device.
import { callCommand } from '@/bridge'

import { nameOf, splitEnding } from '../sftp/paths'

const store = 'file-associations.json'

/** "png", "tar.gz"; empty for a name without one. */
export const endingOf = (path: string) => splitEnding(nameOf(path))[1].slice(1).toLowerCase()

/** A program's path can be that of its desktop entry: "org.gnome.TextEditor.desktop" is called "TextEditor". */
export const programName = (path: string) =>
  path.endsWith('.desktop') ? (nameOf(path).split('.').at(-2) ?? path) : nameOf(path)

export async function savedProgram(path: string): Promise<string | undefined> {
  const key = endingOf(path)
  const program = key && (await callCommand('plugin:store|get', { store, key }))
  return typeof program === 'string' && program ? program : undefined
}

/** Without a program, the built-in editor opens such files again. */
export async function saveProgram(ending: string, program: string | undefined) {
  if (program) await callCommand('plugin:store|set', { store, key: ending, value: program })
  else await callCommand('plugin:store|delete', { store, key: ending })
}

export async function savedPrograms() {
  const entries = await callCommand('plugin:store|entries', { store })
  return entries
    .flatMap(([ending, program]) => (typeof program === 'string' ? { ending, program } : []))
    .sort((a, b) => a.ending.localeCompare(b.ending))
}
