/** What lies above the page for a moment: menus, lists of choices, popovers. */
export const surfaceLook =
  'z-50 overflow-hidden rounded-md border border-border bg-popover text-popover-foreground shadow-popover'

/** One line in it. */
export const itemLook =
  'relative flex h-8 items-center gap-2 rounded-sm px-2 outline-none data-disabled:opacity-50 data-highlighted:bg-accent data-highlighted:text-accent-foreground'
