import { useState } from 'react'

import { NameDialog } from '@/ui/name-dialog'

import { createFolder, renameFolder } from './folders'
import type { Folder } from './types'

export function FolderDialog({
  folder,
  vault,
  parentId,
  onAdded,
  onClose,
}: {
  folder: Folder | undefined
  /** Where a new folder goes. */
  vault: string | null
  parentId: string | null
  onAdded: (folder: Folder) => void
  onClose: () => void
}) {
  // A notice can show another vault while the dialog is open.
  const [place] = useState({ vault, parentId })
  return (
    <NameDialog
      title={folder ? 'Rename folder' : 'New folder'}
      action={folder ? 'Rename' : 'Create folder'}
      name={folder?.name}
      onSave={name =>
        folder
          ? renameFolder(folder.id, name)
          : createFolder(name, place.parentId, { teamId: place.vault }).then(onAdded)
      }
      onClose={onClose}
    />
  )
}
