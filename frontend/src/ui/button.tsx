import type { LucideIcon } from 'lucide-react'
import type { ComponentProps, MouseEvent, ReactNode } from 'react'

import { classes } from './classes'
import { Spinner } from './spinner'
import { Tooltip } from './tooltip'

const looks = {
  primary: 'bg-primary text-primary-foreground hover:bg-primary/90 active:bg-primary/80',
  secondary:
    'inset-ring inset-ring-input bg-accent text-accent-foreground hover:bg-accent/80 active:bg-accent/70',
  ghost: 'hover:bg-accent hover:text-accent-foreground active:bg-accent/70',
  destructive: 'bg-destructive text-destructive-foreground hover:bg-destructive/90 active:bg-destructive/80',
}

interface Look {
  variant?: keyof typeof looks
  icon?: LucideIcon
  /** Something is under way: a spinner takes the icon's place, and further presses do nothing. */
  busy?: boolean
}

const base =
  'inline-flex h-8 shrink-0 items-center justify-center rounded-md whitespace-nowrap transition-colors duration-(--duration-instant) disabled:opacity-50'

/** A button that was disabled instead would lose the focus. */
const whileBusy = {
  'aria-busy': true,
  'aria-disabled': true,
  onClick: (event: MouseEvent) => event.preventDefault(),
}

export function Button({
  variant = 'secondary',
  icon: Icon,
  busy,
  className,
  children,
  ...rest
}: ComponentProps<'button'> & Look) {
  return (
    <button
      type="button"
      {...rest}
      {...(busy && whileBusy)}
      className={classes(base, looks[variant], 'relative gap-2 px-3 font-medium', className)}
    >
      {Icon ? busy ? <Spinner /> : <Icon size={16} aria-hidden /> : null}
      {busy && !Icon ? (
        <>
          <span className="invisible">{children}</span>
          <span className="absolute inset-0 grid place-items-center">
            <Spinner />
          </span>
        </>
      ) : (
        children
      )}
    </button>
  )
}

/** A button with an icon only. Its `label` is its tooltip, and its name for screen readers. */
export function IconButton({
  label,
  detail,
  shortcut,
  variant = 'ghost',
  icon: Icon,
  busy,
  className,
  ...rest
}: Omit<ComponentProps<'button'>, 'children'> &
  Look & { label: string; detail?: ReactNode; shortcut?: string; icon: LucideIcon }) {
  return (
    <Tooltip text={detail ? <Explained text={label}>{detail}</Explained> : label} shortcut={shortcut}>
      <button
        type="button"
        {...rest}
        {...(busy && whileBusy)}
        aria-label={label}
        className={classes(base, looks[variant], 'w-8', className)}
      >
        {busy ? <Spinner /> : <Icon size={16} aria-hidden />}
      </button>
    </Tooltip>
  )
}

const Explained = ({ text, children }: { text: string; children: ReactNode }) => (
  <div>
    <p className="font-medium">{text}</p>
    <p className="text-muted-foreground">{children}</p>
  </div>
)
