import type { ReactNode } from 'react'

import { Button } from './button'
import { Dialog } from './dialog'
import { useSubmission } from './use-submission'

/** Asks before something that can't be taken back. The answer that changes nothing has the focus. */
export function ConfirmDialog({
  title,
  description,
  action,
  onConfirm,
  onClose,
}: {
  title: ReactNode
  description: ReactNode
  /** What the button says that does it. */
  action: string
  onConfirm: () => Promise<unknown>
  onClose: () => void
}) {
  const { busy, error, submit } = useSubmission(onClose)
  return (
    <Dialog
      open
      role="alertdialog"
      onOpenChange={onClose}
      title={title}
      description={description}
      error={error}
      buttons={
        <>
          <Button onClick={onClose} autoFocus>
            Cancel
          </Button>
          <Button variant="destructive" busy={busy} onClick={() => submit(onConfirm)}>
            {action}
          </Button>
        </>
      }
    />
  )
}
