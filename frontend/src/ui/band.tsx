import type { LucideIcon } from 'lucide-react'
import type { ReactNode } from 'react'

import { classes } from './classes'
import { keepsFocus } from './focus'

const looks = {
  agent: 'bg-primary text-primary-foreground',
  warning: 'bg-warning text-warning-foreground',
  quiet: 'bg-muted text-foreground',
}

/** A line above a terminal or files that says what is the matter with them, and what to do about it. */
export function Band({
  look,
  icon: Icon,
  actions,
  children,
}: {
  look: keyof typeof looks
  icon: LucideIcon
  /** By the texts of their buttons. */
  actions: Record<string, () => void>
  children: ReactNode
}) {
  return (
    <div
      role="status"
      className={classes('flex h-7 shrink-0 items-center gap-2 pr-1 pl-2 text-sm', looks[look])}
    >
      <Icon size={14} className="shrink-0" aria-hidden />
      <span className="grow truncate">{children}</span>
      {Object.entries(actions).map(([label, act]) => (
        <button
          key={label}
          type="button"
          className="shrink-0 rounded-sm px-2 font-medium underline -outline-offset-2 outline-current"
          {...keepsFocus}
          onClick={act}
        >
          {label}
        </button>
      ))}
    </div>
  )
}
