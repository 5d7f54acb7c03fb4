import { CircleAlert } from 'lucide-react'
import type { ReactNode } from 'react'

/** Says what went wrong, beside the fields or buttons that it is about. Draws nothing without a text. */
export function ErrorLine({ id, children }: { id?: string; children?: ReactNode }) {
  if (!children) return null
  return (
    <p id={id} role="alert" className="flex items-start gap-2 text-sm wrap-anywhere select-text">
      <CircleAlert size={14} className="mt-[3px] shrink-0 text-destructive-mark" aria-hidden />
      <span className="whitespace-pre-line">{children}</span>
    </p>
  )
}
