import { useRef } from 'react'

import { classes } from './classes'
import { Tooltip } from './tooltip'

/** One line that somebody else has written. Where it doesn't fit it is cut, and whole in a tooltip. */
export function CutText({ children, className }: { children: string; className?: string }) {
  const line = useRef<HTMLSpanElement>(null)
  const isCut = () => line.current !== null && line.current.scrollWidth > line.current.clientWidth
  return (
    <Tooltip text={<bdi className="wrap-anywhere">{children}</bdi>} showsIf={isCut}>
      <span ref={line} className={classes('truncate', className)}>
        <bdi>{children}</bdi>
      </span>
    </Tooltip>
  )
}
