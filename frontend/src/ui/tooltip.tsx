import { Tooltip as Primitive } from 'radix-ui'
import { useState, type ReactNode } from 'react'

import { Keys } from './keys'

export const TooltipProvider = ({ children }: { children: ReactNode }) => (
  <Primitive.Provider delayDuration={0} disableHoverableContent>
    {children}
  </Primitive.Provider>
)

export function Tooltip({
  text,
  shortcut,
  side = 'bottom',
  showsIf = () => true,
  children,
}: {
  text: ReactNode
  shortcut?: string
  side?: 'top' | 'right' | 'bottom' | 'left'
  /** Asked each time that it would open. */
  showsIf?: () => boolean
  children: ReactNode
}) {
  const [isOpen, setOpen] = useState(false)
  return (
    <Primitive.Root open={isOpen} onOpenChange={open => setOpen(open && showsIf())}>
      <Primitive.Trigger
        asChild
        onFocus={event => {
          // Without a `relatedTarget` the focus comes back from a menu, a dialog or another window: nobody has moved it
          // here to read the tooltip.
          if (!event.relatedTarget) event.preventDefault()
        }}
      >
        {children}
      </Primitive.Trigger>
      <Primitive.Portal>
        <Primitive.Content
          side={side}
          sideOffset={6}
          collisionPadding={8}
          className="z-60 flex max-w-80 items-center gap-2 rounded-sm border border-border bg-popover px-2 py-1 text-sm text-popover-foreground shadow-popover"
        >
          {text}
          {shortcut && <Keys text={shortcut} />}
        </Primitive.Content>
      </Primitive.Portal>
    </Primitive.Root>
  )
}
