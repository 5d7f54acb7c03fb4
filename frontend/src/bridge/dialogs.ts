import { callCommand } from './commands'
import type { DialogKind, SaveDialogOptions } from './shell-commands'

interface ConfirmOptions {
  title?: string
  kind?: DialogKind
  okLabel?: string
  cancelLabel?: string
}

/** Asks a question in a window of the desktop; true when it was answered with the ok button. */
export async function confirm(message: string, options: string | ConfirmOptions = {}): Promise<boolean> {
  const { title, kind, okLabel, cancelLabel } = typeof options === 'string' ? { title: options } : options
  const ok = okLabel ?? 'Ok'
  const answer = await callCommand('plugin:dialog|message', {
    message,
    title,
    kind,
    buttons: okLabel || cancelLabel ? { OkCancelCustom: [ok, cancelLabel ?? 'Cancel'] } : 'OkCancel',
  })
  return answer === ok
}

/** Writes a text where the person wants it, in a file for them alone. Gives its path, or null when they chose none. */
export async function saveText(content: string, options: SaveDialogOptions): Promise<string | null> {
  const path = await callCommand('plugin:dialog|save', { options })
  if (path) await callCommand('local_write_text_file', { path, content, secret: true })
  return path
}
