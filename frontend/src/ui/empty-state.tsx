import { CircleAlert, Search, type LucideIcon } from 'lucide-react'
import type { ReactNode } from 'react'

import { Button } from './button'
import { useAfter } from './use-after'
import { Spinner } from './spinner'

/** What stands in place of a list that has nothing to show. */
export function EmptyState({
  icon: Icon,
  title,
  text,
  action,
}: {
  icon: LucideIcon
  title: ReactNode
  text?: ReactNode
  action?: ReactNode
}) {
  return (
    <div className="m-auto flex max-w-100 flex-col items-center gap-1 p-6 text-center">
      <Icon size={28} strokeWidth={1.5} className="mb-2 text-muted-foreground" aria-hidden />
      <h2 className="text-base font-semibold wrap-anywhere">{title}</h2>
      {text && <p className="text-muted-foreground wrap-anywhere select-text">{text}</p>}
      {action && <div className="mt-3 flex flex-wrap justify-center gap-2">{action}</div>}
    </div>
  )
}

/**
 * Stands in place of a list that is still being read, couldn't be read, or has no match for the search. If the list is
 * just empty, `children` say so.
 */
export function NoItems({
  noun,
  list: { status, error },
  onReload,
  wanted,
  action,
  children,
}: {
  /** As in "your hosts". */
  noun: string
  list: { status: string; error?: string | undefined }
  onReload: () => Promise<unknown>
  wanted: string
  /** What else can be done where nothing matches. */
  action?: ReactNode
  children: ReactNode
}) {
  if (status === 'loading') return <Loading text={`Loading your ${noun}`} />
  if (status === 'failed')
    return (
      <EmptyState
        icon={CircleAlert}
        title={`Could not read your ${noun}`}
        text={error}
        action={<Button onClick={() => void onReload()}>Try again</Button>}
      />
    )
  return wanted ? (
    <EmptyState icon={Search} title={`Nothing matches "${wanted}".`} action={action} />
  ) : (
    children
  )
}

/** Says that something is loading, but only once that takes long enough to be noticed. */
export function Loading({ text = 'Loading' }: { text?: string }) {
  const isLate = useAfter(200)
  return (
    <div role="status" className="m-auto flex items-center justify-center gap-2 p-6 text-muted-foreground">
      {isLate && (
        <>
          <Spinner />
          {text}
        </>
      )}
    </div>
  )
}
