import { X } from 'lucide-react'
import { Dialog as Primitive } from 'radix-ui'
import { useEffect, useRef, useState, type ComponentProps, type FormEvent, type ReactNode } from 'react'

import { IconButton } from './button'
import { classes } from './classes'
import { ErrorLine } from './error-line'
import { dropKeysBehindDialog, focusOwner, isFocusLost, keepsFocus, returnFocus } from './focus'
import { useOwnPresses } from './own-presses'

type WindowProps = {
  open: boolean
  onOpenChange: (open: boolean) => void
  className?: string
  /** While it is false, no button in it can be pressed. A function is asked at each press of the pointer. */
  takesPresses?: boolean | (() => boolean) | undefined
  /** Called in place of closing when Escape would throw away what somebody has changed in a form of several fields. */
  onKept?: (() => void) | undefined
  /** While it is false, no key presses a button in it. */
  takesKeys?: boolean
  children?: ReactNode
} & Pick<ComponentProps<typeof Primitive.Content>, 'role' | 'aria-describedby' | 'onOpenAutoFocus'>

/** In milliseconds. Whoever opens a dialog by a double click presses beside it this soon. */
const doubleClick = 400

const textFields = 'textarea, input:not([type=checkbox], [type=radio])'

/** A window in the window, below the title bar. Whoever fills it gives it a `DialogTitle` and a `DialogClose`. */
export function DialogWindow({
  open,
  onOpenChange,
  className,
  takesPresses = true,
  onKept,
  takesKeys = true,
  children,
  ...rest
}: WindowProps) {
  // What has the focus before the dialog opens. Read while it is drawn: afterwards one of its fields has the focus.
  const opener = useRef<HTMLElement>(null)
  const wasOpen = useRef(false)
  if (open && !wasOpen.current) opener.current = focusOwner()
  wasOpen.current = open
  const openedAt = useRef(0)
  useEffect(() => void (openedAt.current = performance.now()), [open])
  const ownPresses = useOwnPresses(open && takesPresses, takesKeys)
  // Whether a press beside the dialog is only to close an open menu. Read before the press, which takes that menu away.
  const closesMenu = useRef(false)
  /** The dialog's form, once somebody has changed something in it. */
  const changedForm = useRef<HTMLFormElement>(undefined)
  if (!open) changedForm.current = undefined
  return (
    <Primitive.Root open={open} onOpenChange={onOpenChange}>
      <Primitive.Portal>
        <Primitive.Overlay
          {...keepsFocus}
          onPointerDownCapture={() =>
            (closesMenu.current = document.querySelector('[role=menu][data-state=open]') !== null)
          }
          className="dialog-backdrop fixed inset-x-0 top-(--header-height) bottom-0 z-50 bg-backdrop"
        />
        <Primitive.Content
          {...rest}
          {...ownPresses}
          data-open={open ? '' : undefined}
          onChange={({ currentTarget, target }) => {
            const { form } = target as Partial<HTMLInputElement>
            // Changes in a dialog that this one has opened arrive here too.
            if (form && currentTarget.contains(form)) changedForm.current = form
          }}
          onCloseAutoFocus={event => {
            event.preventDefault()
            returnFocus(opener.current)
          }}
          onEscapeKeyDown={event => {
            if (document.activeElement?.matches('[data-takes-escape]')) return event.preventDefault()
            // A form that was filled in asks before it closes. One with a single field doesn't, as that is typed again
            // sooner than a question is answered.
            const fields = changedForm.current?.querySelectorAll(textFields) ?? []
            if (!onKept || fields.length < 2) return
            event.preventDefault()
            onKept()
          }}
          // Only a press on the page behind closes the dialog, not one on a notice, the edit menu or the title bar. It
          // may have been meant to bring the window to the front, so it doesn't close a form that has been changed.
          onPointerDownOutside={event => {
            dropKeysBehindDialog()
            const isBeside = (event.target as Element).matches('.dialog-backdrop')
            const isMeant = event.detail.originalEvent.timeStamp - openedAt.current > doubleClick
            if (changedForm.current || closesMenu.current || !isBeside || !isMeant) event.preventDefault()
          }}
          className={classes(
            'dialog fixed top-[calc(50%+var(--header-height)/2)] left-1/2 z-50 flex max-h-[calc(100vh-var(--header-height)-32px)] max-w-[calc(100vw-32px)] -translate-1/2 rounded-lg border border-border bg-card text-card-foreground shadow-dialog outline-none',
            className,
          )}
        >
          {children}
        </Primitive.Content>
      </Primitive.Portal>
    </Primitive.Root>
  )
}

export const DialogTitle = ({ children }: { children: ReactNode }) => (
  <Primitive.Title className="line-clamp-2 text-lg font-semibold wrap-anywhere">{children}</Primitive.Title>
)

export const DialogClose = () => (
  <Primitive.Close asChild>
    <IconButton label="Close" icon={X} className="-mt-1 -mr-3" tabIndex={-1} />
  </Primitive.Close>
)

/**
 * When an error follows, selects the password from which the form was sent, or else its last one: whoever types the right
 * one must not type it behind the wrong one. Not once somebody types on or has gone elsewhere.
 */
function useRefusedPassword(error: string | undefined) {
  const sent = useRef<{ form: Element; from: Element | null }>(undefined)
  useEffect(() => {
    if (!error || !sent.current) return
    const { form, from } = sent.current
    if (document.activeElement !== from && !isFocusLost()) return
    const passwords = [...form.querySelectorAll<HTMLInputElement>('input[data-secret]')]
    const field = passwords.find(password => password === from) ?? passwords.at(-1)
    field?.focus()
    field?.select()
  }, [error])
  return {
    noteSubmit: (form: Element) => void (sent.current = { form, from: document.activeElement }),
    noteChange: () => void (sent.current = undefined),
  }
}

/**
 * Asks for something. What it asks stands in the middle and scrolls when it must; title, error and buttons stay.
 * With `onSubmit` it is a form: Enter in a field does what the main button does.
 */
export function Dialog({
  title,
  description,
  error,
  buttons,
  onSubmit,
  className,
  children,
  ...rest
}: WindowProps & {
  title: ReactNode
  description?: ReactNode
  error?: string
  /** At the right of the foot, the main one last. */
  buttons?: ReactNode
  onSubmit?: () => void
}) {
  const Body = onSubmit ? 'form' : 'div'
  const [isKept, setKept] = useState(false)
  const { noteSubmit, noteChange } = useRefusedPassword(error)
  const submit = (event: FormEvent) => {
    event.preventDefault()
    event.stopPropagation() // else React sends the form of an outer dialog too
    noteSubmit(event.currentTarget)
    onSubmit?.()
  }
  return (
    <DialogWindow
      {...rest}
      {...(description ? {} : { 'aria-describedby': undefined })}
      onKept={isKept ? undefined : () => setKept(true)}
      className={classes('w-120 flex-col', className)}
    >
      <header className="flex items-start gap-2 px-6 pt-5 pb-1">
        <div className="min-w-0 grow">
          <DialogTitle>{title}</DialogTitle>
          {description && (
            <Primitive.Description className="mt-1 text-muted-foreground wrap-anywhere">
              {description}
            </Primitive.Description>
          )}
        </div>
        <DialogClose />
      </header>
      <Body
        className="flex min-h-0 flex-col"
        onChange={() => {
          setKept(false)
          noteChange()
        }}
        {...(onSubmit ? { onSubmit: submit, noValidate: true } : {})}
      >
        <div className="flex min-h-0 scroll-py-3 flex-col gap-4 overflow-y-auto px-6 py-3 empty:py-1">
          {children}
        </div>
        <footer className="flex flex-col gap-3 px-6 pt-2 pb-5">
          <ErrorLine>{isKept ? 'Press Esc again to close this without saving.' : error}</ErrorLine>
          {buttons && <div className="flex justify-end gap-2">{buttons}</div>}
        </footer>
      </Body>
    </DialogWindow>
  )
}
