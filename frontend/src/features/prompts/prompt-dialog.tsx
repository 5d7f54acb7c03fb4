import { useEffect, useRef, type ComponentProps, type ReactNode, type RefObject } from 'react'

import { Button } from '@/ui/button'
import { Dialog } from '@/ui/dialog'

import { useQuietKeys } from './quiet-keys'

/**
 * A question that nobody has called for. Somebody may be typing into a terminal, and their next key must not answer
 * it: it takes the focus only once the keys have paused, and never to the button that accepts.
 */
export function PromptDialog({
  field,
  accept,
  onCancel,
  ...rest
}: Pick<ComponentProps<typeof Dialog>, 'title' | 'description' | 'className' | 'onSubmit' | 'children'> & {
  /** Gets the focus in place of "Cancel". */
  field?: RefObject<HTMLElement | null>
  accept?: ReactNode
  onCancel: () => void
}) {
  const cancel = useRef<HTMLButtonElement>(null)
  const isQuiet = useQuietKeys()
  useEffect(() => {
    if (isQuiet && !document.activeElement?.closest('[role=alertdialog]')) (field ?? cancel).current?.focus()
  }, [isQuiet])
  return (
    <Dialog
      {...rest}
      open
      role="alertdialog"
      onOpenChange={onCancel}
      onOpenAutoFocus={event => event.preventDefault()}
      buttons={
        <>
          <Button ref={cancel} onClick={onCancel}>
            Cancel
          </Button>
          {accept}
        </>
      }
    />
  )
}
