import { ShieldAlert } from 'lucide-react'
import type { ComponentProps } from 'react'

import { classes } from './classes'

/** The colours of everything that says "as root". */
export const rootLook = 'bg-warning text-warning-foreground'

/** Says that something is done as root. */
export const RootMark = ({ className, children = 'root', ...rest }: ComponentProps<'span'>) => (
  <span
    {...rest}
    className={classes(
      rootLook,
      'inline-flex h-5 shrink-0 items-center gap-1 rounded-sm px-1.5 text-xs font-medium',
      className,
    )}
  >
    <ShieldAlert size={12} aria-hidden />
    {children}
  </span>
)
