// What is lost if velith ends now. The desktop shows it when somebody logs out or shuts the computer down: by then it
// is too late for a question of velith's own.
import { callCommand } from '@/bridge'
import { counted, listed } from '@/ui/words'

import { unsavedFiles, useFileEditorStore } from '@/features/editor/store'
import { isWorkingOnServers, useServerWork } from '@/features/files/server-work'
import { allCopies, unsentCopies, useCopies } from '@/features/programs/copies'
import { nameOf } from '@/features/sftp/paths'
import { parkedUnsavedCount, useHandOver } from '@/features/windows/hand-over'

/** The names of what this window holds that is saved nowhere else yet: texts, and files that other programs have saved. */
export const unsavedHere = () => [
  ...unsavedFiles().map(({ path }) => nameOf(path)),
  ...unsentCopies().map(({ remotePath }) => nameOf(remotePath)),
]

/** Cut off now, such a save could leave half a file on the server. */
const isSaving = () =>
  Object.values(useFileEditorStore.getState().files).some(({ busy }) => busy === 'saving') ||
  allCopies().some(({ save }) => save?.state === 'uploading')

let told = { losses: null as string | null, isSaving: false, isWorking: false }

function tell() {
  const moving = parkedUnsavedCount()
  const names = [...unsavedHere(), ...(moving > 0 ? [counted(moving, 'file')] : [])]
  const losses = names.length > 0 ? `Your changes in ${listed(names)} are not saved yet.` : null
  const now = { losses, isSaving: isSaving(), isWorking: isWorkingOnServers() }
  if (JSON.stringify(now) === JSON.stringify(told)) return
  told = now
  callCommand('plugin:window|note_unsaved', now).catch(failure =>
    console.error('[Windows] Could not tell what is unsaved:', failure),
  )
}

let isFollowing = false

/** Further calls in the same page do nothing. */
export function tellOfUnsaved() {
  if (isFollowing) return
  isFollowing = true
  for (const store of [useFileEditorStore, useCopies, useHandOver, useServerWork]) store.subscribe(tell)
}
