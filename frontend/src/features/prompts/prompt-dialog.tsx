import { useEffect, useRef, type ComponentProps, type ReactNode, type RefObject } from 'react'

import { Button } from '@/ui/button'
import { Dialog } from '@/ui/dialog'
import { useAfter } from '@/ui/use-after'

import { useQuietKeys } from './quiet-keys'

/** Nobody can have read it sooner. */
export const arrival = 500

/**
 * A question that nobody has called for. Somebody may be typing into a terminal, or about to click where it appears, and
 * must not answer it by that: it takes no press at first, and takes the focus only once the keys have paused, never to
 * the button that accepts.
 */
export function PromptDialog({
  field,
  accept,
  note,
  cancelLabel = 'Cancel',
  onCancel,
  ...rest
}: Pick<
  ComponentProps<typeof Dialog>,
  'title' | 'description' | 'className' | 'error' | 'onSubmit' | 'children'
> & {
  /** Gets the focus in place of "Cancel". */
  field?: RefObject<HTMLElement | null>
  accept?: ReactNode
  /** Stands in the foot, beside the buttons. */
  note?: ReactNode
  cancelLabel?: string
  onCancel: () => void
}) {
  const cancel = useRef<HTMLButtonElement>(null)
  const takesPresses = useAfter(arrival)
  const isQuiet = useQuietKeys()
  useEffect(() => {
    if (isQuiet && !document.activeElement?.closest('[role=alertdialog]')) (field ?? cancel).current?.focus()
  }, [isQuiet])
  return (
    <Dialog
      {...rest}
      open
      takesPresses={takesPresses}
      role="alertdialog"
      // An Escape that was meant for what has the focus is no answer either.
      onOpenChange={() => isQuiet && onCancel()}
      onOpenAutoFocus={event => event.preventDefault()}
      buttons={
        <>
          {note && (
            <div className="mr-auto flex items-center gap-3 text-sm text-muted-foreground">{note}</div>
          )}
          <Button ref={cancel} onClick={onCancel}>
            {cancelLabel}
          </Button>
          {accept}
        </>
      }
    />
  )
}
