import { useEffect, useRef } from 'react'

import { useDialogState } from '@/ui/use-dialog-state'

import type { Account } from '../account/store'
import { reportAndKeep } from './last-failure'

export interface BackupDialogProps {
  account: Account
  /** The home folder, for short paths. */
  home: string | undefined
  onClose: () => void
}

/** The state of a dialog that can be closed while it is busy. Its work goes on, and a failure becomes a notice. */
export function useLongWork(failureTitle: string, onClose: () => void) {
  const { saving, error, setError, handleSubmit } = useDialogState({ isOpen: true })
  const shown = useRef(false)
  useEffect(() => {
    shown.current = true
    return () => void (shown.current = false)
  }, [])
  return {
    busy: saving,
    error,
    setError,
    isShown: () => shown.current,
    /** Never another dialog that was opened since. */
    close: () => shown.current && onClose(),
    run: (work: () => Promise<unknown>) =>
      void handleSubmit(() =>
        work().catch(failure => {
          if (shown.current) throw failure
          reportAndKeep(failureTitle)(failure)
        }),
      ),
  }
}
