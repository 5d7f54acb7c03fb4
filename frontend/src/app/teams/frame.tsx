import { TriangleAlert } from 'lucide-react'
import type { ReactNode } from 'react'

import { classes } from '@/ui/classes'

export const TeamsFrame = ({
  title,
  actions,
  children,
}: {
  title: string
  actions?: ReactNode
  children: ReactNode
}) => (
  <section aria-label={title} className="flex h-full min-h-0 flex-col">
    <header className="flex min-h-15 items-center gap-2 px-4 pt-4 pb-3 lg:px-6">
      <h1 className="min-w-0 grow truncate text-lg font-semibold">
        <bdi>{title}</bdi>
      </h1>
      {actions}
    </header>
    <div className="flex min-h-0 grow flex-col gap-5 overflow-y-auto px-4 pb-6 lg:px-6">{children}</div>
  </section>
)

export const TitledList = ({ title, children }: { title: string; children: ReactNode }) => (
  <section className="flex flex-col gap-2">
    <h2 className="text-sm font-semibold text-muted-foreground">{title}</h2>
    <ul aria-label={title} className="divide-y divide-border rounded-md border border-border">
      {children}
    </ul>
  </section>
)

export const listItemLook = 'flex min-h-13 items-center gap-3 px-3 py-2'

/** Says that something about a team needs the person's attention. */
export const Notice = ({ title, text, action }: { title: string; text?: string; action?: ReactNode }) => (
  <div
    role="status"
    className={classes(
      'flex gap-3 rounded-md border border-border bg-muted p-3',
      text ? 'items-start' : 'items-center',
    )}
  >
    <TriangleAlert
      size={16}
      className={classes('shrink-0 text-warning-mark', text && 'mt-0.5')}
      aria-hidden
    />
    <div className="min-w-0 grow wrap-anywhere">
      <p className="font-medium">{title}</p>
      {text && <p className="text-sm select-text">{text}</p>}
    </div>
    {action}
  </div>
)
