import { LoaderCircle } from 'lucide-react'

/** Its corners turn beyond it. An area that scrolls would be painted anew with each step, were they not kept in. */
export function Spinner({ size = 16 }: { size?: number }) {
  return (
    <span className="inline-block shrink-0 contain-strict" style={{ width: size, height: size }} aria-hidden>
      <LoaderCircle size={size} className="animate-spin" />
    </span>
  )
}
