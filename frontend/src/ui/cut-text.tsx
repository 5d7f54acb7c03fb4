import { useRef } from 'react'

import { classes } from './classes'
import { Tooltip } from './tooltip'

/**
 * One line that somebody else has written. Where it doesn't fit it is cut, and whole in a tooltip. With `inParts`
 * each part of a name is cut by itself.
 */
export function CutText({
  children,
  className,
  inParts,
}: {
  children: string
  className?: string
  inParts?: boolean
}) {
  const line = useRef<HTMLSpanElement>(null)
  const isCut = () =>
    line.current !== null &&
    [line.current, ...line.current.children].some(part => part.scrollWidth > part.clientWidth)
  return (
    <Tooltip text={<bdi className="wrap-anywhere">{children}</bdi>} showsIf={isCut}>
      <span ref={line} className={classes(inParts ? 'flex min-w-0' : 'truncate', className)}>
        {inParts ? <Parts>{children}</Parts> : <bdi>{children}</bdi>}
      </span>
    </Tooltip>
  )
}

/** The parts of "web · Birke (1)", for a flex box: a long one leaves the others in sight. */
export const Parts = ({ children }: { children: string }) =>
  children.split(/ (?=· |\(\d+\)$)/).map((part, i) => (
    <bdi key={i} className="max-w-max grow basis-0 truncate not-first:ml-1">
      {part}
    </bdi>
  ))
