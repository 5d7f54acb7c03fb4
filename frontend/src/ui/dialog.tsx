import { X } from 'lucide-react'
import { Dialog as Primitive } from 'radix-ui'
import type { ComponentProps, FormEvent, ReactNode } from 'react'

import { IconButton } from './button'
import { classes } from './classes'
import { ErrorLine } from './error-line'

/**
 * A window in the window. What it asks stands in the middle and scrolls when it must; title, error and buttons stay.
 * With `onSubmit` it is a form: Enter in a field does what the main button does.
 */
export function Dialog({
  open,
  onOpenChange,
  title,
  description,
  error,
  buttons,
  onSubmit,
  className,
  children,
  ...rest
}: {
  open: boolean
  onOpenChange: (open: boolean) => void
  title: ReactNode
  description?: ReactNode
  error?: string
  /** At the right of the foot, the main one last. */
  buttons?: ReactNode
  onSubmit?: () => void
  className?: string
  children?: ReactNode
} & Pick<ComponentProps<typeof Primitive.Content>, 'role' | 'onOpenAutoFocus' | 'onEscapeKeyDown'>) {
  const Body = onSubmit ? 'form' : 'div'
  const submit = (event: FormEvent) => {
    event.preventDefault()
    event.stopPropagation() // a dialog in a dialog is no part of its form
    onSubmit?.()
  }
  return (
    <Primitive.Root open={open} onOpenChange={onOpenChange}>
      <Primitive.Portal>
        <Primitive.Overlay className="dialog-backdrop fixed inset-0 z-50 bg-backdrop" />
        <Primitive.Content
          {...rest}
          {...(description ? {} : { 'aria-describedby': undefined })}
          data-open={open ? '' : undefined}
          className={classes(
            'dialog fixed top-1/2 left-1/2 z-50 flex max-h-[calc(100vh-32px)] w-120 max-w-[calc(100vw-32px)] -translate-1/2 flex-col rounded-lg border border-border bg-card text-card-foreground shadow-dialog outline-none',
            className,
          )}
        >
          <header className="flex items-start gap-2 px-6 pt-5 pb-1">
            <div className="grow">
              <Primitive.Title className="text-lg font-semibold">{title}</Primitive.Title>
              {description && (
                <Primitive.Description className="mt-1 text-muted-foreground">
                  {description}
                </Primitive.Description>
              )}
            </div>
            <Primitive.Close asChild>
              <IconButton label="Close" icon={X} className="-mt-1 -mr-3" tabIndex={-1} />
            </Primitive.Close>
          </header>
          <Body
            className="flex min-h-0 flex-col"
            {...(onSubmit ? { onSubmit: submit, noValidate: true } : {})}
          >
            <div className="flex min-h-0 flex-col gap-4 overflow-y-auto px-6 py-3">{children}</div>
            <footer className="flex flex-col gap-3 px-6 pt-2 pb-5">
              <ErrorLine>{error}</ErrorLine>
              {buttons && <div className="flex justify-end gap-2">{buttons}</div>}
            </footer>
          </Body>
        </Primitive.Content>
      </Primitive.Portal>
    </Primitive.Root>
  )
}
