import { Popover as Primitive } from 'radix-ui'
import type { ReactNode } from 'react'

import { classes } from './classes'
import { instead, surfaceLook } from './surface'

export function Popover({
  label,
  trigger,
  open,
  onOpenChange,
  onClosed,
  className,
  children,
}: {
  label: string
  trigger: ReactNode
  open?: boolean
  onOpenChange?: (open: boolean) => void
  /** Moves the focus after the popover has closed. Without it the trigger gets the focus. */
  onClosed?: () => void
  className?: string
  children: ReactNode
}) {
  return (
    <Primitive.Root open={open} onOpenChange={onOpenChange}>
      <Primitive.Trigger asChild>{trigger}</Primitive.Trigger>
      <Primitive.Portal>
        <Primitive.Content
          aria-label={label}
          align="end"
          sideOffset={6}
          collisionPadding={8}
          onCloseAutoFocus={instead(onClosed)}
          className={classes(surfaceLook, 'outline-none', className)}
        >
          {children}
        </Primitive.Content>
      </Primitive.Portal>
    </Primitive.Root>
  )
}
