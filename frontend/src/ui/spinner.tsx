import { LoaderCircle } from 'lucide-react'

/**
 * The corners of the turning icon reach beyond its box. `contain-strict` cuts them off: else a scrolling area around
 * the spinner would be painted anew with each step.
 */
export function Spinner({ size = 16 }: { size?: number }) {
  return (
    <span className="inline-block shrink-0 contain-strict" style={{ width: size, height: size }} aria-hidden>
      <LoaderCircle size={size} className="animate-spin" />
    </span>
  )
}
