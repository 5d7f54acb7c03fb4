import { useState } from 'react'

import { Button } from '@/ui/button'
import { Dialog } from '@/ui/dialog'
import { Field, TextInput } from '@/ui/field'
import { useDialogState } from '@/ui/use-dialog-state'

import { createFolder, renameFolder } from './folders'
import type { Folder } from './types'

export function FolderDialog({
  folder,
  parentId,
  onAdded,
  onClose,
}: {
  folder: Folder | undefined
  parentId: string | null
  onAdded: (folder: Folder) => void
  onClose: () => void
}) {
  const [text, setText] = useState(folder?.name ?? '')
  const { saving, error, handleSubmit } = useDialogState({ isOpen: true, onDone: onClose })
  const name = text.trim()
  const save = () => (folder ? renameFolder(folder.id, name) : createFolder(name, parentId).then(onAdded))
  return (
    <Dialog
      open
      onOpenChange={onClose}
      title={folder ? 'Rename folder' : 'New folder'}
      error={error}
      onSubmit={() => handleSubmit(save)}
      buttons={
        <>
          <Button onClick={onClose}>Cancel</Button>
          <Button type="submit" variant="primary" busy={saving} disabled={!name}>
            {folder ? 'Rename' : 'Create folder'}
          </Button>
        </>
      }
    >
      <Field label="Name">
        <TextInput value={text} maxLength={80} onChange={event => setText(event.target.value)} />
      </Field>
    </Dialog>
  )
}
