import { isDialogOpen, isFocusLost } from './focus'

/** What lies above the page for a moment: menus, lists of choices, popovers. */
export const surfaceLook =
  'z-60 overflow-hidden rounded-md border border-border bg-popover text-popover-foreground shadow-popover'

/** One line in a menu or a list of choices. */
export const itemLook =
  'relative flex h-8 items-center gap-2 rounded-sm px-2 outline-none data-disabled:opacity-50 data-highlighted:bg-accent data-highlighted:text-accent-foreground'

/** The dot beside a name in the sidebar or the settings: something new waits there for the person. */
export const newsLook = 'size-2 shrink-0 rounded-full bg-primary'

/** One of the places that a list at the side leads to. */
export const placeLook =
  'flex h-8 shrink-0 items-center gap-3 rounded-md px-3 text-left transition-colors duration-(--duration-instant) hover:bg-accent hover:text-accent-foreground aria-[current=page]:bg-accent aria-[current=page]:font-medium aria-[current=page]:text-accent-foreground aria-selected:bg-accent aria-selected:font-medium aria-selected:text-accent-foreground'

/** Handles the closing of a menu or popover: `action` moves the focus, which else returns to what opened it. */
export const instead = (action: (() => void) | undefined) => (event: Event) => {
  if (!action) {
    // A dialog that has opened since keeps the keyboard.
    if (isDialogOpen() && !isFocusLost()) event.preventDefault()
    return
  }
  event.preventDefault()
  // The press that closed this menu may have opened another one, which closes when it loses the focus.
  if (!document.querySelector('[role=menu][data-state=open]')) action()
}
