import { Popover as Primitive } from 'radix-ui'
import type { ReactNode } from 'react'

import { classes } from './classes'
import { surfaceLook } from './surface'

export function Popover({
  label,
  trigger,
  open,
  onOpenChange,
  className,
  children,
}: {
  label: string
  trigger: ReactNode
  open?: boolean
  onOpenChange?: (open: boolean) => void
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
          className={classes(surfaceLook, 'outline-none', className)}
        >
          {children}
        </Primitive.Content>
      </Primitive.Portal>
    </Primitive.Root>
  )
}
