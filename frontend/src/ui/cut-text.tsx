import { useRef } from 'react'

import { classes } from './classes'
import { Tooltip } from './tooltip'

/**
 * One line that somebody else has written. Where it doesn't fit it is cut, and whole in a tooltip. A name that may have
 * something beside it is cut in halves.
 */
export function CutText({
  children,
  className,
  inHalves,
}: {
  children: string
  className?: string
  inHalves?: boolean
}) {
  const line = useRef<HTMLSpanElement>(null)
  const isCut = () =>
    [line.current!, ...line.current!.children].some(part => part.scrollWidth > part.clientWidth)
  return (
    <Tooltip text={<bdi className="wrap-anywhere">{children}</bdi>} showsIf={isCut}>
      <span ref={line} className={classes(inHalves ? 'flex min-w-0' : 'truncate', className)}>
        {inHalves ? <Halves>{children}</Halves> : <bdi>{children}</bdi>}
      </span>
    </Tooltip>
  )
}

/** Both halves of "web · Birke", for a flex box: a long name leaves the folder in sight. */
export const Halves = ({ children }: { children: string }) =>
  children.split(/ (?=· )/).map((half, i) => (
    <bdi key={i} className="max-w-max grow basis-0 truncate not-first:ml-1">
      {half}
    </bdi>
  ))
