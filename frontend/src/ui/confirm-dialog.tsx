import type { ReactNode } from 'react'

import { Button } from './button'
import { Dialog } from './dialog'
import { useDialogState } from './use-dialog-state'

/** Asks before something that can't be taken back. The answer that changes nothing has the focus. */
export function ConfirmDialog({
  title,
  description,
  action,
  cancel = 'Cancel',
  onConfirm,
  onSave,
  onClose,
  takesPresses,
}: {
  title: ReactNode
  description: ReactNode
  /** The text of the button that goes on. */
  action: string
  cancel?: string
  onConfirm: () => Promise<unknown>
  /** Offers to save first what would be lost. */
  onSave?: (() => Promise<unknown>) | undefined
  onClose: () => void
  takesPresses?: () => boolean
}) {
  const { saving, error, handleSubmit } = useDialogState({ isOpen: true, onDone: onClose })
  return (
    <Dialog
      open
      role="alertdialog"
      onOpenChange={onClose}
      takesPresses={takesPresses}
      title={title}
      description={description}
      error={error}
      buttons={
        <>
          <Button disabled={saving} onClick={onClose} autoFocus>
            {cancel}
          </Button>
          <Button variant="destructive" busy={saving} onClick={() => handleSubmit(onConfirm)}>
            {action}
          </Button>
          {onSave && (
            <Button variant="primary" disabled={saving} onClick={() => handleSubmit(onSave)}>
              Save
            </Button>
          )}
        </>
      }
    />
  )
}
