import { useRef, type ComponentProps, type ReactNode, type RefObject } from 'react'

import { Button } from '@/ui/button'
import { Dialog } from '@/ui/dialog'

import { useDialogKeys } from './quiet-keys'
import { useReadingTime } from './reading-time'

/**
 * A question that nobody has called for. Somebody may be typing into a terminal, or about to click where it appears, and
 * must not answer it by that: it takes no press at first, and takes the focus only once the keys have paused, never to
 * the button that accepts.
 */
export function PromptDialog({
  subject,
  field,
  accept,
  note,
  cancelLabel = 'Cancel',
  onCancel,
  onSubmit,
  children,
  ...rest
}: Pick<
  ComponentProps<typeof Dialog>,
  'title' | 'description' | 'className' | 'error' | 'onSubmit' | 'children'
> & {
  /** When this changes, the question has to be read anew, and takes no press at first. */
  subject?: unknown
  /** Gets the focus in place of "Cancel". */
  field?: RefObject<HTMLElement | null>
  accept?: ReactNode
  /** Stands in the foot, beside the buttons. */
  note?: ReactNode
  cancelLabel?: string
  onCancel: () => void
}) {
  const cancel = useRef<HTMLButtonElement>(null)
  const { isReadable, noteAnswer } = useReadingTime(subject)
  const { takesKeys, onFocus } = useDialogKeys(
    () => {
      if (!document.activeElement?.closest('[role=alertdialog]')) (field ?? cancel).current?.focus()
    },
    false,
    isReadable,
  )
  const withAnswer = (give: () => void) => () => {
    noteAnswer()
    give()
  }
  return (
    <Dialog
      {...rest}
      open
      takesPresses={isReadable}
      takesKeys={takesKeys}
      onSubmit={onSubmit && withAnswer(onSubmit)}
      role="alertdialog"
      // While somebody is still typing elsewhere, an Escape is meant for that and doesn't answer the question.
      onOpenChange={() => takesKeys && isReadable && withAnswer(onCancel)()}
      onOpenAutoFocus={event => event.preventDefault()}
      buttons={
        <>
          {note && (
            <div className="mr-auto flex items-center gap-3 text-sm text-muted-foreground">{note}</div>
          )}
          <Button ref={cancel} onClick={withAnswer(onCancel)}>
            {cancelLabel}
          </Button>
          <span className="contents" onClickCapture={noteAnswer}>
            {accept}
          </span>
        </>
      }
    >
      {field ? (
        <div className="contents" onFocus={onFocus}>
          {children}
        </div>
      ) : (
        children
      )}
    </Dialog>
  )
}
