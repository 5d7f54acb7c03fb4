import { callCommand } from './commands'
import type { SaveDialogOptions } from './shell-commands'

/** Writes a text where the person wants it, in a file for them alone. Gives its path, or null when they chose none. */
export async function saveText(content: string, options: SaveDialogOptions): Promise<string | null> {
  const path = await callCommand('plugin:dialog|save', { options })
  if (path) await callCommand('local_write_text_file', { path, content, secret: true })
  return path
}
