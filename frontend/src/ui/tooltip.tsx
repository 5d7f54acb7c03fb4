import { Tooltip as Primitive } from 'radix-ui'
import { useEffect, useState, type ReactNode } from 'react'

import { Keys } from './keys'
import { ignoreAtRest } from './resting-pointer'

let lastPress = 0
const notePress = ({ timeStamp }: Event) => void (lastPress = timeStamp)
for (const type of ['keydown', 'pointerdown']) addEventListener(type, notePress, { capture: true })

export const TooltipProvider = ({ children }: { children: ReactNode }) => (
  <Primitive.Provider skipDelayDuration={0} disableHoverableContent>
    {children}
  </Primitive.Provider>
)

export function Tooltip({
  text,
  shortcut,
  side = 'bottom',
  align,
  delay = 0,
  showsIf = () => true,
  children,
}: {
  text: ReactNode
  shortcut?: string
  side?: 'top' | 'right' | 'bottom' | 'left'
  align?: 'start' | 'center' | 'end'
  /** How long the pointer has to stay before it opens, in ms. A key or a click meanwhile keeps it shut. */
  delay?: number
  /** Asked each time that it would open. */
  showsIf?: () => boolean
  children: ReactNode
}) {
  const [isOpen, setOpen] = useState(false)
  // It can lie over what somebody types. Escape closes it anyway, and then nothing below it.
  useEffect(() => {
    if (!isOpen) return
    const close = ({ key }: KeyboardEvent) => key !== 'Escape' && setOpen(false)
    addEventListener('keydown', close, { capture: true })
    return () => removeEventListener('keydown', close, { capture: true })
  }, [isOpen])
  return (
    <Primitive.Root
      delayDuration={delay}
      open={isOpen}
      onOpenChange={open => setOpen(open && performance.now() - lastPress >= delay && showsIf())}
    >
      <Primitive.Trigger
        asChild
        onPointerMove={ignoreAtRest}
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
          align={align}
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
