import { X } from 'lucide-react'
import { useState } from 'react'

import { IconButton } from '@/ui/button'
import { ConfirmDialog } from '@/ui/confirm-dialog'
import { DialogTitle, DialogWindow } from '@/ui/dialog'

import { nameOf, parentOf } from '../sftp/paths'
import { ChangedElsewhere } from './changed-elsewhere'
import { Editor } from './editor'
import { closeFile, localFileId, saveAll, useFileEditorStore, type EditorFile } from './store'

/** Shows the file of this computer that is being edited. */
export function LocalEditorDialog() {
  const file = useFileEditorStore(({ files }) => files[localFileId])
  return file && <OpenFile file={file} />
}

function OpenFile({ file }: { file: EditorFile }) {
  const [isAsking, setAsking] = useState(false)
  const close = () => (file.isDirty ? setAsking(true) : closeFile(localFileId))
  const name = <bdi>{nameOf(file.path)}</bdi>
  return (
    <DialogWindow
      open
      onOpenChange={close}
      aria-describedby={undefined}
      className="h-180 w-240 overflow-hidden [--editor-surface:var(--card)]"
    >
      <Editor
        id={localFileId}
        file={file}
        title={
          <>
            <div className="max-w-1/2 shrink-0 *:truncate">
              <DialogTitle>{name}</DialogTitle>
            </div>
            <bdi title={file.path} className="truncate text-muted-foreground select-text">
              {parentOf(file.path)}
            </bdi>
          </>
        }
        closeButton={<IconButton label="Close" shortcut="Escape" icon={X} tabIndex={-1} onClick={close} />}
      />
      {file.question && <ChangedElsewhere id={localFileId} file={file} />}
      {isAsking && (
        <ConfirmDialog
          title={<>Close {name} without saving?</>}
          description="Your changes will be lost."
          action="Close without saving"
          onConfirm={async () => closeFile(localFileId)}
          onSave={async () => (await saveAll([localFileId])) && closeFile(localFileId)}
          onClose={() => setAsking(false)}
        />
      )}
    </DialogWindow>
  )
}
