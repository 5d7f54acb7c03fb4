import { useId, type ComponentProps } from 'react'

import { classes } from './classes'

/** The product's mark, drawn in the colours of the scheme. */
export function BrandMark({ className, ...rest }: ComponentProps<'svg'>) {
  const colours = useId()
  return (
    <svg
      role="img"
      aria-label="velith"
      viewBox="96 106 320 320"
      {...rest}
      className={classes('pointer-events-none shrink-0', className)}
    >
      <linearGradient id={colours} x1="0" y1="0" x2="1" y2="1">
        <stop offset="0.15" stopColor="var(--mark-lit)" />
        <stop offset="0.85" stopColor="var(--mark-shade)" />
      </linearGradient>
      <path
        pathLength={1}
        d="M128 152 L232 360 Q256 400 280 360 L384 152"
        fill="none"
        stroke={`url(#${colours})`}
        strokeWidth={56}
        strokeLinecap="round"
        strokeLinejoin="round"
      />
    </svg>
  )
}
