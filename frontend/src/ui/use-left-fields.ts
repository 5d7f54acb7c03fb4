import { useState } from 'react'
import { flushSync } from 'react-dom'

/** A fault shows at its field once somebody has left the field or sent the form, not while they type. */
export function useLeftFields() {
  const [left, setLeft] = useState<ReadonlySet<string>>(new Set())
  const [isSent, setSent] = useState(false)
  return {
    leave: (field: string) => setLeft(left => new Set(left).add(field)),
    shown: (field: string, fault: string) => (isSent || left.has(field) ? fault : ''),
    /** Shows all faults and goes to the first. */
    refuse() {
      flushSync(() => setSent(true))
      const form = document.activeElement?.closest('form, [role=dialog]')
      form?.querySelector<HTMLElement>('[aria-invalid]')?.focus()
    },
  }
}

export type LeftFields = ReturnType<typeof useLeftFields>
